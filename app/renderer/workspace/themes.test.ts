import { expect, test } from 'vitest'
import { THEME_COLOURS, relativeLuminance } from '#core-model/appearance/colours'
import { THEME_DEFINITIONS } from './theme-definitions.ts'
import { getTheme, resolveTheme } from './themes.ts'

test('every built-in theme has all its colours, and is correctly marked as light or dark', () => {
  for (const { id, kind, theme } of THEME_DEFINITIONS) {
    for (const field of THEME_COLOURS) expect(theme[field], `${id} ${field}`).toMatch(/^#[\da-f]{6}$/)
    expect(relativeLuminance(theme.background) > 0.5, id).toBe(kind === 'light')
  }
})

test.each([
  [undefined, 'light', 'velmarch-light'],
  ['match-app', 'dark', 'velmarch-dark'],
  ['nord', 'light', 'nord'],
  ['custom-mine', 'dark', 'custom-mine'],
  ['custom-deleted', 'light', 'velmarch-light'],
] as const)('%s in the %s scheme is %s', (id, scheme, found) => {
  const custom = { ...getTheme('dracula').theme, id: 'custom-mine', name: 'Mine' }
  expect(resolveTheme(id, [custom], 'match-app', scheme).id).toBe(found)
})
