/*
 * Checks the bundled licence groups by package name.
 */
import { expect, test } from 'vitest'
import { LICENSE_GROUPS } from './documents.ts'

test('the notices carry the licences of what is shipped, and of no test tool', () => {
  // The space after the name keeps "playwright" from matching an entry such as "playwright-core".
  const groupOf = (name: string) =>
    LICENSE_GROUPS.find(({ packages }) => packages.some((entry) => entry.startsWith(`${name} `)))
  expect(groupOf('@fontsource-variable/inter')?.text).toContain('SIL OPEN FONT LICENSE')
  expect(groupOf('playwright')).toBeUndefined()
})
