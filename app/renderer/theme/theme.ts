/*
 * Puts the app's look on the document and keeps it in step with the settings. The look has two
 * parts: the data-theme attribute on the root element chooses light or dark, and a generated style
 * element supplies the palette variables for both. At startup restoreAppLook fills the settings
 * store and the document from browser storage; followAppLook then applies later changes and writes
 * them back under the same three keys. Components that need the resolved scheme in script use
 * useAppScheme, which also reacts to the system's preference.
 */
import { useSyncExternalStore } from 'react'
import { APP_THEMES, type Palette, type Scheme } from '#core-model/appearance/app-themes'
import { appPalette, isAccentColor } from '#core-model/appearance/appearance'
import { APP_THEME_IDS } from '#core-model/appearance/theme-ids'
import type { Settings } from '#core-model/settings/settings'
import { currentSettings, followSettings, useSettings } from '../state/settings.ts'
import { readStored, readStoredText, writeStored } from '../state/storage.ts'
import { onMediaChange } from './media.ts'

type AppTheme = Settings['appTheme']

const PALETTE_ELEMENT_ID = 'velmarch-app-palette'
const PREFERS_LIGHT = '(prefers-color-scheme: light)'

/** The CSS variable for each role, without its prefix "--velmarch-". */
const VARIABLES: [keyof Palette, string][] = [
  ['background', 'bg'],
  ['surface', 'surface'],
  ['surfaceAlt', 'surface-2'],
  ['border', 'border'],
  ['text', 'fg'],
  ['mutedText', 'muted'],
  ['subtleText', 'subtle'],
  ['primary', 'accent'],
  ['onPrimary', 'accent-fg'],
  ['primarySurface', 'accent-surface'],
  ['danger', 'danger'],
  ['dangerSurface', 'danger-surface'],
  ['success', 'success'],
  ['warning', 'warning'],
  ['warningSurface', 'warning-surface'],
  ['overlay', 'overlay'],
]

/** Without `data-theme`, the style sheet follows the system. */
export function applyAppTheme(theme: AppTheme, root = document.documentElement): void {
  if (theme === 'system') delete root.dataset['theme']
  else root.dataset['theme'] = theme
}

/**
 * Resolves "system" to a definite scheme at the moment of the call. Code that must notice a later
 * change of the system needs subscribeOsScheme as well.
 */
export function appScheme(theme: AppTheme): Scheme {
  if (theme !== 'system') return theme
  return matchMedia(PREFERS_LIGHT).matches ? 'light' : 'dark'
}

export const subscribeOsScheme = (listener: () => void): (() => void) => onMediaChange(PREFERS_LIGHT, listener)

export function useAppScheme(): Scheme {
  const theme = useSettings(({ settings }) => settings.appTheme)
  // The snapshot is a plain string, so React re-renders only when the resolved scheme differs.
  // With an explicit theme, a change of the system preference therefore yields the same snapshot
  // and no re-render.
  return useSyncExternalStore(subscribeOsScheme, () => appScheme(theme))
}

/** Empty for the default theme without an accent, which the style sheet already contains. */
function appPaletteCss(themeId: string, accent: string | null): string {
  const light = appPalette(themeId, 'light', accent)
  const dark = appPalette(themeId, 'dark', accent)
  // This compares by identity, not by content: the shortcut is taken only when appPalette hands
  // back the very palette objects held in APP_THEMES.
  if (light === APP_THEMES.velmarch.light && dark === APP_THEMES.velmarch.dark) return ''
  const declare = (palette: Palette) =>
    VARIABLES.map(([role, name]) => `--velmarch-${name}: ${palette[role]};`).join(' ')
  // The light palette is the base. Dark values apply either through the system preference, unless
  // light was chosen explicitly, or through an explicit dark choice whatever the system prefers.
  // With data-theme "light" on a dark system, both dark selectors fail and the base remains.
  return [
    `:root { ${declare(light)} }`,
    `@media (prefers-color-scheme: dark) { :root:not([data-theme='light']) { ${declare(dark)} } }`,
    `:root[data-theme='dark'] { ${declare(dark)} }`,
  ].join('\n')
}

export function applyAppPalette(themeId: string, accent: string | null, page = document): void {
  const css = appPaletteCss(themeId, accent)
  // A new element is not yet in the page, so removing it below does nothing. An existing one is
  // reused, which keeps a single palette element however often this runs.
  const element = page.getElementById(PALETTE_ELEMENT_ID) ?? page.createElement('style')
  if (css === '') return element.remove()
  element.id = PALETTE_ELEMENT_ID
  // Unchanged text is not assigned again, which spares the browser from parsing the same style
  // sheet. The append that follows moves an element that is already in the head to its end.
  if (element.textContent !== css) element.textContent = css
  // Last, so that it overrides all other styles.
  page.head.append(element)
}

/** While locked, the settings cannot be read, so a window starts with the last known look. */
export function restoreAppLook(): void {
  const defaults = currentSettings()
  const accent = readStoredText('velmarch.ui.accent')
  const look = {
    appTheme: readStored('velmarch.ui.scheme', ['light', 'dark']) ?? defaults.appTheme,
    appThemeName: readStored('velmarch.ui.theme', APP_THEME_IDS) ?? defaults.appThemeName,
    appAccent: isAccentColor(accent) ? accent : defaults.appAccent,
  }
  // The store is filled as well as the document, so that components reading the settings agree
  // with what is on screen. Settings other than the look keep their current values.
  useSettings.setState({ settings: { ...defaults, ...look } })
  applyAppLook(look)
}

export function followAppLook(): () => void {
  // Returns what followSettings returns, which the caller keeps to stop following. A missing
  // accent is stored as text too, and restoreAppLook accepts the stored accent only if it passes
  // isAccentColor.
  return followSettings(['appTheme', 'appThemeName', 'appAccent'], (look) => {
    applyAppLook(look)
    writeStored('velmarch.ui.scheme', look.appTheme)
    writeStored('velmarch.ui.theme', look.appThemeName)
    writeStored('velmarch.ui.accent', look.appAccent ?? '')
  })
}

function applyAppLook(look: Pick<Settings, 'appTheme' | 'appThemeName' | 'appAccent'>): void {
  applyAppTheme(look.appTheme)
  applyAppPalette(look.appThemeName, look.appAccent)
}
