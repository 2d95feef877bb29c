import { APP_THEMES, type Palette, type Scheme } from './app-themes.ts'
import { MIN_TEXT_CONTRAST, contrastRatio, ensureContrast, mix } from './colours.ts'

/** The accent colours to choose from, instead of the theme's own. */
export const ACCENT_PRESETS = [
  '#2f6fed',
  '#7c4dff',
  '#d6338a',
  '#e5484d',
  '#f76b15',
  '#e5a000',
  '#2e9e5b',
  '#0fa3a3',
] as const

export const TAB_COLORS = ['red', 'orange', 'yellow', 'green', 'teal', 'blue', 'purple', 'pink'] as const
export type TabColorName = (typeof TAB_COLORS)[number]

export const TAB_COLOR_VALUES: Readonly<Record<TabColorName, Readonly<Record<Scheme, string>>>> = {
  red: { light: '#c8323f', dark: '#f0717a' },
  orange: { light: '#b9560a', dark: '#f59e5b' },
  yellow: { light: '#8a6a00', dark: '#e8c26e' },
  green: { light: '#2f8a3b', dark: '#7fcf7a' },
  teal: { light: '#0f7f85', dark: '#5fd0d4' },
  blue: { light: '#2f63d6', dark: '#7aa5ff' },
  purple: { light: '#7c4bc4', dark: '#c49bf5' },
  pink: { light: '#bf3d8f', dark: '#f08fc8' },
}

/** The minimum contrast of borders and other coloured elements without text. */
const MIN_MARK_CONTRAST = 3

/**
 * The share of the primary colour in the background of selected items. It is reduced if the text would not be readable.
 */
const TINT = { light: 0.16, dark: 0.3 } as const
const TINT_STEPS = 12

export function isAccentColor(value: unknown): value is string {
  return typeof value === 'string' && /^#[\da-f]{6}$/i.test(value)
}

/** Without an accent, always returns the same object, so that the default palette can be recognized by identity. */
export function appPalette(id: string, scheme: Scheme, accent?: string | null): Readonly<Palette> {
  const theme = Object.entries(APP_THEMES).find(([name]) => name === id)?.[1] ?? APP_THEMES.velmarch
  return isAccentColor(accent) ? withAccent(theme[scheme], scheme, accent) : theme[scheme]
}

/** Replaces the primary colour, adjusted as far as necessary to be readable on every surface. */
function withAccent(palette: Readonly<Palette>, scheme: Scheme, accent: string): Palette {
  const { background, surface, surfaceAlt, text, mutedText } = palette
  const needs = [
    [background, MIN_TEXT_CONTRAST],
    [surface, MIN_TEXT_CONTRAST],
    [surfaceAlt, MIN_MARK_CONTRAST],
  ] as const
  let primary = accent.toLowerCase()
  // An adjustment for one surface may reduce the contrast on another, so this takes several rounds.
  for (let round = 0; round < 4 && needs.some(([on, ratio]) => contrastRatio(primary, on) < ratio); round++)
    for (const [on, ratio] of needs) primary = ensureContrast(primary, on, ratio)

  const marks = Object.values(TAB_COLOR_VALUES).map((colour) => colour[scheme])
  const tints = Array.from({ length: TINT_STEPS }, (_, index) =>
    mix(primary, background, (TINT[scheme] * (TINT_STEPS - index)) / TINT_STEPS),
  )
  const primarySurface = tints.find(
    (tint) =>
      [text, mutedText, primary].every((colour) => contrastRatio(colour, tint) >= MIN_TEXT_CONTRAST) &&
      marks.every((colour) => contrastRatio(colour, tint) >= MIN_MARK_CONTRAST),
  )
  const onPrimary = contrastRatio(background, primary) >= contrastRatio(surface, primary) ? background : surface
  return { ...palette, primary, onPrimary, primarySurface: primarySurface ?? background }
}

export function tabColorName(value: unknown): TabColorName | null {
  return TAB_COLORS.find((colour) => colour === value) ?? null
}
