/*
 * Shows the switch for keyword highlighting, the stored rules with a colour control each, and a
 * form for a new rule. Every edit goes through the save function of one settings row as an updater
 * over the stored value, so it builds on what is stored at that moment and not on what was last
 * rendered. A new pattern is checked in the form first, and the limit and duplicates are checked
 * again when the rule is added. A colour picked for an existing rule is held locally while the
 * pointer moves and is saved on release or when the popover opens or closes.
 */
import type { TFunction } from 'i18next'
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import type { KeywordHighlightRule } from '#core-model/settings/settings-records'
import { unsafeRegexShape } from '#core-model/text/safe-regex'
import { Button } from '../../../kit/controls/Button.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { Fields } from '../../../kit/forms/Fields.tsx'
import { Form } from '../../../kit/forms/Form.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { SwitchRow } from '../../../kit/forms/SwitchRow.tsx'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { Popover } from '../../../kit/layers/Popover.tsx'
import { isBlank } from '../../../validation/fields.ts'
import { MAX_USER_RULES } from '../../../workspace/highlight/engine.ts'
import { ColorPicker } from '../colour/ColorPicker.tsx'
import { ColorSwatches } from '../colour/ColorSwatches.tsx'
import { useSettingRow } from '../rows.tsx'

type Rules = KeywordHighlightRule[]

export function KeywordRules() {
  const { t } = useTranslation(['settings', 'common'])
  const { row, value, save } = useSettingRow('keywordHighlight')
  // Replaces only the rules inside the stored object; the spread keeps its other fields, such as
  // the enabled flag, as they are stored.
  const change = (edit: (rules: Rules) => Rules) => save((stored) => ({ ...stored, rules: edit(stored.rules) }))

  // Rules are identified by their pattern, because an earlier save may move them before this one runs.
  const recolour = (regex: string, color: string) =>
    change((rules) => rules.map((rule) => (rule.regex === regex ? { regex, color } : rule)))
  // Filters by exact pattern text, so if two stored rules shared a pattern, both would go. A
  // pattern that is already gone leaves the list with the same contents.
  const remove = (regex: string) => change((rules) => rules.filter((rule) => rule.regex !== regex))
  // The form has validated against the rendered rules, which may be behind the stored ones, so the
  // limit and the duplicate test are repeated here. If either fails, the stored array is returned
  // unchanged. A new rule goes to the end.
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

/**
 * Pairs of a translation suffix and the colour stored in the rule. The hex text doubles as the
 * swatch id, so two entries must not share one.
 */
const KEYWORD_SWATCHES = [
  ['red', '#f25f5c'],
  ['orange', '#f7a14a'],
  ['yellow', '#f2d24b'],
  ['green', '#58c47c'],
  ['cyan', '#4cc6d6'],
  ['blue', '#5b9cf5'],
  ['magenta', '#d077e8'],
] as const

/**
 * Initial form values: an empty pattern and the first swatch, '#f25f5c'.
 */
const NEW_RULE: KeywordHighlightRule = { regex: '', color: KEYWORD_SWATCHES[0][1] }

interface NewKeywordRuleProps {
  rules: KeywordHighlightRule[]
  /** Resolves to whether it was saved. */
  onAdd: (rule: KeywordHighlightRule) => Promise<boolean>
}

function NewKeywordRule({ rules, onAdd }: NewKeywordRuleProps) {
  const { t } = useTranslation('settings')
  const form = useForm({
    values: NEW_RULE,
    // Only the pattern is validated; the colour comes from the swatches and always has a value.
    validate: ({ regex }) => ({ regex: patternProblem(t, regex, rules) }),
    // The pattern is cleared only after onAdd resolves to true, so a rule that was not saved stays
    // in the field for another try.
    async submit(rule) {
      // The colour stays for the next rule.
      if (await onAdd(rule)) form.reset({ ...rule, regex: '' })
    },
  })
  const { value: regex, onValueChange: setRegex, error, registerField, onBlur } = form.field('regex')

  return (
    <Form {...helpScope} onSubmit={() => form.submit()} className="flex flex-wrap items-center gap-2">
      <Fields busy={form.isBusy} className="contents">
        <div ref={registerField} onBlur={onBlur} className="flex min-w-48 flex-1 items-center gap-2">
          <InfoTip help="settings.keywordPattern" label={t('keywords.pattern')} />
          <Input
            aria-label={t('keywords.pattern')}
            placeholder={t('keywords.patternPlaceholder')}
            autoComplete="off"
            invalid={Boolean(error)}
            value={regex}
            onChange={({ target }) => setRegex(target.value)}
            className="font-mono"
          />
        </div>
        <ColorSwatches
          label={t('keywords.color')}
          options={KEYWORD_SWATCHES.map(([name, hex]) => ({
            id: hex,
            color: hex,
            label: t(`keywords.swatch.${name}`),
          }))}
          selectedId={form.values.color}
          onChange={({ color }) => form.change({ color })}
        />
      </Fields>
      <Button type="submit" busy={form.isBusy} disabled={rules.length >= MAX_USER_RULES}>
        {t('actions.add', { ns: 'common' })}
      </Button>
      {error && (
        <ErrorText small className="w-full">
          {error}
        </ErrorText>
      )}
    </Form>
  )
}

/**
 * Returns the text of the first problem, or undefined if the pattern can be added. The order
 * matters: a blank pattern would compile without error, so it is caught first, and the shape test
 * runs only on text that is already a valid expression.
 */
function patternProblem(t: TFunction<'settings'>, regex: string, rules: KeywordHighlightRule[]): string | undefined {
  if (isBlank(regex)) return t('keywords.errorEmpty')
  try {
    // Built only to see whether it throws; the object is dropped. For "(" the engine's message may
    // read "Invalid regular expression: /(/gi: Unterminated group", of which the part from "/(/gi"
    // on is shown.
    new RegExp(regex, 'gi')
  } catch (error) {
    // Our text starts with the same words as the engine's message.
    return t('keywords.errorInvalid', { message: messageOf(error).replace(/^Invalid regular expression: /, '') })
  }
  // The highlighter would skip such a pattern, because one long line could block the window.
  const shape = unsafeRegexShape(regex)
  // The shape name completes the translation key, so each shape that unsafeRegexShape can return
  // needs a text under notifications.ruleError.
  if (shape) return t(`notifications.ruleError.${shape}`)
  // Compares the exact text, so "error" and "Error" count as two patterns.
  return rules.some((rule) => rule.regex === regex) ? t('keywords.errorDuplicate') : undefined
}

interface ColorPopoverProps {
  value: string
  /**
   * Called when the pointer or a key is released, not at every move. The new colour stays visible until the promise
   * settles.
   */
  onChange: (hex: string) => Promise<unknown>
  label: string
}

/**
 * Splits choosing from saving. Each move in the picker goes through pick, which only updates local
 * state, and commit sends the last colour once the gesture ends. The trigger and the picker show
 * the picked colour while there is one, otherwise the stored one.
 */
function ColorPopover({ value, onChange, label }: ColorPopoverProps) {
  const { t } = useTranslation()
  const [picked, setPicked] = useState<string>()
  // A ref rather than state, so commit reads the latest colour at once, even if it runs before the
  // next render.
  const unsent = useRef<string>(undefined)

  function pick(hex: string) {
    unsent.current = hex
    setPicked(hex)
  }

  // Runs on pointer release, key release, and both opening and closing of the popover, so most
  // calls may find nothing to send and return early.
  async function commit() {
    const hex = unsent.current
    if (hex === undefined) return
    // Cleared before the wait, so a second event for the same gesture, such as closing right after
    // a release, does not save the colour twice.
    unsent.current = undefined
    await onChange(hex)
    // A newer pick made during the save must stay visible. If '#111111' was being saved and
    // '#222222' was picked meanwhile, the two differ and the newer one is kept; otherwise the
    // stored value takes over again.
    setPicked((newest) => (newest === hex ? undefined : newest))
  }

  return (
    <Popover
      className="w-64 p-3"
      onOpenChange={() => void commit()}
      contentProps={{ 'aria-label': label, onPointerUp: () => void commit(), onKeyUp: () => void commit() }}
      trigger={
        <button
          type="button"
          aria-label={t('colorPicker.pick', { label })}
          style={{ backgroundColor: picked ?? value }}
          className="size-5 shrink-0 rounded-sm border border-control outline-offset-2"
        />
      }
    >
      <ColorPicker value={picked ?? value} onChange={pick} label={label} />
    </Popover>
  )
}
