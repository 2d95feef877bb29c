/*
 * Tests the token store with a list in memory instead of a file, and with a clock that the test
 * moves by hand. The shared `world` holds the true time, the saved list and the error of the
 * clock. The uptime follows the true time, while the error only shifts the clock that the store is
 * given, so a test can tell the two apart. Opening another store on the same `world` stands for a
 * restart of the application.
 */
import os from 'node:os'
import { expect, onTestFinished, test, vi } from 'vitest'
import { CliTokenStore, type NewToken } from './tokens.ts'

const HOUR = 3_600_000
/**
 * The spaces in the name and the order of the scopes are deliberate: the first test expects them
 * trimmed and sorted.
 */
const NEW: NewToken = { name: ' Backup ', scopes: ['sftp', 'hosts'], ttlMs: HOUR, folder: '/files' }

function makeStore() {
  const world = { now: 1_000_000, stored: [] as unknown[], clockIsOffBy: 0 }
  // `os.uptime` returns seconds, and `world.now` is in milliseconds.
  const uptime = vi.spyOn(os, 'uptime').mockImplementation(() => world.now / 1000)
  onTestFinished(() => uptime.mockRestore())
  const persistence = {
    // Returns a copy, so a change that the store makes but does not save cannot appear in
    // `stored`.
    load: async () => structuredClone(world.stored),
    save: async (list: unknown[]) => void (world.stored = list),
  }
  const open = () => new CliTokenStore(persistence, () => world.now + world.clockIsOffBy)
  return { world, tokens: open(), open }
}

test('a token is shown once, works until it expires or is revoked, and is stored as a hash', async () => {
  const { world, tokens } = makeStore()
  const { token, view } = await tokens.create(NEW)
  expect(token).toMatch(/^vlm_[\w-]{43}$/)
  expect(view).toMatchObject({ name: 'Backup', scopes: ['hosts', 'sftp'], folder: '/files', expired: false })
  expect(JSON.stringify(world.stored)).not.toContain(token)

  // One millisecond before its hour is over the token still works, and at exactly one hour it has
  // expired.
  world.now += HOUR - 1
  expect(await tokens.verify(token)).toMatchObject({ ok: true, token: { lastUsedAt: world.now } })
  expect(await tokens.verify(`${token}x`)).toEqual({ ok: false, reason: 'unknown' })
  world.now += 1
  expect(await tokens.verify(token)).toEqual({ ok: false, reason: 'expired' })
  await tokens.revoke(view.id)
  // After it is revoked, the token is unknown and no longer reported as expired.
  expect(await tokens.verify(token)).toEqual({ ok: false, reason: 'unknown' })
  await expect(tokens.revoke(view.id)).rejects.toThrow('There is no such token')
})

test.each([-400, 400])('a token lasts as long as was chosen if the clock was %i days off', async (days) => {
  const { world, tokens, open } = makeStore()
  world.clockIsOffBy = days * 24 * HOUR
  const { token } = await tokens.create(NEW)
  await tokens.saveDates()
  // The clock is set after the application has quit, and the computer restarts later.
  world.clockIsOffBy = 0
  const next = open()
  // Lets the new store notice that the clock was set. The next checks come at half an hour less 1
  // ms, at an hour less 1 ms and at exactly an hour.
  await next.saveDates()
  world.now += HOUR / 2 - 1
  expect(await next.verify(token)).toMatchObject({ ok: true })
  // Makes the saved boot id differ from the current one, as it would after the computer restarts.
  world.stored = JSON.parse(JSON.stringify(world.stored).replace(/"bootId":"[^"]+/, '"bootId":"earlier'))
  world.now += HOUR / 2
  expect(await open().verify(token)).toMatchObject({ ok: true })
  world.now += 1
  expect(await open().verify(token)).toEqual({ ok: false, reason: 'expired' })
})

test.each([
  [{ name: ' ' }, 'Give the token a name'],
  [{ name: 'a\u202eb' }, "A token's name cannot have control characters"],
  [{ scopes: ['read-only'] }, 'Read-only only limits other scopes'],
  [{ scopes: ['hosts', 'hosts'] }, 'The scope hosts is named twice'],
  [{ scopes: ['admin'] }, 'Unknown scope'],
  [{ ttlMs: HOUR - 1 }, 'A token lasts between an hour and a year'],
  [{ folder: 'files' }, 'A token that copies files needs its folder'],
])('%j is refused', async (change, message) => {
  const { world, tokens } = makeStore()
  await expect(tokens.create({ ...NEW, ...change })).rejects.toThrow(message)
  expect(world.stored).toEqual([])
})

test('simultaneous changes are all saved, and a damaged record does not hide the others', async () => {
  const { world, tokens } = makeStore()
  world.stored = [{ id: 'damaged', hash: 'SHA256:00' }]
  const made = await Promise.all([tokens.create(NEW), tokens.create(NEW), tokens.create(NEW)])
  // A successful `verify` also saves, since it sets `lastUsedAt`. If these three calls each
  // changed their own copy of the list, the last save would undo the others.
  await Promise.all([tokens.verify(made[0].token), tokens.revoke(made[1].view.id), tokens.verify(made[2].token)])
  expect((await tokens.list()).map(({ id, lastUsedAt }) => [id, lastUsedAt])).toEqual([
    [made[0].view.id, world.now],
    [made[2].view.id, world.now],
  ])
})
