/*
 * Switches the built-in highlighting as a whole and, while it is on, each of its rule sets. Every
 * set has a sample beneath its label, coloured by the terminal's real highlighter in the current
 * theme, so the user sees the effect of the switch at once. The setting stores the sets that are
 * off, not those that are on.
 */
import { useTranslation } from 'react-i18next'
import { SMART_HIGHLIGHT_SETS } from '#core-model/settings/settings-records'
import { SwitchRow } from '../../../../kit/forms/SwitchRow.tsx'
import { type RuleSetId, highlightSegments } from '../../../../workspace/highlight/engine.ts'
import { HIGHLIGHT_SAMPLES } from '../../../../workspace/highlight/samples.ts'
import { Segments } from '../../../../workspace/highlight/Segments.tsx'
import { useMinimumContrast, useTerminalTheme } from '../../colour/terminal-look.ts'
import { useSettingRow } from '../../rows/SettingRows.tsx'

/**
 * Turning the main switch off hides the sets but leaves `off` untouched, so the same choices are
 * back when it is turned on again.
 */
export function SmartHighlightRows() {
  const { t } = useTranslation('settings')
  const { row, value, save } = useSettingRow('smartHighlight')

  const switchSet = (id: RuleSetId, isOn: boolean) =>
    save((stored) => {
      // The id is removed first in either case, so it can't be listed twice. With `off` as [a, b],
      // switching b off again gives [a, b], and switching a on gives [b].
      const others = stored.off.filter((other) => other !== id)
      return { ...stored, off: isOn ? others : [...others, id] }
    })

  return (
    <>
      <SwitchRow
        {...row}
        description={t('terminal.smartHighlightDesc')}
        value={value.enabled}
        onValueChange={(enabled) => void save((stored) => ({ ...stored, enabled }))}
      />
      {value.enabled && (
        <div className="divide-y pl-4">
          {SMART_HIGHLIGHT_SETS.map((id) => (
            <SwitchRow
              key={id}
              label={t(`terminal.smartSets.${id}`)}
              help={`settings.smartSet.${id}`}
              description={<SetSample id={id} isOn={!value.off.includes(id)} />}
              value={!value.off.includes(id)}
              onValueChange={(isOn) => void switchSet(id, isOn)}
            />
          ))}
        </div>
      )}
    </>
  )
}

/** Sample lines that are coloured by this rule set only. */
function SetSample({ id, isOn }: { id: RuleSetId; isOn: boolean }) {
  const { t } = useTranslation('settings')
  const theme = useTerminalTheme()
  // Turns all the other sets off and passes no user rules, so any colour in the sample comes from
  // this set. With `isOn` false, `smart` is false as well, and no set is left to colour the
  // sample. The sample doesn't use the stored record, so the user's other choices can't affect it.
  const config = { smart: isOn, off: SMART_HIGHLIGHT_SETS.filter((other) => other !== id), rules: [] }
  return (
    <span
      role="img"
      aria-label={t('terminal.smartSampleLabel', { name: t(`terminal.smartSets.${id}`) })}
      style={{ backgroundColor: theme.background, color: theme.foreground }}
      className="mt-0.5 block max-w-sm rounded-md border px-2 py-1 font-mono text-xs"
    >
      <Segments lines={highlightSegments(HIGHLIGHT_SAMPLES[id], config, theme, useMinimumContrast())} />
    </span>
  )
}
