import { expect, test } from 'vitest'
import { APP_THEMES, type Palette } from './app-themes.ts'
import { appPalette } from './appearance.ts'
import { contrastRatio, ensureContrast, relativeLuminance } from './colours.ts'

const READS: readonly [ratio: number, colours: (keyof Palette)[], on: (keyof Palette)[]][] = [
  [4.5, ['text', 'mutedText', 'subtleText', 'danger', 'success', 'warning'], ['background', 'surface']],
  [4.5, ['text', 'mutedText'], ['surfaceAlt', 'primarySurface']],
  [4.5, ['primary'], ['background', 'surface', 'surfaceAlt', 'primarySurface']],
  [4.5, ['onPrimary'], ['primary']],
  [4.5, ['danger'], ['dangerSurface']],
  [4.5, ['warning'], ['warningSurface']],
  [3, ['border'], ['background', 'surface']],
]

test.each(
  Object.entries(APP_THEMES).flatMap(([id, { light, dark }]) => [
    [`${id} light`, light] as const,
    [`${id} dark`, dark] as const,
  ]),
)('all text in %s is readable', (_, palette) => {
  const unreadable = READS.flatMap(([ratio, colours, surfaces]) =>
    colours.flatMap((colour) =>
      surfaces.filter((on) => contrastRatio(palette[colour], palette[on]) < ratio).map((on) => `${colour} on ${on}`),
    ),
  )
  expect(unreadable).toEqual([])
})

test('contrast', () => {
  expect(contrastRatio('#ffffff', ' 000 ')).toBe(21)
  expect(() => relativeLuminance('red')).toThrow('Not a hex colour: red')
  expect(() => relativeLuminance('#11223344')).toThrow('Not a hex colour')
  expect(ensureContrast('#777777', '#ffffff', 4.5)).toBe('#767676')
  expect(ensureContrast('#123', '#000', 4.5)).toBe('#6b7680')
  expect(ensureContrast('#ABC', '#000', 4.5)).toBe('#ABC')
})

test.each([
  ['dark', '#E5A000', { primary: '#e5a000', primarySurface: '#46391c', onPrimary: '#0a1226' }],
  ['dark', '#2f6fed', { primary: '#4780ef', primarySurface: '#0f1a35', onPrimary: '#0a1226' }],
  // No tint is readable, so selected items have the plain background.
  ['light', '#2f6fed', { primary: '#2d6be5', primarySurface: '#f5f7fc', onPrimary: '#ffffff' }],
] as const)('in the %s scheme the accent %s becomes readable', (scheme, accent, changed) => {
  expect(appPalette('velmarch', scheme, accent)).toEqual({ ...APP_THEMES.velmarch[scheme], ...changed })
})

test('without a valid accent or theme, the same palette object is returned', () => {
  expect(appPalette('toString', 'dark', '2f6fed')).toBe(APP_THEMES.velmarch.dark)
  expect(appPalette('forest', 'light', null)).toBe(APP_THEMES.forest.light)
})
