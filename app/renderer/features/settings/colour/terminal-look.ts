/*
 * Hooks that derive a terminal's look from the settings. The theme is looked up from the chosen
 * id, the custom themes and the app's scheme, so a change of any of these can change it.
 */
import type { TerminalTheme } from '#core-model/settings/settings-records'
import { useSetting, useSettings } from '../../../state/settings.ts'
import { useAppScheme } from '../../../theme/theme.ts'
import { minimumContrast } from '../../../workspace/highlight/config.ts'
import { themeById } from '../../../workspace/themes.ts'

/** The theme of a terminal whose host sets none. */
export const useTerminalTheme = (): TerminalTheme =>
  themeById(useSetting('terminalThemeId'), useSetting('customThemes'), useAppScheme())

export const useMinimumContrast = (): number => useSettings(({ settings }) => minimumContrast(settings))
