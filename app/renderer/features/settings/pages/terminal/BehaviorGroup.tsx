/*
 * Lists the settings for how the terminal behaves: completion, copying and pasting, the bell, the
 * connect screen, local echo and scrollback. It keeps no state and saves nothing itself, because
 * each row is tied to its setting by `settingKey` alone. What this group adds is the order of the
 * rows, the options of each choice and one dependency between two switches.
 */
import { useTranslation } from 'react-i18next'
import { Group } from '../../../../kit/forms/Group.tsx'
import { useSetting } from '../../../../state/settings.ts'
import { SCROLLBACK_LINES } from '../../presets.ts'
import { SettingChoice, SettingSwitch } from '../../rows/SettingRows.tsx'

/**
 * The option values are fixed identifiers and only the labels are translated, so a value can't be
 * renamed here without changing the setting itself. The scrollback row gets its remaining props
 * from the presets. `useSetting('autocomplete')` is a hook although it stands inside the markup:
 * it must run on every render, so don't move it behind a condition. It disables the host lookup
 * switch as long as completion is off.
 */
export function BehaviorGroup() {
  const { t } = useTranslation('settings')
  return (
    <Group title={t('groups.behavior')}>
      <SettingSwitch settingKey="autocomplete" />
      <SettingSwitch settingKey="autocompleteHostLookup" disabled={!useSetting('autocomplete')} />
      <SettingChoice
        settingKey="autocompleteTab"
        options={[
          { value: 'suggestions', label: t('terminal.autocompleteTabSuggestions') },
          { value: 'shell', label: t('terminal.autocompleteTabShell') },
        ]}
      />
      <SettingSwitch settingKey="copyOnSelect" />
      <SettingChoice
        settingKey="pasteWarning"
        options={[
          { value: 'multiline', label: t('terminal.pasteWarningMultiline') },
          { value: 'never', label: t('terminal.pasteWarningNever') },
        ]}
      />
      <SettingChoice
        settingKey="rightClick"
        options={[
          { value: 'menu', label: t('terminal.rightClickMenu') },
          { value: 'paste', label: t('terminal.rightClickPaste') },
        ]}
      />
      <SettingChoice
        settingKey="bell"
        options={[
          { value: 'visual', label: t('terminal.bellVisual') },
          { value: 'audible', label: t('terminal.bellAudible') },
          { value: 'none', label: t('terminal.bellNone') },
        ]}
      />
      <SettingChoice
        settingKey="terminal.connectScreen"
        options={[
          { value: 'always', label: t('terminal.connectScreenAlways') },
          { value: 'slow', label: t('terminal.connectScreenSlow') },
          { value: 'never', label: t('terminal.connectScreenNever') },
        ]}
      />
      <SettingChoice
        settingKey="terminal.connectPace"
        options={[
          { value: 'full', label: t('terminal.connectPaceFull') },
          { value: 'quick', label: t('terminal.connectPaceQuick') },
          { value: 'off', label: t('terminal.connectPaceOff') },
        ]}
      />
      <SettingChoice
        settingKey="terminal.localEcho"
        options={[
          { value: 'off', label: t('terminal.localEchoOff') },
          { value: 'auto', label: t('terminal.localEchoAuto') },
          { value: 'always', label: t('terminal.localEchoAlways') },
        ]}
      />
      <SettingChoice settingKey="scrollback" {...SCROLLBACK_LINES(t)} />
    </Group>
  )
}
