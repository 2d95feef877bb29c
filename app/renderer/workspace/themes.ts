import type { Scheme } from '#core-model/appearance/app-themes'
import { internalError } from '#core-model/errors'
import type { CustomTerminalTheme, TerminalTheme } from '#core-model/settings/settings-records'
import { THEME_DEFINITIONS, type ThemeDefinition } from './theme-definitions.ts'

/** Follows the application's colour scheme; no theme has this id. */
export const MATCH_APP_THEME_ID = 'match-app'

const findTheme = (id: string): ThemeDefinition | undefined => THEME_DEFINITIONS.find((entry) => entry.id === id)

export function getTheme(id: string): ThemeDefinition {
  const found = findTheme(id)
  if (!found) throw internalError('THEME_NOT_FOUND', `No built-in theme with id "${id}"`)
  return found
}

const matchAppThemeId = (scheme?: Scheme): string => (scheme === 'light' ? 'velmarch-light' : 'velmarch-dark')

/** Looks among the person's own themes first. A deleted theme is replaced by the fallback. */
export function resolveTheme(
  id: string | undefined,
  customThemes: readonly CustomTerminalTheme[],
  fallbackId: string,
  scheme?: Scheme,
): TerminalTheme {
  const custom = customThemes.find((theme) => theme.id === id)
  if (custom) return { ...custom }
  const builtIn = (wanted: string) => (wanted === MATCH_APP_THEME_ID ? matchAppThemeId(scheme) : wanted)
  return (findTheme(builtIn(id ?? fallbackId)) ?? getTheme(builtIn(fallbackId))).theme
}

/** If no theme has this id, returns the application's own. */
export const themeById = (
  id?: string,
  customThemes: readonly CustomTerminalTheme[] = [],
  scheme?: Scheme,
): TerminalTheme => resolveTheme(id, customThemes, MATCH_APP_THEME_ID, scheme)

export interface ThemeChoice {
  id: string
  name: string
  theme: TerminalTheme
  custom: boolean
}

/** The options of every theme picker. */
export const themeChoices = (customThemes: readonly CustomTerminalTheme[]): ThemeChoice[] => [
  ...THEME_DEFINITIONS.map(({ id, name, theme }) => ({ id, name, theme, custom: false })),
  ...customThemes.map((theme) => ({ id: theme.id, name: theme.name, theme, custom: true })),
]
