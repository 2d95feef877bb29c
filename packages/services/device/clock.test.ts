/*
 * Tests the two stored clocks with dates that jump. The wall clock is passed in as a function and
 * the uptime is mocked, so each can go wrong without the other.
 */
import os from 'node:os'
import { expect, onTestFinished, test, vi } from 'vitest'
import { DAY_MS, HOUR_MS } from '#core-model/expiry'
import { openProfile } from '../../../test/profile/profile.ts'
import { PassedTime, SettledTime } from './clock.ts'

test.each([
  ['nothing is old at the first start', [100], 0],
  ['each day makes the one before count', [100, 101, 102], 101],
  ['a clock that is ahead does not count', [100, 101, 141], 101],
  ['and never will, once it was set right', [100, 101, 141, 101.5, 102.5], 101.5],
  ['one that is behind makes nothing old when it was set right', [100, 101, 5, 102], 5],
])('%s', async (_rule, days, settled) => {
  const { store } = await openProfile()
  let time = 0
  // A new instance for each reading, so what was seen before can only come from the store.
  for (const day of days) time = await new SettledTime(store.meta, () => day * DAY_MS).now()
  expect(time / DAY_MS).toBe(settled)
})

test('a delay is not shortened by a clock that is wrong for a while, and the time without power counts after a day', async () => {
  const { store } = await openProfile()
  let [hour, uptime] = [1000, 50]
  const spy = vi.spyOn(os, 'uptime').mockImplementation(() => uptime * 3600)
  onTestFinished(() => spy.mockRestore())
  let time = new PassedTime(store.meta, () => hour * HOUR_MS)
  await time.note()
  const start = time.now
  // `jump` moves the wall clock alone. A restart sets the uptime back to the hours given and drops
  // the instance, so the stored time must carry on.
  const passed = async (hours: number, { jump = 0, restart = false } = {}) => {
    hour += hours + jump
    uptime = restart ? hours : uptime + hours
    if (restart) time = new PassedTime(store.meta, () => hour * HOUR_MS)
    await time.note()
    return (time.now - start) / HOUR_MS
  }
  expect(await passed(2)).toBe(2)
  expect(await passed(1, { jump: 500 })).toBe(3)
  expect(await passed(1, { jump: -1400 })).toBe(4)
  expect(await passed(1, { jump: 900 })).toBe(5)
  expect(await passed(1, { jump: 168, restart: true })).toBe(6)
  // By uptime only 6 + 25 = 31 hours have passed. The clock has now gone on for a day since it
  // showed hour 1174, so that reading counts: 1174 - 1000 = 174.
  expect(await passed(25)).toBe(174)
})
