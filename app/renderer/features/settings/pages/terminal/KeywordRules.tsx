/*
 * Edits the user's keyword highlighting: one switch for the whole feature and a list of patterns,
 * each with a colour. The switch, the colour popovers, the delete buttons and the form for a new
 * rule all save the same `keywordHighlight` record. Each of them therefore passes `save` a
 * function that edits the stored record, not a finished copy of what was rendered, so changes made
 * in quick succession don't overwrite each other.
 */
import { useTranslation } from 'react-i18next'
import type { KeywordHighlightRule } from '#core-model/settings/settings-records'
import { Button } from '../../../../kit/controls/Button.tsx'
import { SwitchRow } from '../../../../kit/forms/SwitchRow.tsx'
import { MAX_USER_RULES } from '../../../../workspace/highlight/engine.ts'
import { ColorPopover } from '../../colour/ColorPopover.tsx'
import { useSettingRow } from '../../rows/SettingRows.tsx'
import { NewKeywordRule } from './NewKeywordRule.tsx'

type Rules = KeywordHighlightRule[]

/**
 * The list key joins index and pattern, so two stored rules with the same pattern still get
 * different keys. Deleting a rule shifts the index of those after it, which mounts their rows
 * anew.
 */
export function KeywordRules() {
  const { t } = useTranslation(['settings', 'common'])
  const { row, value, save } = useSettingRow('keywordHighlight')
  // Replaces only the rules and keeps the rest of the record, such as `enabled`. The promise of
  // `save` is returned, because the form for a new rule waits for its result.
  const change = (edit: (rules: Rules) => Rules) => save((stored) => ({ ...stored, rules: edit(stored.rules) }))

  // Rules are identified by their pattern, because an earlier save may move them before this one runs.
  const recolour = (regex: string, color: string) =>
    change((rules) => rules.map((rule) => (rule.regex === regex ? { regex, color } : rule)))
  // Removes every rule with this pattern. If the pattern is already gone, the list keeps its
  // content.
  const remove = (regex: string) => change((rules) => rules.filter((rule) => rule.regex !== regex))
  // Repeats the limit and duplicate checks of the form, which saw only the rendered rules. An
  // earlier save may have added the same pattern since then. In that case the list is returned as
  // it is.
  const add = (added: KeywordHighlightRule) =>
    change((rules) =>
      rules.length >= MAX_USER_RULES || rules.some(({ regex }) => regex === added.regex) ? rules : [...rules, added],
    )

  return (
    <div>
      <SwitchRow
        {...row}
        description={t('keywords.hint')}
        value={value.enabled}
        onValueChange={(enabled) => void save((stored) => ({ ...stored, enabled }))}
      />
      <div className="flex flex-col gap-2 px-3 pt-1 pb-3">
        {value.rules.length === 0 ? (
          <p className="text-sm text-muted">{t('keywords.empty')}</p>
        ) : (
          <ul aria-label={t('keywords.listLabel')} className="flex flex-col gap-1">
            {value.rules.map(({ regex: pattern, color }, index) => (
              <li key={`${index} ${pattern}`} className="flex items-center gap-2">
                <ColorPopover
                  label={t('keywords.colorFor', { pattern })}
                  value={color}
                  onChange={(hex) => recolour(pattern, hex)}
                />
                <code
                  style={{ color }}
                  className="overflow-hidden rounded-sm bg-current/12 px-1.5 py-0.5 font-mono text-sm text-ellipsis whitespace-pre"
                >
                  {pattern}
                </code>
                <Button
                  size="sm"
                  variant="text"
                  aria-label={t('keywords.remove', { pattern })}
                  onClick={() => void remove(pattern)}
                  className="ml-auto"
                >
                  {t('common:actions.delete')}
                </Button>
              </li>
            ))}
          </ul>
        )}
        <NewKeywordRule rules={value.rules} onAdd={add} />
      </div>
    </div>
  )
}
