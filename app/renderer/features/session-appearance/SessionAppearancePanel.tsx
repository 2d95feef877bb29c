/*
 * A side panel that changes the look of one terminal while it stays in view. The controls show the
 * appearance in effect for the pane, and each change is stored as an override for that pane, from
 * which the controls are drawn again. Resetting drops the overrides. Apart from number input that
 * was refused, the panel keeps no state of its own, so there is nothing to save on closing.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { FONT_SIZE_MAX, FONT_SIZE_MIN, FONT_SIZE_STEP, formatLineHeight } from '#core-model/appearance/fonts'
import type { HelpId } from '#core-model/help/field-help'
import { uiLocale } from '../../i18n/i18n.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { NumberField } from '../../kit/controls/NumberField.tsx'
import { SegmentedControl } from '../../kit/controls/SegmentedControl.tsx'
import { Select } from '../../kit/controls/Select.tsx'
import { Field } from '../../kit/forms/Field.tsx'
import { SwitchRow } from '../../kit/forms/SwitchRow.tsx'
import { SidePanel } from '../../kit/layers/SidePanel.tsx'
import { toast } from '../../kit/layers/toast.ts'
import { useSettings } from '../../state/settings.ts'
import { useAppScheme } from '../../theme/theme.ts'
import {
  type SessionAppearance,
  resetSessionAppearance,
  setSessionAppearance,
  useSessionAppearance,
} from '../../workspace/appearance.ts'
import { useEffectiveAppearance } from '../../workspace/runtime/look.ts'
import { focusTerminal } from '../../workspace/runtime/runtimes.ts'
import { showSessionAppearance } from '../../workspace/terminal-ui.ts'
import { FONTS, shippedFont } from '../../workspace/terminal/fonts.ts'
import { themeById, themeChoices } from '../../workspace/themes.ts'

/**
 * Suggestions for the menu, not limits: a line height in effect that is missing here is added in
 * Controls.
 */
const LINE_HEIGHTS = [1, 1.1, 1.2, 1.3, 1.4, 1.5, 1.75, 2]
/**
 * Each pair holds the stored value and the last part of its translation key: "block" is labelled
 * by "appearance.cursorBlock". The literal types let the compiler check both.
 */
const CURSORS = [
  ['block', 'cursorBlock'],
  ['underline', 'cursorUnderline'],
  ['bar', 'cursorBar'],
] as const
const BELLS = [
  ['visual', 'bellVisual'],
  ['audible', 'bellAudible'],
  ['none', 'bellNone'],
] as const
/**
 * Each name is at once the key of the setting, of its label and of its help text, so a new one
 * needs all three.
 */
const SWITCHES = ['cursorBlink', 'boldIsBright', 'smartHighlight'] as const

/** Changes the look of one terminal, immediately and only for this session. */
export function SessionAppearancePanel({ paneId }: { paneId: string }) {
  const { t } = useTranslation('terminal')
  // An empty set of overrides means that the terminal follows the defaults, and the reset button
  // is then disabled.
  const isOverridden = Object.keys(useSessionAppearance(paneId)).length > 0
  // The panel is always rendered open, so closing means clearing the chosen pane, after which the
  // host no longer renders it.
  const close = () => showSessionAppearance(null)

  function reset(): void {
    resetSessionAppearance(paneId)
    toast({ title: t('appearance.resetDone') })
  }

  return (
    <SidePanel
      open
      undimmed
      onOpenChange={close}
      onReturnFocus={() => focusTerminal(paneId)}
      title={t('appearance.title')}
      description={t('appearance.hint')}
      footer={
        <>
          <Button disabled={!isOverridden} onClick={reset}>
            {t('appearance.reset')}
          </Button>
          <Button variant="primary" onClick={close}>
            {t('appearance.close')}
          </Button>
        </>
      }
    >
      {/* Always rendered, so that the first change does not move a control under the pointer. */}
      <output className="-mb-2 h-lh shrink-0 text-sm text-muted">{isOverridden && t('appearance.overridden')}</output>
      <Controls paneId={paneId} />
    </SidePanel>
  )
}

function Controls({ paneId }: { paneId: string }) {
  const { t } = useTranslation('terminal')
  const look = useEffectiveAppearance(paneId)
  const customThemes = useSettings(({ settings }) => settings.customThemes)
  const theme = themeById(look.themeId, customThemes, useAppScheme())
  // A shipped font is shown by its name. Any other family is shown as it is written in the
  // settings.
  const font = shippedFont(look.fontFamily)?.name ?? look.fontFamily
  // Adds the font in effect, so that the menu has an entry for its current value even if that font
  // is not shipped. The set keeps a shipped font from being listed twice.
  const fonts = new Set([...FONTS.map(({ name }) => name), font])
  // With 1.25 in effect the list becomes 1, 1.1, 1.2, 1.25, 1.3 and so on; with 1.2 the set leaves
  // it unchanged. The comparison is given because sort would otherwise compare the numbers as
  // text.
  const lineHeights = [...new Set([...LINE_HEIGHTS, look.lineHeight])].sort((a, b) => a - b)

  // Passes only the changed property, so a control never turns the other values it shows into
  // overrides.
  const set = (patch: SessionAppearance) => setSessionAppearance(paneId, patch)
  // Label and help of a control share one name: "fontSize" gives "appearance.fontSize" and
  // "session.fontSize". Theme and font are listed apart because their settings are called themeId
  // and fontFamily.
  const named = (name: 'theme' | 'font' | Exclude<keyof SessionAppearance, 'themeId' | 'fontFamily'>) => ({
    label: t(`appearance.${name}`),
    help: `session.${name}` as const,
  })

  return (
    <>
      <Field {...named('theme')} htmlFor="session-theme">
        <Select
          id="session-theme"
          value={theme.id}
          options={themeChoices(customThemes).map(({ id, name }) => ({ value: id, label: name }))}
          onValueChange={(themeId) => set({ themeId })}
        />
      </Field>
      <Field {...named('font')} htmlFor="session-font">
        <Select
          id="session-font"
          value={font}
          options={Array.from(fonts, (name) => ({ value: name, label: name }))}
          onValueChange={(fontFamily) => set({ fontFamily })}
        />
      </Field>
      <div className="grid grid-cols-2 gap-3">
        <NumberRow
          {...named('fontSize')}
          value={look.fontSize}
          min={FONT_SIZE_MIN}
          max={FONT_SIZE_MAX}
          step={FONT_SIZE_STEP}
          onApply={(fontSize) => set({ fontSize })}
        />
        <Field {...named('lineHeight')} htmlFor="session-line-height">
          <Select
            id="session-line-height"
            value={String(look.lineHeight)}
            options={lineHeights.map((height) => ({
              value: String(height),
              label: Number(formatLineHeight(height)).toLocaleString(uiLocale()),
            }))}
            onValueChange={(height) => set({ lineHeight: Number(height) })}
          />
        </Field>
      </div>
      <Field {...named('cursorStyle')} htmlFor="session-cursor">
        <SegmentedControl
          aria-label={t('appearance.cursorStyle')}
          value={look.cursorStyle}
          options={CURSORS.map(([value, text]) => ({ value, label: t(`appearance.${text}`) }))}
          onChange={(cursorStyle) => set({ cursorStyle })}
        />
      </Field>
      <div className="shrink-0 divide-y rounded-lg border">
        {SWITCHES.map((name) => (
          <SwitchRow key={name} {...named(name)} value={look[name]} onValueChange={(isOn) => set({ [name]: isOn })} />
        ))}
      </div>
      <NumberRow
        {...named('scrollback')}
        value={look.scrollback}
        min={1000}
        max={100_000}
        step={1000}
        onApply={(scrollback) => set({ scrollback })}
      />
      <Field {...named('bell')} htmlFor="session-bell">
        <SegmentedControl
          aria-label={t('appearance.bell')}
          value={look.bell}
          options={BELLS.map(([value, text]) => ({ value, label: t(`appearance.${text}`) }))}
          onChange={(bell) => set({ bell })}
        />
      </Field>
    </>
  )
}

interface NumberRowProps {
  label: string
  help: HelpId
  value: number
  min: number
  max: number
  step: number
  onApply: (value: number) => void
}

/** Applies what is typed as soon as it is within the limits. */
function NumberRow({ label, help, value, onApply, ...limits }: NumberRowProps) {
  const { t } = useTranslation('terminal')
  const id = useId()
  // The refused text, with the value that was in effect when it was typed.
  const [refused, setRefused] = useState<{ text: string; insteadOf: number }>()
  // Setting state during rendering makes React render again at once, before the outdated text is
  // painted. It cannot loop, because the state is then empty. Example: at size 20, "5" is refused
  // and kept with 20; a reset to 14 differs from 20, so the field shows 14.
  if (refused && refused.insteadOf !== value) setRefused(undefined)

  function type(text: string): void {
    const isValid = Number(text) >= limits.min && Number(text) <= limits.max
    // Clears the error here as well, because the value may not change: at size 20, typing "5" and
    // then "20" leaves it at 20, and the check during rendering would not notice.
    setRefused(isValid ? undefined : { text, insteadOf: value })
    if (isValid) onApply(Number(text))
  }

  return (
    <Field label={label} htmlFor={id} help={help} error={refused && t('appearance.invalid')}>
      <NumberField id={id} {...limits} value={refused?.text ?? String(value)} onValueChange={type} />
    </Field>
  )
}
