/*
 * Lays out the appearance settings: the look of the app, its language and size, and the theme of
 * the terminal with tiles and a preview. Most rows read and save their own setting, so the page
 * holds only which view is open. Opening the custom themes swaps the whole page for their panel,
 * and coming back restores the rows with the focus on the entry that led there.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { APP_THEME_IDS } from '#core-model/appearance/theme-ids'
import { LANGUAGES } from '#core-model/i18n/languages'
import { LANGUAGE_NAMES } from '#core-model/i18n/messages'
import { Group } from '../../../../kit/forms/Group.tsx'
import { NavRow } from '../../../../kit/forms/NavRow.tsx'
import { PageFrame } from '../../../../kit/screens/PageFrame.tsx'
import { useSettings } from '../../../../state/settings.ts'
import { UI_SCALES, setUiScale, useUiScale } from '../../../../theme/scale.ts'
import { resolveFormMode } from '../../../../validation/forms.ts'
import { useTerminalTheme } from '../../colour/terminal-look.ts'
import { APP_THEME_KEY } from '../../presets.ts'
import { ChoiceRow } from '../../rows/ChoiceRow.tsx'
import { SettingChoice, SettingSwitch, useSettingRow } from '../../rows/SettingRows.tsx'
import { AccentRow } from './AccentRow.tsx'
import { TerminalThemeRow, ThemeTiles } from './TerminalThemes.tsx'
import { CustomThemesPanel } from './themes/CustomThemesPanel.tsx'
import { ThemePreview } from './themes/ThemePreview.tsx'
import { RestartNotice, TitleBarRow } from './TitleBar.tsx'

export function AppearancePage() {
  const { t } = useTranslation('settings')
  // `back` shows the same rows as `rows`, but gives the focus to the custom themes entry. The
  // panel's own controls are gone by then, so a keyboard user would otherwise lose their place. On
  // a first visit the state is `rows` and no focus is moved.
  const [view, setView] = useState<'rows' | 'themes' | 'back'>('rows')
  // Selects just the number, which is all that the entry below displays.
  const customCount = useSettings(({ settings }) => settings.customThemes.length)
  // Stays below the hooks: React needs the same hooks in the same order on every render, whichever
  // view is shown.
  if (view === 'themes') return <CustomThemesPanel onBack={() => setView('back')} />
  return (
    <PageFrame title={t('categories.appearance')}>
      <Group title={t('groups.app')}>
        <SettingChoice
          settingKey="appTheme"
          options={(['system', 'light', 'dark'] as const).map((value) => ({ value, label: t(APP_THEME_KEY[value]) }))}
        />
        <SettingChoice
          settingKey="appThemeName"
          options={APP_THEME_IDS.map((value) => ({ value, label: t(`appearance.appThemeName_${value}`) }))}
        />
        <AccentRow />
        <LanguageRow />
        <InterfaceSizeRow />
        <TitleBarRow />
        <FormModeRow />
      </Group>
      <RestartNotice />
      <Group title={t('groups.terminalTheme')}>
        <TerminalThemeRow />
        <NavRow
          settingKey="customThemes"
          label={t('customThemes.title')}
          value={String(customCount)}
          autoFocus={view === 'back'}
          onSelect={() => setView('themes')}
        />
        <SettingSwitch settingKey="keepTextReadable" />
      </Group>
      <ThemeTiles />
      <PreviewInForce />
    </PageFrame>
  )
}

/**
 * `system` is not one of the `LANGUAGES`, so it is added in front with a translated label. The
 * other labels are looked up by language alone and stay the same whatever language the interface
 * is in.
 */
function LanguageRow() {
  const { t } = useTranslation('settings')
  return (
    <SettingChoice
      settingKey="language"
      options={[
        { value: 'system', label: t('appearance.languageSystem') },
        ...LANGUAGES.map((value) => ({ value, label: LANGUAGE_NAMES[value] })),
      ]}
    />
  )
}

/**
 * Reads and writes through the scale functions of the theme instead of `useSettingRow`, so the
 * label and help have to be given here by hand.
 */
function InterfaceSizeRow() {
  const { t } = useTranslation('settings')
  return (
    <ChoiceRow
      settingKey="interfaceSize"
      label={t('appearance.interfaceSize')}
      help="settings.interfaceSize"
      value={useUiScale()}
      options={UI_SCALES.map((value) => ({ value, label: t(`appearance.interfaceSize_${value}`) }))}
      onChange={setUiScale}
    />
  )
}

/**
 * The stored value is resolved for the desktop before it is shown, so the row marks the mode that
 * applies there. Choosing an option saves that option itself.
 */
function FormModeRow() {
  const { t } = useTranslation('settings')
  const { row, value, save } = useSettingRow('forms.defaultMode')
  return (
    <ChoiceRow
      {...row}
      value={resolveFormMode(value, 'desktop')}
      options={[
        { value: 'form', label: t('appearance.formsFullForm') },
        { value: 'wizard', label: t('appearance.formsWizard') },
      ]}
      onChange={save}
    />
  )
}

/**
 * Reads the theme here and not in the page, so the page does not have to subscribe to the
 * terminal's look just for the preview.
 */
function PreviewInForce() {
  return <ThemePreview values={useTerminalTheme()} />
}
