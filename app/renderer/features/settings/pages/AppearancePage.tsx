/*
 * Renders the appearance settings and previews the terminal theme in force. Rows bound to a stored
 * setting read and save it through the shared settings hooks, so the terminal theme dropdown and
 * the theme tiles stay in step without passing anything to each other. The title bar choice takes
 * another path: it is read and written through window requests, and the restart notice watches the
 * same cached answer. The page component itself keeps just one piece of state, which view is
 * shown: the rows or the custom themes panel.
 */
import { useQuery } from '@tanstack/react-query'
import { memo, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { ACCENT_PRESETS, appPalette } from '#core-model/appearance/appearance'
import { APP_THEME_IDS } from '#core-model/appearance/theme-ids'
import { LANGUAGES } from '#core-model/i18n/languages'
import { LANGUAGE_NAMES } from '#core-model/i18n/messages'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { PickRow } from '../../../kit/controls/PickRow.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { NavRow } from '../../../kit/forms/NavRow.tsx'
import { SwitchRow } from '../../../kit/forms/SwitchRow.tsx'
import { PaletteIcon } from '../../../kit/icons.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { PageFrame } from '../../../kit/screens/PageFrame.tsx'
import { choiceRowClass } from '../../../kit/styles.ts'
import { useSetting, useSettings } from '../../../state/settings.ts'
import { UI_SCALES, setUiScale, useUiScale } from '../../../theme/scale.ts'
import { useAppScheme } from '../../../theme/theme.ts'
import { resolveFormMode } from '../../../validation/forms.ts'
import { ThemeSample } from '../../../workspace/highlight/ThemeSample.tsx'
import { MATCH_APP_THEME_ID, type ThemeChoice, themeById, themeChoices } from '../../../workspace/themes.ts'
import { ColorPicker } from '../colour/ColorPicker.tsx'
import { ColorSwatches, type Swatch } from '../colour/ColorSwatches.tsx'
import { useTerminalTheme } from '../colour/terminal-look.ts'
import { useSettingsPage } from '../context.ts'
import { APP_THEME_KEY } from '../presets.ts'
import { ChoiceRow, Row, SettingChoice, SettingSwitch, useSettingRow } from '../rows.tsx'
import { CustomThemesPanel } from './themes/CustomThemesPanel.tsx'
import { useThemeEdit } from './themes/edit.ts'
import { ThemePreview } from './themes/ThemePreview.tsx'

export function AppearancePage() {
  const { t } = useTranslation('settings')
  const { jumpKey } = useSettingsPage()
  const [edit] = useThemeEdit()
  // Back to the theme that somebody was working on, unless the search leads to one of the rows.
  const [view, setView] = useState<'rows' | 'themes' | 'back'>(edit && !jumpKey ? 'themes' : 'rows')
  const customCount = useSettings(({ settings }) => settings.customThemes.length)
  // Leaving the panel sets 'back' and not 'rows'. Both show the rows, but 'back' also focuses the
  // custom themes row, so keyboard users land where they left. This early return must stay below
  // the hooks, because React needs the same hooks to run on every render.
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
 * Language names come from a fixed table and not from t(), so a language keeps the same label
 * whatever the interface language is. Just the 'system' entry is translated.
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
 * Reads and writes through the scale module instead of useSettingRow, which is why the label and
 * help topic are passed by hand.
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
 * The stored value is resolved for 'desktop' before it is shown, so the row displays the mode that
 * results, while a choice saves exactly 'form' or 'wizard'.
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
 * Calls the theme hook in a component of its own, so that a change it reports renders the preview
 * again and not the whole page.
 */
function PreviewInForce() {
  return <ThemePreview values={useTerminalTheme()} />
}

/**
 * A missing accent means that the theme's own colour is used. The theme and preset swatches save
 * at once, while the custom swatch opens a picker whose draft is saved only by the Apply button.
 */
function AccentRow() {
  const { t } = useTranslation(['settings', 'common'])
  const { row, value: accent, save } = useSettingRow('appAccent')
  const themeId = useSetting('appThemeName')
  const scheme = useAppScheme()
  // The draft colour of the picker. Undefined means the picker is closed, and the render below
  // compares with undefined so that even an empty string would keep it open.
  const [picked, setPicked] = useState<string>()

  // Looked up without the accent, so the theme swatch keeps showing the theme's own colour while
  // an accent overrides it.
  const themeColor = appPalette(themeId, scheme).primary
  const { primary, onPrimary } = appPalette(themeId, scheme, accent)
  // An exact string match, letter case included. A colour from the picker that equals a preset's
  // string therefore marks that preset and not the custom swatch.
  const preset = ACCENT_PRESETS.find((color) => color === accent)
  // Presets use their colour as id, so the selected id can be the preset itself. With no accent
  // 'theme' is selected; with an accent outside the presets 'custom' is selected and takes that
  // colour. Otherwise the custom swatch shows the primary colour in force.
  const swatches: Swatch[] = [
    { id: 'theme', color: themeColor, label: t('appearance.appAccentTheme') },
    ...ACCENT_PRESETS.map((color) => ({ id: color, color, label: t('appearance.appAccentPreset', { value: color }) })),
    {
      id: 'custom',
      color: accent && !preset ? accent : primary,
      label: t('appearance.appAccentCustom'),
      icon: (
        <span style={{ color: onPrimary }}>
          <PaletteIcon className="size-3" />
        </span>
      ),
    },
  ]

  // The custom swatch saves nothing yet: it starts the picker at the current accent, or at the
  // theme's colour if there is none. The theme swatch saves null and not its colour, so that the
  // accent goes on following the theme when the theme or scheme changes.
  function choose({ id, color }: Swatch) {
    if (id === 'custom') setPicked(accent ?? themeColor)
    else apply(id === 'theme' ? null : color)
  }

  // Clears the draft first, so choosing a preset or the theme swatch while the picker is open also
  // closes it and drops the unsaved colour.
  function apply(color: string | null) {
    setPicked(undefined)
    void save(color)
  }

  return (
    <Row {...row} className={choiceRowClass}>
      <div className="flex flex-wrap items-center gap-2 @max-lg/settings:flex-row-reverse">
        {accent && <span className="font-mono text-sm text-muted select-text">{accent}</span>}
        <ColorSwatches
          label={row.label}
          options={swatches}
          selectedId={accent ? (preset ?? 'custom') : 'theme'}
          onChange={choose}
        />
      </div>
      {picked !== undefined && (
        <div className="w-full py-1">
          <div className="flex max-w-72 flex-col gap-3 @lg/settings:ml-auto">
            <ColorPicker label={t('appearance.appAccentCustom')} value={picked} onChange={setPicked} />
            <div className="flex justify-end gap-2">
              <Button onClick={() => setPicked(undefined)}>{t('common:actions.cancel')}</Button>
              <Button variant="primary" onClick={() => apply(picked.toLowerCase())}>
                {t('appearance.appAccentApply')}
              </Button>
            </div>
          </div>
        </div>
      )}
    </Row>
  )
}

function TerminalThemeRow() {
  const { t } = useTranslation('settings')
  const { row, value, save } = useSettingRow('terminalThemeId')
  const options = useChoices().map(({ id, name }) => ({ value: id, label: name }))
  // The stored id may match none of the choices. It is then put in front as an extra option with a
  // generic label, so the combobox has an entry for its value. The extra option goes away once a
  // listed theme is chosen.
  const isKnown = options.some((option) => option.value === value)
  return (
    <Row {...row} className={choiceRowClass}>
      <Combobox
        aria-label={row.label}
        value={value}
        options={isKnown ? options : [{ value, label: t('custom', { value }) }, ...options]}
        onValueChange={(id) => void save(id)}
        className="w-56 max-w-full"
      />
    </Row>
  )
}

/**
 * Offers the same choices as the dropdown and marks the same stored id. For an id that is not
 * among the choices no tile is marked, whereas the dropdown adds an entry.
 */
function ThemeTiles() {
  const { t } = useTranslation('settings')
  const selectedId = useSetting('terminalThemeId')
  return (
    <ul
      aria-label={t('appearance.themeTiles')}
      className="grid grid-cols-[repeat(auto-fill,minmax(min(12rem,100%),1fr))] gap-1"
    >
      {useChoices().map((choice) => (
        <Tile key={choice.id} {...choice} isSelected={choice.id === selectedId} />
      ))}
    </ul>
  )
}

/**
 * The choice is spread into separate props because memo compares them one by one. As long as a
 * theme object keeps its identity, moving the selection renders just two tiles again: the one that
 * loses the mark and the one that gains it.
 */
const Tile = memo(function Tile({ id, name, theme, isSelected }: ThemeChoice & { isSelected: boolean }) {
  const { t } = useTranslation('settings')
  const { set } = useSettingsPage()
  const { ref, isInView } = useInView()
  return (
    <li ref={ref}>
      <PickRow
        selected={isSelected}
        selectedLabel={t('appearance.themeSelected')}
        onClick={() => void set('terminalThemeId', id)}
      >
        <span className="truncate pr-5">{name}</span>
        {/* Rendered only when visible: each sample runs the highlighter, and there may be over 200. */}
        <span style={{ backgroundColor: theme.background }} className="grid h-18 grid-cols-1 rounded-md">
          {isInView && <ThemeSample theme={theme} name={name} />}
        </span>
      </PickRow>
    </li>
  )
})

/**
 * Builds the list that the dropdown and the tiles share. The entry that matches the app comes
 * first, with its colours looked up for the current scheme, so it is worked out again when the
 * scheme changes. The array is new on each call, so don't use it as an effect dependency.
 */
function useChoices(): ThemeChoice[] {
  const { t } = useTranslation('settings')
  const theme = themeById(MATCH_APP_THEME_ID, [], useAppScheme())
  const matchApp = { id: MATCH_APP_THEME_ID, name: t('appearance.terminalThemeMatchApp'), theme, custom: false }
  return [matchApp, ...themeChoices(useSetting('customThemes'))]
}

/**
 * Tells whether the element is on screen now, not whether it ever was: the flag turns false again
 * when the tile scrolls away, and its sample is removed. The caller must attach the ref on the
 * first render, because the effect runs once and doesn't check for null.
 */
function useInView() {
  const ref = useRef<HTMLLIElement>(null)
  const [isInView, setInView] = useState(false)
  useEffect(() => {
    // One callback may bring several entries for the same element, oldest first, so the last one
    // holds the current state.
    const observer = new IntersectionObserver((entries) => setInView(entries.at(-1)!.isIntersecting))
    observer.observe(ref.current!)
    return () => observer.disconnect()
  }, [])
  return { ref, isInView }
}

/**
 * The title bar row and the restart notice both call this. The shared query key gives them one
 * cached answer, so a refetch by the row updates the notice too. A staleTime of 0 treats the
 * cached answer as out of date at once, so it doesn't hold up a new request when the page opens.
 */
const useChrome = () =>
  useQuery({ queryKey: ['window', 'chrome'], queryFn: () => invoke('window.chrome'), staleTime: 0 })

/** Not stored in the settings: the main process needs this choice before any profile is open. */
function TitleBarRow() {
  const { t } = useTranslation('settings')
  const { data: chrome, refetch } = useChrome()
  // When forced, the switch is shown as on and locked, whatever the stored choice says. Before the
  // first answer arrives it is locked too, but shown as off.
  const isForced = chrome?.forced === 'wslg'

  // The refetch must wait for the write, because it brings back both the new switch position and
  // whether a restart is needed. If the write fails, the refetch is skipped and the error goes to
  // attempt.
  async function choose(enabled: boolean) {
    await invoke('window.setSystemTitleBar', { enabled })
    await refetch()
  }

  return (
    <SwitchRow
      settingKey="systemTitleBar"
      label={t('appearance.systemTitleBar')}
      help="settings.systemTitleBar"
      description={isForced && t('appearance.systemTitleBarWslg')}
      disabled={!chrome || isForced}
      value={isForced || (chrome?.systemTitleBar ?? false)}
      onValueChange={(enabled) => void attempt(() => choose(enabled))}
    />
  )
}

/**
 * Renders nothing while the answer is loading or absent, just as when no restart is needed, since
 * the optional access then gives undefined.
 */
function RestartNotice() {
  const { t } = useTranslation('settings')
  if (!useChrome().data?.restartNeeded) return null
  return (
    <Notice
      action={
        <Button size="sm" onClick={() => void attempt(() => invoke('app.relaunch'))}>
          {t('appearance.systemTitleBarRestartNow')}
        </Button>
      }
    >
      {t('appearance.systemTitleBarRestart')}
    </Notice>
  )
}
