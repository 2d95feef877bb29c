/*
 * Tests the app lock through opened applications: counting and delaying wrong PINs, keeping the
 * PIN through failures and restarts, team policy, and locking when idle. Tests of a restart open
 * the same database path twice, so only stored state carries over. Time comes from a mocked
 * uptime, in some tests with a separate wall clock.
 */
import os from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { fakeUptime } from '../../../test/system/uptime.ts'
import { openApp, openProfile, PROFILE_KEY } from '../../../test/profile/profile.ts'

afterEach(() => void vi.restoreAllMocks())

test('wrong PINs are counted and delayed, even after a restart and with a PIN that was hashed at another cost', async () => {
  const path = join(temporaryFolder(), 'velmarch.db')
  let now = 1000
  vi.spyOn(os, 'uptime').mockImplementation(() => now / 1000)
  // The PIN is hashed at a cost given only here. The second application opens without it and must
  // still verify the PIN, by the cost recorded in the hash.
  const first = await openApp(path, { clock: () => now, lockKdf: { opslimit: 2, memlimit: 16_384 } })
  await first.lock.setPin('caf\u00e9')
  first.lock.lockNow()
  for (let count = 0; count < 5; count++) expect(await first.lock.unlock('0000')).toBe(false)
  await first.close()

  const app = await openApp(path, { clock: () => now })
  const { lock } = app
  // The right PIN is refused during the wait, and the attempt is not counted: the number stays at
  // 5. The wait ends at 1000 + 30,000 = 31,000.
  expect(await lock.unlock('caf\u00e9')).toBe(false)
  expect(lock.status()).toEqual({ locked: true, hasPin: true, mode: 'pin', failedAttempts: 5, backoffUntil: 31_000 })
  now = 31_000
  expect(lock.status()).not.toHaveProperty('backoffUntil')
  await lock.unlock('0000')
  // The sixth wrong attempt doubles the delay: 31,000 + 60,000.
  expect(lock.status().backoffUntil).toBe(91_000)
  now = 91_000
  // The same word with the accent as a separate combining character. Both spellings must unlock.
  expect(await lock.unlock('cafe\u0301')).toBe(true)
  expect(lock.status()).toMatchObject({ locked: false, failedAttempts: 0 })
  await app.close()
})

test('setting the clock changes no wait after wrong PINs, nor does a restart after it was ahead', async () => {
  const path = join(temporaryFolder(), 'velmarch.db')
  let [uptime, ahead] = [1000, 7200]
  vi.spyOn(os, 'uptime').mockImplementation(() => uptime)
  const clock = () => (uptime + ahead) * 1000
  const first = await openApp(path, { clock })
  await first.lock.setPin('1234')
  for (let count = 0; count < 5; count++) await first.lock.unlock('0000')
  ahead = 0
  // The wait is kept by uptime and only converted to the wall clock when shown, so the date reads
  // 1,000,000 + 30,000 once the clock is right.
  expect(first.lock.status().backoffUntil).toBe(1_030_000)
  ahead = 9999
  expect(await first.lock.unlock('1234')).toBe(false)
  await first.close()

  ahead = 0
  const app = await openApp(path, { clock })
  // The stored end, 8,230,000, came from the clock that was two hours ahead. Taken literally it
  // would mean a wait of 7,230 seconds; it is cut to the 30 that five attempts earn.
  expect(app.lock.status().backoffUntil).toBe(1_030_000)
  uptime += 30
  expect(await app.lock.unlock('1234')).toBe(true)
  await app.close()
})

test('changing the PIN cannot be used to guess it faster', async () => {
  const { lock } = (await openProfile()).app
  await lock.setPin('1234')
  await expect(lock.setPin(null)).rejects.toThrow('The current PIN is required')
  // Five wrong guesses start the wait, so even the right PIN in sixth place is refused, and it is
  // not counted.
  for (const guess of ['1', '2', '3', '4', '5', '1234'])
    await expect(lock.setPin(null, guess)).rejects.toThrow('Current PIN is incorrect')
  expect(lock.status()).toMatchObject({ hasPin: true, failedAttempts: 5 })
})

// With a passphrase, length alone does not decide: nine digits are refused while eight letters are
// taken.
test.each([
  [false, '123', '1234'],
  [true, '123456789', 'abcdefgh'],
  [true, 'abcdefg', '12345678a'],
])('as a passphrase: %s; %s is refused and %s is taken', async (secretStoreFallback, bad, good) => {
  const { lock } = await openApp(undefined, { secretStoreFallback })
  await expect(lock.setPin(bad)).rejects.toMatchObject({ code: 'VALIDATION' })
  await lock.setPin(good)
  expect(lock.hasPin()).toBe(true)
})

test('a PIN that is on is not reported as failed, whatever else cannot be stored', async () => {
  const { app, store } = await openProfile()
  const set = store.meta.set.bind(store.meta)
  vi.spyOn(store.meta, 'set').mockImplementation(async (key, value) => {
    // Only the count of attempts fails to save. The PIN itself is stored by then, so neither
    // `setPin` nor `unlock` may throw.
    if (key === 'lock.state') throw new Error('The disk is full')
    await set(key, value)
  })
  await app.lock.setPin('1234')
  app.lock.lockNow()
  expect(await app.lock.unlock('1234')).toBe(true)
})

test('a PIN outlives the settings', async () => {
  const path = join(temporaryFolder(), 'velmarch.db')
  const kept = new Map<string, Uint8Array>()
  const secrets = {
    get: async (name: string) => kept.get(name) ?? PROFILE_KEY,
    set: async (name: string, value: Uint8Array) => void kept.set(name, value),
  }
  const first = await openApp(path, { secrets })
  await first.lock.setPin('1234')
  // Wipes the settings that hold the verifier. The copy among the secrets must bring the lock back
  // at the next start.
  await first.store.meta.set('settings.local', null)
  await first.close()

  const { lock } = await openApp(path, { secrets })
  expect(lock.locked).toBe(true)
  expect(await lock.unlock('1234')).toBe(true)
})

test('a lock that a team requires cannot be removed', async () => {
  const { app, setPolicy, team } = await openProfile()
  await app.lock.setPin('1234')
  await setPolicy(team, { 'lock.required': true })
  // The current PIN is correct, so the refusal can only come from the policy.
  await expect(app.lock.setPin(null, '1234')).rejects.toMatchObject({ code: 'POLICY_LOCKED' })
})

test('it locks after the set number of minutes without activity, and never without a PIN or if that is 0', async () => {
  const { lock, settings } = await openApp()
  fakeUptime()
  const locksAfter = (minutes: number) => {
    lock.touch()
    vi.advanceTimersByTime(minutes * 60_000)
    return lock.locked
  }
  expect(locksAfter(9)).toBe(false)
  await lock.setPin('1234')
  // The first two spans add up to eight minutes, but `touch` starts each one anew. Only five
  // minutes in one go lock.
  expect([locksAfter(4), locksAfter(4), locksAfter(5)]).toEqual([false, false, true])
  await lock.unlock('1234')
  await settings.set({ 'security.autoLockMinutes': 0 })
  expect(locksAfter(9999)).toBe(false)
})

test('a new idle time applies as soon as it is saved, without further activity', async () => {
  const { lock, settings } = await openApp()
  fakeUptime()
  await lock.setPin('1234')
  lock.touch()
  await settings.set({ 'security.autoLockMinutes': 0 })
  vi.advanceTimersByTime(10 * 60_000)
  expect(lock.locked).toBe(false)
  // With 0 no timer is left running, and no `touch` follows, so saving the setting must itself
  // start the check again.
  await settings.set({ 'security.autoLockMinutes': 1 })
  vi.advanceTimersByTime(60_000)
  expect(lock.locked).toBe(true)
})

test('it locks soon after a long sleep, and at once if somebody types first', async () => {
  const { lock } = await openApp()
  const sleep = fakeUptime()
  await lock.setPin('1234')
  sleep(60)
  // As long as the interval between idle checks, so one falls within it and notices the time
  // slept.
  vi.advanceTimersByTime(10_000)
  expect(lock.locked).toBe(true)
  await lock.unlock('1234')
  sleep(60)
  // The idle time must be checked before the new activity is recorded. The other way round, this
  // touch would hide the sleep and leave the profile open.
  lock.touch()
  expect(lock.locked).toBe(true)
})
