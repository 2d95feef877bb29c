/*
 * Tests when a copied secret leaves the clipboard and when it must stay. Each test opens a profile
 * on a clipboard held in memory, writes through `app.clipboard`, and moves fake time forward with
 * `after`, which returns the text then held.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { newId } from '#core-model/ids'
import { openProfile } from '../../../test/profile/profile.ts'
import { keyIn } from '../../../test/profile/records.ts'
import type { PlatformClipboard } from './clipboard.ts'

afterEach(() => vi.useRealTimers())

async function open(more: Partial<PlatformClipboard> = {}) {
  const held = { text: '' }
  const clipboard = { readText: async () => held.text, writeText: async (text: string) => void (held.text = text) }
  const profile = await openProfile(undefined, { clipboard: { ...clipboard, ...more } })
  // Faked only once the profile is open, so opening it runs on real timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const after = async (seconds: number) => {
    // The async variant also lets promises settle, so the read and the write that follow a timer
    // are done before the text is returned.
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    return held.text
  }
  return { ...profile, held, after }
}

// A setting of 0 counts as infinite, so the ceiling alone decides: min(Infinity, 60) is 60.
// Otherwise the smaller value wins, as 60 does over 90.
test.each([
  [0, undefined, 'never'],
  [0, 60, 60],
  [30, 60, 30],
  [90, 60, 60],
] as const)('with the setting %s and the ceiling %s a secret goes after %s', async (setting, clearWithinSec, due) => {
  const { app, after } = await open()
  await app.settings.set({ 'security.clipboardClearSec': setting })
  await app.clipboard.writeSecret('secret', { from: 'none', clearWithinSec })
  expect(await after(due === 'never' ? 9999 : due - 1)).toBe('secret')
  expect(await after(1)).toBe(due === 'never' ? 'secret' : '')
})

test("a team's policy shortens the time for its own secrets; an unknown item is not copied", async () => {
  const { app, after, team, setPolicy } = await open()
  await setPolicy(team, { 'clipboard.maxClearSec': 5 })
  await app.clipboard.writeSecret('secret', { from: { itemId: (await app.entities.save(keyIn(team))).id } })
  // The delay is looked up before anything is written, so this failure leaves the first secret and
  // its timer as they were.
  await expect(app.clipboard.writeSecret('other', { from: { itemId: newId() } })).rejects.toThrow('not on this device')
  expect([await after(4), await after(1)]).toEqual(['secret', ''])
})

test('copying again restarts the timer, and text that the person copied since is kept', async () => {
  const { app, after, held } = await open()
  // The second copy comes 59 seconds after the first. If the first timer were still running, it
  // would clear the text one second into the second round.
  for (let copy = 0; copy < 2; copy++) {
    await app.clipboard.writeSecret('secret', { from: 'none' })
    expect(await after(59)).toBe('secret')
  }
  held.text = 'a recipe'
  expect(await after(1)).toBe('a recipe')
})

test('a picture that the person copied since is kept', async () => {
  const written: string[] = []
  const { app, after } = await open({
    // A picture reads as empty text. That differs from the secret, so nothing may be written over
    // it.
    readText: async () => '',
    writeText: async (text) => void written.push(text),
  })
  await app.clipboard.writeSecret('secret', { from: 'none' })
  await after(99)
  expect(written).toEqual(['secret'])
})

test('a text that the person copied since is kept while the program that holds it is busy', async () => {
  // The first read fails and the one two seconds later finds other text. `held` is not what this
  // fake reads, so a remaining 'secret' there shows that no clearing was written.
  const readText = vi.fn(async () => 'a recipe').mockRejectedValueOnce(new Error('busy'))
  const { app, after } = await open({ readText })
  await app.clipboard.writeSecret('secret', { from: 'none' })
  expect(await after(99)).toBe('secret')
  expect(readText).toHaveBeenCalledTimes(2)
})

test('a secret whose time is up in the background is cleared when the application returns to the foreground', async () => {
  let isInFront = false
  let comeBack = () => {}
  const onForeground = (listener: () => void) => ((comeBack = listener), () => {})
  const { app, after } = await open({ isForeground: () => isInFront, onForeground })
  await app.clipboard.writeSecret('secret', { from: 'none' })
  expect(await after(99)).toBe('secret')
  // Must change before the listener is called, which clears only if the time is up and the
  // application is in front.
  isInFront = true
  comeBack()
  expect(await after(0)).toBe('')
})

test('closing the profile leaves no secret behind', async () => {
  const { app, held } = await open()
  await app.clipboard.writeSecret('secret', { from: 'none' })
  await app.close()
  expect(held.text).toBe('')
})
