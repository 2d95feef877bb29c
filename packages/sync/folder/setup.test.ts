/*
 * Checks how devices enter and leave a shared folder: creating it, joining with items of their
 * own, leaving, joining again, and being refused for a wrong passphrase or a bad key file. The
 * first device to be enabled on an empty folder creates the key, and later ones adopt its vault
 * id. Enabling also exchanges items, but a device that was enabled earlier sees the newcomer's
 * items only after its own syncNow.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { MINUTE_MS } from '#core-model/expiry'
import type { Vault } from '#core-model/records/entities'
import { moveEntities } from '#services/copy/copy'
import { enable, type FolderDevice, openFolderDevice, PASSPHRASE } from '../../../test/profile/folder-trial.ts'
import { hostIn, vaultWith } from '../../../test/profile/records.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'

async function device(clock?: () => number): Promise<FolderDevice> {
  const opened = await openFolderDevice({ clock })
  onTestFinished(() => opened.app.close())
  return opened
}
const addHost = async ({ app }: FolderDevice, label: string) => {
  const host = hostIn(await app.vaults.personal(), { label })
  await app.entities.save(host)
  return host
}
const labels = async ({ app }: FolderDevice) =>
  (await app.store.listItems({ type: 'host' })).map(({ label }) => label).toSorted()
const filesIn = (location: string) => join(location, 'Velmarch Sync')

test('a device that joins keeps its items, receives the others, and can leave and join again', async () => {
  const location = temporaryFolder()
  const [first, second] = [await device(), await device()]
  await addHost(first, 'relay')
  await addHost(second, 'mail')
  await enable(first, location)
  // Read before joining, because the personal vault has another id afterwards.
  const own = await second.app.vaults.personal()
  const moves: unknown[] = []
  // Collects only those changes that report moved ids, so the later check also proves that the
  // vault moved exactly once.
  second.app.store.onChange(({ moved }) => moved && moves.push(moved))
  await enable(second, location)
  await first.folderSync.syncNow()
  expect([await labels(first), await labels(second)]).toEqual([
    ['mail', 'relay'],
    ['mail', 'relay'],
  ])
  const shared = await first.app.vaults.personal()
  expect(await second.app.vaults.personal()).toMatchObject({ id: shared.id })
  // Running sessions follow.
  expect(moves).toEqual([new Map([[own.id, shared.id]])])

  // Leaving keeps the vault and its items, so the second device goes on alone with what it had
  // received.
  await second.folderSync.disable()
  await addHost(second, 'made alone')
  // Both import the same file.
  for (const each of [first, second]) await addHost(each, 'twice')
  // Puts the first device's "twice" into the folder before the second device returns with its own.
  await first.folderSync.syncNow()
  await expect(second.folderSync.resolveHeld('apply')).rejects.toMatchObject({ code: 'FOLDER_SYNC_OFF' })
  expect(await second.folderSync.syncNow()).toMatchObject({ errors: ['FOLDER_SYNC_OFF'] })
  await enable(second, location)
  await first.folderSync.syncNow()
  // Each device added a "twice" of its own, yet one remains. The host made while the second device
  // was away arrives as well.
  expect(await labels(first)).toEqual(['made alone', 'mail', 'relay', 'twice'])
  expect(first.folderSync.status()).toMatchObject({ items: 4, problems: { partial: 0, unreadable: 0, keyFiles: 1 } })
})

test('a warning about the clock of another device ends without a change of its files', async () => {
  const location = temporaryFolder()
  let now = Date.now()
  // Both clocks derive from the same variable, so the lead stays at six minutes. What changes is
  // the distance between the first device's clock and the files already written.
  const [first, ahead] = [await device(() => now), await device(() => now + 6 * MINUTE_MS)]
  await enable(ahead, location)
  await enable(first, location)
  const warnings = () => first.folderSync.status().devices.map(({ clockAheadMs }) => clockAheadMs)
  // A set, so that the order in which the devices are listed does not matter.
  expect(new Set(warnings())).toEqual(new Set([6 * MINUTE_MS, null]))
  // The other device does not sync again. Its last files were written at six minutes, so they are
  // now five minutes ahead, which no longer gives a warning.
  now += MINUTE_MS
  await first.folderSync.syncNow()
  expect(warnings()).toEqual([null, null])
})

test('a host that moves to a vault which stays on its device leaves the folder', async () => {
  const location = temporaryFolder()
  const [first, second] = [await device(), await device()]
  const host = await addHost(first, 'relay')
  await enable(first, location)
  await enable(second, location)
  // Local like the personal vault, but not the one that the folder carries.
  const other: Vault = { ...vaultWith('owner'), kind: 'local', teamId: null }
  await first.app.store.upsertVault(other)
  await moveEntities(first.app.entities, { ids: [host.id], targetVaultId: other.id })
  await first.folderSync.syncNow()
  await second.folderSync.syncNow()
  // The first device still has the host, now in the other vault. For the second device the move
  // has to look like a deletion.
  expect([await labels(first), await labels(second)]).toEqual([['relay'], []])
})

test('details that a device detected about a host do not cause a conflict copy', async () => {
  const location = temporaryFolder()
  const [first, second] = [await device(), await device()]
  const host = await addHost(first, 'relay')
  await enable(first, location)
  await enable(second, location)
  // While it is away, the second device keeps the host without the detected system, so on its
  // return two differing versions meet.
  await second.folderSync.disable()
  await first.app.entities.save({ ...host, osId: 'debian', osName: 'Debian 12' })
  await first.folderSync.syncNow()
  await enable(second, location)
  // A conflict copy would show up here as a second entry.
  expect(await labels(second)).toEqual(['relay'])
  expect(await second.app.store.getItem(host.id)).toMatchObject({ osId: 'debian' })
})

test('nothing in the folder can be read without the passphrase', async () => {
  const location = temporaryFolder()
  const first = await device()
  const host = await addHost(first, 'Mail relay')
  await enable(first, location)
  const files = readdirSync(filesIn(location)).map((name) => readFileSync(join(filesIn(location), name)))
  // Guards the search below, which would pass without proving anything if there were no files to
  // search.
  expect(files.length).toBeGreaterThan(1)
  for (const text of ['Mail relay', host.id, host.address, PASSPHRASE, 'test'])
    expect(files.some((file) => file.includes(text))).toBe(false)
  const second = await device()
  const wrong = second.folderSync.enable({ location, label: location, passphrase: 'wrong' })
  await expect(wrong).rejects.toMatchObject({ code: 'FOLDER_SYNC_WRONG_PASSPHRASE' })
  // The key file is opened before anything is stored, so a wrong passphrase leaves the device as
  // it was.
  expect(second.folderSync.status()).toMatchObject({ enabled: false })
})

test('a key file with too low or too high a hashing cost is refused, and an incomplete one is not replaced', async () => {
  const location = temporaryFolder()
  await enable(await device(), location)
  const path = join(filesIn(location), 'velmarch-key.json')
  const text = readFileSync(path, 'utf8')
  const keyFile = JSON.parse(text)
  const late = await device()
  // Too high a cost has to fail with VALIDATION, the code of the check that runs before hashing.
  // For too low a cost any error will do, hence the undefined code.
  for (const [cost, code] of [
    [{ opslimit: 0 }, undefined],
    [{ memlimit: 8191 }, undefined],
    [{ opslimit: 17 }, 'VALIDATION'],
    [{ memlimit: 2 ** 30 + 1 }, 'VALIDATION'],
  ] as const) {
    writeFileSync(path, JSON.stringify({ ...keyFile, kdf: { ...keyFile.kdf, ...cost } }))
    await expect(enable(late, location)).rejects.toMatchObject(code ? { code } : {})
  }
  // Cut off like this, the file is no valid JSON and does not count as a key file. The folder
  // seems to have none, so the device creates its own under another name.
  writeFileSync(path, text.slice(0, 100))
  await enable(late, location)
  expect(readFileSync(path, 'utf8')).toBe(text.slice(0, 100))
  // Now two valid key files exist. They are sorted by creation time, so a new device has to choose
  // this one.
  writeFileSync(path, text)
  // The older key file is the valid one.
  const last = await device()
  await enable(last, location)
  expect((await last.app.vaults.personal()).id).toBe(keyFile.vaultId)
})
