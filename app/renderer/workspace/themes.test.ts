/*
 * Checks the built-in definitions for mistakes that the compiler cannot see, then how a chosen id,
 * the user's own themes and the colour scheme lead to one theme.
 */
import { expect, test } from 'vitest'
import {
  READABLE_CONTRAST_RATIO,
  THEME_COLOURS,
  contrastRatio,
  relativeLuminance,
} from '#core-model/appearance/colours'
import { THEME_DEFINITIONS } from './theme-definitions.ts'
import { getTheme, resolveTheme } from './themes.ts'

test('every built-in theme has all its colours and a cursor that stands out, and is correctly marked as light or dark', () => {
  for (const { id, kind, theme } of THEME_DEFINITIONS) {
    for (const field of THEME_COLOURS) expect(theme[field], `${id} ${field}`).toMatch(/^#[\da-f]{6}$/)
    expect(relativeLuminance(theme.background) > 0.5, id).toBe(kind === 'light')
    // The same fallbacks for themes that set no cursor colours. The cursor must stand out from the
    // background and from the character drawn on it.
    const { background, foreground, cursor = foreground, cursorAccent = background } = theme
    for (const other of [background, cursorAccent])
      expect(contrastRatio(cursor, other), `${id} cursor`).toBeGreaterThan(READABLE_CONTRAST_RATIO)
  }
})

test.each([
  [undefined, 'light', 'velmarch-light'],
  ['match-app', 'dark', 'velmarch-dark'],
  ['nord', 'light', 'nord'],
  ['custom-mine', 'dark', 'custom-mine'],
  ['custom-deleted', 'light', 'velmarch-light'],
] as const)('%s in the %s scheme is %s', (id, scheme, found) => {
  // The new id and name must follow the spread, or Dracula's would replace them. "custom-deleted"
  // is not in the list, so the scheme decides.
  const custom = { ...getTheme('dracula').theme, id: 'custom-mine', name: 'Mine' }
  expect(resolveTheme(id, [custom], 'match-app', scheme).id).toBe(found)
})
