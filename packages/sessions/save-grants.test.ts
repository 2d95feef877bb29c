/*
 * Checks that a save grant belongs to one sender, is used up by `take` but not by `check`, and
 * expires on time.
 */
import { expect, test } from 'vitest'
import { GRANT_TTL_MS, SaveGrants } from './save-grants.ts'

const REFUSED = 'Choose where to save the file with the save dialog'

test('a path can be used once, and only by the window that chose it last', () => {
  const grants = new SaveGrants()
  grants.grant(1, '/a')
  grants.grant(2, '/a')
  expect(() => grants.take(1, '/a')).toThrow(REFUSED)
  grants.check(2, '/a')
  expect(grants.take(2, '/a')).toBe('/a')
  expect(() => grants.take(2, '/a')).toThrow(REFUSED)
})

test('a grant expires after ten minutes', () => {
  let now = 0
  const grants = new SaveGrants(() => now)
  grants.grant(1, '/a')
  // At 599,999 ms the grant still holds; one millisecond later it is refused.
  now = GRANT_TTL_MS - 1
  grants.check(1, '/a')
  now++
  expect(() => grants.check(1, '/a')).toThrow(REFUSED)
})
