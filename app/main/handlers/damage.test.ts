/*
 * Damages the database file of a stopped profile in eight ways and checks what a second start
 * still offers. Each case runs the same course: save hosts, take a snapshot, set a PIN, quit,
 * damage, start again and repair if the profile cannot be opened. The PIN must still lock the
 * profile, and restoring the snapshot must bring back all hosts.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { hostIn } from '../../../test/profile/records.ts'
import { installation } from '../../../test/main/installation.ts'
import { fakeSafeStorage } from '../../../test/main/safe-storage.ts'
import { CHEAP_KDF } from '../../../test/profile/profile.ts'
import { profilePaths } from '../profile/paths.ts'

const HOSTS = 300
const PIN = '4711'

/** Runs a statement on the closed database. */
function change(path: string, sql: string): void {
  const database = new DatabaseSync(path)
  database.exec(sql)
  database.close()
}

/** Overwrites one of the pages that hold the records. */
function damagePage(path: string): void {
  const database = new DatabaseSync(path)
  // The offset skips three pages, so the items must fill at least four leaf pages.
  const page = database.prepare("SELECT pageno FROM dbstat WHERE name = 'items' AND pagetype = 'leaf' LIMIT 1 OFFSET 3")
  // Pages are numbered from 1: page 5 starts at 4 * 8192 = 32768.
  const at = (Number(page.get()?.pageno) - 1) * 8192
  database.close()
  writeFileSync(path, readFileSync(path).fill(255, at, at + 8192))
}

/**
 * Swaps the end of the value for a zero byte: the row stays in place, but its value is no longer
 * what was written.
 */
const damageMeta = (key: string) => (path: string) =>
  change(path, `UPDATE meta SET value = substr(value, 1, length(value) - 1) || x'00' WHERE key = '${key}'`)

// The columns are the damaged part, the damage, the expected answer of profile.damage (null if
// nothing is reported) and the fewest hosts that must survive. A lost page may cost 20 of the 300.
test.each<[string, (path: string) => void, object | null, atLeast: number]>([
  ['a page of the database', damagePage, { isLost: true }, HOSTS - 20],
  [
    'the end of the file',
    (path) => writeFileSync(path, readFileSync(path).subarray(0, -40 * 8192)),
    { isLost: true },
    40,
  ],
  ['the whole file', (path) => writeFileSync(path, ''), { isLost: true }, 0],
  [
    'the beginning of the file',
    (path) => writeFileSync(path, readFileSync(path).fill(255, 0, 99)),
    { isLost: true },
    HOSTS,
  ],
  ['the vault', (path) => change(path, 'UPDATE vaults SET enc = zeroblob(99)'), { isLost: true }, HOSTS],
  ['the settings', damageMeta('settings.local'), { isLost: true }, HOSTS],
  ['the count of wrong PINs', damageMeta('lock.state'), null, HOSTS],
  [
    'one record',
    (path) => change(path, 'UPDATE items SET enc = zeroblob(99) WHERE rowid = (SELECT max(rowid) FROM items)'),
    { isLost: false, damaged: 1, newer: 0 },
    HOSTS - 1,
  ],
])('damage of %s loses neither the lock nor what can be read, and a snapshot brings back the rest', async (...row) => {
  const [, damage, status, atLeast] = row
  const { dir, start, quit } = installation({ safeStorage: fakeSafeStorage(), kdf: { lock: CHEAP_KDF } })
  const { app } = (await start()).container
  const vault = await app.vaults.personal()
  await app.entities.transaction(async (inner) => {
    for (let n = 0; n < HOSTS; n++) await inner.save(hostIn(vault, { label: `${n}`, notes: 'n'.repeat(400) }))
  })
  const snapshot = await app.snapshots.create('manual')
  await app.lock.setPin(PIN)
  await quit()
  damage(profilePaths(dir).db)

  const { invoke } = await start()
  if ((await invoke('profile.status')).state === 'unavailable') await invoke('profile.repair')
  const count = async () => (await invoke('entities.list', { type: 'host' })).length
  // Even where the lock's own data was damaged, the records stay closed until the PIN is entered.
  await expect(count()).rejects.toMatchObject({ code: 'LOCKED' })
  await invoke('lock.unlock', { pin: PIN })
  expect(await count()).toBeGreaterThanOrEqual(atLeast)
  expect(await invoke('profile.damage')).toEqual(status && expect.objectContaining(status))

  await invoke('snapshots.restore', { id: snapshot!.id, vaultIds: [] })
  expect(await count()).toBe(HOSTS)
  expect(await invoke('profile.damage')).toBeNull()
})
