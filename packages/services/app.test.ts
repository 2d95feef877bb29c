/*
 * Tests the life of a profile on a real database file: creation, reopening, tidying, and being
 * killed while writing. Services are closed and opened again on the same path, so what is checked
 * has been through the disk. Where a state cannot be made through the services, a second driver
 * changes the rows directly.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openNodeSqlite } from '#store/driver'
import { RowSeal } from '#store/row-seal'
import { temporaryFolder } from '../../test/system/folder.ts'
import { KILLS, killWhileWriting } from '../../test/system/kill.ts'
import { crypto, openApp, PROFILE_KEY } from '../../test/profile/profile.ts'
import { hostIn } from '../../test/profile/records.ts'

test('a new profile gets one local vault, and keeps it', async () => {
  const path = join(temporaryFolder(), 'velmarch.db')
  const first = await openApp(path)
  const vault = await first.vaults.personal()
  expect(vault).toMatchObject({ kind: 'local', name: 'Personal', permission: 'owner', keyVersion: 1 })
  expect((await first.store.getVaultKeys(vault.id)).get(1)).toHaveLength(32)
  await first.close()

  const second = await openApp(path)
  expect(await second.vaults.list()).toEqual([vault])
  await second.close()
})

test('tidying removes retired settings, and a damaged password does not affect others', async () => {
  const path = join(temporaryFolder(), 'velmarch.db')
  const rows = new RowSeal(crypto, PROFILE_KEY)
  const first = await openApp(path)
  // With this off, the password saved below lands in `local_secrets`, which is the table that gets
  // damaged later.
  await first.settings.set({ 'sync.syncCredentials': false })
  const vault = await first.vaults.personal()
  const damaged = await first.entities.save(hostIn(vault, { config: { password: 'lost' } }))
  const old = await first.entities.save(hostIn(vault))
  await first.close()
  const driver = openNodeSqlite(path)
  // Sealing with the profile's own key, type and id gives a row that the application can open,
  // though it holds a field that is no longer kept.
  const stored = rows.sealJson('host', old.id, { ...old, config: { telnetPassword: 'old' } })
  await driver.run('UPDATE items SET enc = ? WHERE id = ?', [stored, old.id])
  await driver.exec("UPDATE local_secrets SET enc = x'00'")
  const read = async () => {
    const row = await driver.get<{ enc: Uint8Array }>('SELECT enc FROM items WHERE id = ?', [old.id])
    return rows.openJson('host', old.id, row!.enc)
  }

  // With thousands of hosts this takes many seconds, and closing must not wait for it.
  const interrupted = await openApp(path)
  // Not awaited: `close` marks the application as closing before the loop over retired settings
  // reaches its first record, so the old row survives.
  void interrupted.tidy()
  await interrupted.close()
  expect(await read()).toHaveProperty('config', { telnetPassword: 'old' })
  const second = await openApp(path)
  await second.tidy()
  expect(await second.entities.get(damaged.id)).toHaveProperty('config', {})
  // The record is rewritten but keeps its `updatedAt`, so tidying does not look like an edit.
  expect(await read()).toEqual(expect.objectContaining({ config: {}, updatedAt: old.updatedAt }))
  await second.close()
  await driver.close()
})

const BATCH = 50
const WRITER = `
  import { openApp } from '../../test/profile/profile.ts'
  import { hostIn } from '../../test/profile/records.ts'

  const app = await openApp(process.argv[1])
  const vault = await app.vaults.personal()
  await app.settings.set({ 'sync.syncCredentials': false })
  for (;;) {
    await app.entities.transaction(async (entities) => {
      for (let count = 0; count < ${BATCH}; count++) await entities.save(hostIn(vault, { config: { password: 'kept' } }))
    })
    console.log('written')
  }
`

test(
  'after being killed at any moment, a profile contains only complete batches',
  { timeout: KILLS * 20_000 },
  async () => {
    const path = join(temporaryFolder(), 'velmarch.db')
    for (let kill = 1; kill <= KILLS; kill++) {
      await killWhileWriting(WRITER, import.meta.dirname, [path], 100)
      const app = await openApp(path)
      const hosts = await app.entities.listAll('host')
      await app.close()
      // The file is shared by all rounds, so hosts add up: after the third kill there are at least
      // 3 * 50 = 150.
      expect(hosts.length).toBeGreaterThanOrEqual(kill * BATCH)
      expect(hosts.length % BATCH).toBe(0)
      expect(hosts.every(({ config }) => config.password === 'kept')).toBe(true)
    }
  },
)
