/*
 * Checks `30d` counted from time 0, `never` as null, and that an end equal to the present is
 * already over.
 */
import { expect, test } from 'vitest'
import { accessEndAt, accessLiveAt } from './expiry.ts'

test('access is valid until it expires, or forever', () => {
  expect(accessEndAt('30d', 0)).toBe(2_592_000_000)
  expect(accessEndAt('never', 0)).toBeNull()
  expect([null, undefined, 6, 5, 4].map((end) => accessLiveAt(end, 5))).toEqual([true, true, true, false, false])
})
