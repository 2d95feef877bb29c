import { type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { SettingsView } from '#contract/ipc/views/settings'
import type { HelpId } from '#core-model/help/field-help'
import { isComposing } from '../../commands/accelerators.ts'
import { navigateTo } from '../../frame/navigation.ts'
import { cn } from '../../kit/cn.ts'
import { Disclosure } from '../../kit/controls/Disclosure.tsx'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { Input } from '../../kit/controls/Input.tsx'
import { SegmentedControl } from '../../kit/controls/SegmentedControl.tsx'
import { Select } from '../../kit/controls/Select.tsx'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { NavRow } from '../../kit/forms/NavRow.tsx'
import { RowError } from '../../kit/forms/RowError.tsx'
import { RowText } from '../../kit/forms/RowText.tsx'
import { SettingsGroup } from '../../kit/forms/SettingsGroup.tsx'
import { SwitchRow, type SwitchRowProps } from '../../kit/forms/SwitchRow.tsx'
import { helpScope } from '../../kit/help/help-scope.ts'
import { keepsEscape } from '../../kit/layers/escape.ts'
import { choiceRowClass, rowClass } from '../../kit/styles.ts'
import { useKept } from '../../state/kept.ts'
import { useSetting } from '../../state/settings.ts'
import { type Change, type SavedKey, useSettingsPage } from './context.ts'
import type { Choice } from './presets.ts'
import { ADVANCED_KEYS, type LabelKey, SETTING_LABELS } from './tables.ts'

/** Settings of type `Value` whose help has the same name. */
type KeyOf<Value> = {
  [Key in SavedKey]-?: [SettingsView[Key], `settings.${Key}`] extends [Value, HelpId] ? Key : never
}[SavedKey]

/** Everything that a row needs to show one setting: label and help, the stored value, and how to save. */
export function useSettingRow<Key extends SavedKey>(settingKey: Key) {
  const { t } = useTranslation('settings')
  const { set } = useSettingsPage()
  const labelKey: LabelKey | undefined = SETTING_LABELS[settingKey]
  return {
    row: { settingKey, label: labelKey ? t(labelKey) : settingKey, help: `settings.${settingKey}` as const },
    value: useSetting(settingKey),
    save: (change: Change<SettingsView[Key]>) => set(settingKey, change),
  }
}

export function SettingSwitch(
  props: { settingKey: KeyOf<boolean> } & Pick<SwitchRowProps, 'description' | 'disabled'>,
) {
  const { row, value, save } = useSettingRow(props.settingKey)
  return <SwitchRow {...row} {...props} value={value} onValueChange={(isOn) => void save(isOn)} />
}

type SettingChoiceProps<Key extends SavedKey> = { settingKey: Key } & Pick<
  ChoiceRowProps<SettingsView[Key]>,
  'options' | 'formatCustom' | 'description'
>

export function SettingChoice<Key extends KeyOf<string | number>>(props: SettingChoiceProps<Key>) {
  const { row, value, save } = useSettingRow(props.settingKey)
  return <ChoiceRow {...row} {...props} value={value} onChange={save} />
}

export function SettingStepper(
  props: { settingKey: KeyOf<number> } & Pick<StepperRowProps, 'min' | 'max' | 'step' | 'format' | 'description'>,
) {
  const { row, value, save } = useSettingRow(props.settingKey)
  return <StepperRow {...row} {...props} value={value} onChange={save} />
}

interface RowProps {
  /** Lets the search find the row, and shows the setting's policy notices and last error below it. */
  settingKey?: string
  label: string
  description?: ReactNode
  help?: HelpId
}

/** A label with a control beside it. A full-width child goes on a line of its own. */
export function Row(props: RowProps & { className?: string; children?: ReactNode }) {
  const { settingKey, className = rowClass, children, ...text } = props
  return (
    <div id={settingKey && `setting-${settingKey}`} className={className} {...(text.help && helpScope)}>
      <RowText {...text} />
      {children}
      <RowError settingKey={settingKey} />
    </div>
  )
}

/** The total length of labels up to which a segmented control leaves enough room for the row's text. */
const SEGMENT_CHARS = 36

interface ChoiceRowProps<Value> extends RowProps {
  value: Value
  options: readonly Choice<Value>[]
  onChange: (value: Value) => unknown
  /** The text for a stored value that is not among the options. */
  formatCustom?: (value: Value) => string
}

export function ChoiceRow<Value extends string | number>(props: ChoiceRowProps<Value>) {
  const { value, options, onChange, formatCustom, ...row } = props
  const { t } = useTranslation()
  const isKnown = options.some((option) => option.value === value)
  const custom = isKnown
    ? []
    : [{ value, label: formatCustom?.(value) ?? t('choice.custom', { value: String(value) }) }]
  const control = {
    'aria-label': row.label,
    value: String(value),
    options: [...custom, ...options].map((option) => ({ ...option, value: String(option.value) })),
  }

  function choose(text: string) {
    const chosen = options.find((option) => String(option.value) === text)
    if (chosen) onChange(chosen.value)
  }

  return (
    <Row {...row} className={choiceRowClass}>
      {isKnown && fitsSegmented(options) ? (
        <SegmentedControl {...control} onChange={choose} />
      ) : (
        <Select {...control} onValueChange={choose} className="w-auto max-w-full min-w-36" />
      )}
    </Row>
  )
}

const fitsSegmented = (options: readonly Choice<unknown>[]): boolean =>
  (options.length === 2 || options.length === 3) &&
  options.every(({ label }) => label.length <= SEGMENT_CHARS / options.length)

interface StepperRowProps extends RowProps {
  value: number
  /** Called with the step and not its result, so that quick presses add up although `value` is updated later. */
  onChange: (step: (stored: number) => number) => unknown
  min: number
  max: number
  /** 1, or a fraction in tenths. */
  step?: number
  format?: (value: number) => string
}

function StepperRow({ value, onChange, min, max, step = 1, format = String, ...row }: StepperRowProps) {
  const { t } = useTranslation()
  const { label } = row
  const stepBy = (delta: number) => onChange((stored) => Math.min(max, Math.max(min, roundTenth(stored + delta))))
  return (
    <Row {...row}>
      <div role="group" aria-label={label} className="flex items-center gap-1">
        <IconButton
          label={t('stepper.decrease', { label })}
          variant="secondary"
          size="sm"
          disabled={value <= min}
          onClick={() => stepBy(-step)}
        >
          −
        </IconButton>
        <output className="min-w-14 text-center tabular-nums">{format(value)}</output>
        <IconButton
          label={t('stepper.increase', { label })}
          variant="secondary"
          size="sm"
          disabled={value >= max}
          onClick={() => stepBy(step)}
        >
          +
        </IconButton>
      </div>
    </Row>
  )
}

const roundTenth = (value: number): number => Math.round(value * 10) / 10

export interface TextFieldRowProps extends RowProps {
  value: string
  /** If this returns a promise, the field keeps showing the typed text until it settles. */
  onSubmit: (text: string) => unknown
  validate?: (text: string) => string | undefined
  placeholder?: string
  type?: 'text' | 'password' | 'url' | 'time' | 'number'
  /** For a number of a few digits. */
  short?: boolean
  /** Shown after the field. */
  action?: ReactNode
}

/**
 * Saves on Enter, and when the person leaves the field or its page; Escape discards the typed text. Text with a problem
 * stays until it is corrected.
 */
export function TextFieldRow(props: TextFieldRowProps) {
  const { settingKey, value, onSubmit, validate, placeholder, type = 'text', short, action, ...text } = props
  const id = useId()
  const [draft, setDraft] = useKept<string | undefined>('settings', settingKey ?? text.label, undefined)
  const [saving, setSaving] = useState<string>()
  const problem = draft === undefined ? undefined : validate?.(draft)

  async function commit() {
    if (draft === undefined || problem) return
    setDraft(undefined)
    if (draft === (saving ?? value)) return
    setSaving(draft)
    await onSubmit(draft)
    setSaving((newest) => (newest === draft ? undefined : newest))
  }

  // A field that is removed loses the focus without an event.
  const leave = useEffectEvent(() => void commit())
  useEffect(() => () => leave(), [])

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event.nativeEvent)) return
    if (event.key === 'Enter') void commit()
    if (event.key === 'Escape' && draft !== undefined) {
      event.stopPropagation()
      setDraft(undefined)
    }
  }

  return (
    <div className={choiceRowClass} {...(text.help && helpScope)}>
      <RowText {...text} labelId={`${id}-label`} descriptionId={`${id}-description`} />
      <div className={cn('flex max-w-full items-center gap-2', short ? 'w-28' : 'w-80 @max-lg/settings:w-full')}>
        <Input
          id={settingKey && `setting-${settingKey}`}
          type={type}
          autoComplete="off"
          placeholder={placeholder}
          aria-labelledby={`${id}-label`}
          aria-describedby={text.description ? `${id}-description` : undefined}
          invalid={Boolean(problem)}
          {...(draft !== undefined && keepsEscape)}
          value={draft ?? saving ?? value}
          onChange={({ target }) => setDraft(target.value)}
          onBlur={() => void commit()}
          onKeyDown={onKeyDown}
        />
        {action}
      </div>
      {problem && (
        <ErrorText small className="w-full">
          {problem}
        </ErrorText>
      )}
      <RowError settingKey={settingKey} />
    </div>
  )
}

/** Collapsed at first, unless the search has led to one of its rows. */
export function AdvancedSection({ category, children }: { category: keyof typeof ADVANCED_KEYS; children: ReactNode }) {
  const { t } = useTranslation('settings')
  const { jumpKey } = useSettingsPage()
  const wanted = ADVANCED_KEYS[category].find((key) => key === jumpKey)
  return (
    <Disclosure key={wanted} title={t('advanced')} defaultOpen={wanted !== undefined}>
      <div className="-ml-5">
        <SettingsGroup>{children}</SettingsGroup>
      </div>
    </Disclosure>
  )
}

export function KnownHostsRow() {
  const { t } = useTranslation('settings')
  return (
    <NavRow
      label={t('links.knownHosts')}
      description={t('links.knownHostsHint')}
      onSelect={() => navigateTo('knownhosts')}
    />
  )
}
