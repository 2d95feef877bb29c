/*
 * Binds the general switch, choice and stepper rows to stored settings, so that a page names
 * little more than a key. The components get label, help, value and save function from
 * `useSettingRow`, and saving goes through `set` of the page context.
 */
import { useTranslation } from 'react-i18next'
import type { SettingsView } from '#contract/ipc/views/settings'
import type { HelpId } from '#core-model/help/field-help'
import { SwitchRow, type SwitchRowProps } from '../../../kit/forms/SwitchRow.tsx'
import { useSetting } from '../../../state/settings.ts'
import { type Change, type SavedKey, useSettingsPage } from '../context.ts'
import { type LabelKey, SETTING_LABELS } from '../tables.ts'
import { ChoiceRow, type ChoiceRowProps } from './ChoiceRow.tsx'
import { StepperRow, type StepperRowProps } from './StepperRow.tsx'

/** Settings of type `Value` whose help has the same name. */
type KeyOf<Value> = {
  /**
   * Both conditions are checked as one pair: the value type must fit, and `settings.<key>` must be
   * an existing help id. `-?` keeps `undefined` out of the union.
   */
  [Key in SavedKey]-?: [SettingsView[Key], `settings.${Key}`] extends [Value, HelpId] ? Key : never
}[SavedKey]

/** Everything that a row needs to show one setting: label and help, the stored value, and how to save. */
export function useSettingRow<Key extends SavedKey>(settingKey: Key) {
  const { t } = useTranslation('settings')
  const { set } = useSettingsPage()
  // The annotation allows for keys that the table lacks; their row shows the key itself as its
  // label.
  const labelKey: LabelKey | undefined = SETTING_LABELS[settingKey]
  return {
    row: { settingKey, label: labelKey ? t(labelKey) : settingKey, help: `settings.${settingKey}` as const },
    value: useSetting(settingKey),
    // Also takes a function of the stored value, which runs only when its turn to be saved has
    // come and so builds on earlier changes.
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
  // Needs no wrapper, since the stepper hands over a function of the stored number, which is one
  // form of `Change`.
  return <StepperRow {...row} {...props} value={value} onChange={save} />
}
