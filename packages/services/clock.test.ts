/*
 * Each reading, in days, goes through a new `SettledTime`, as after a restart, so only
 * `store.meta` carries over. In the fourth case, 141 settles 101 first; going back to 101.5 drops
 * 141, and 102.5 settles 101.5.
 */
import { expect, test } from 'vitest'
import { DAY_MS } from '#core-model/expiry'
import { openProfile } from '../../test/profile/profile.ts'
import { SettledTime } from './clock.ts'

test.each([
  ['nothing is old at the first start', [100], 0],
  ['each day makes the one before count', [100, 101, 102], 101],
  ['a clock that is ahead does not count', [100, 101, 141], 101],
  ['and never will, once it was set right', [100, 101, 141, 101.5, 102.5], 101.5],
  ['one that is behind makes nothing old when it was set right', [100, 101, 5, 102], 5],
])('%s', async (_rule, days, settled) => {
  const { store } = await openProfile()
  let time = 0
  for (const day of days) time = await new SettledTime(store.meta, () => day * DAY_MS).now()
  expect(time / DAY_MS).toBe(settled)
})
