/*
 * Opens several devices on temporary folders and checks that changes survive what can happen to a
 * synced folder: lost files, an older copy, a missing drive, ids that clash and files that arrive
 * late. Each device has its own store, so devices learn of each other's changes only through the
 * folder. Nothing here waits for a timer: a change counts as exchanged once the writer and then
 * the reader have called syncNow, which is why the order of these calls decides what a test
 * proves.
 */
import { cpSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { DAY_MS, MINUTE_MS } from '#core-model/expiry'
import { enable, type FolderDevice, openFolderDevice } from '../../../test/profile/folder-trial.ts'
import { hostIn, vaultWith } from '../../../test/profile/records.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'

const hostsOf = async ({ app }: FolderDevice) =>
  (await app.store.listItems({ type: 'host' })).map(({ label, notes }) => `${label}: ${notes}`).toSorted()

test.each([
  ['a deleted file', 10 * MINUTE_MS],
  ['an older copy', 10 * MINUTE_MS],
  ['an emptied folder', -DAY_MS],
])(
  'after %s, the devices send again what the folder has lost, once the clock has moved by %i ms',
  async (loss, passed) => {
    // All devices of a case read this one variable, so changing it later moves their clocks
    // together.
    let now = Date.now()
    const open = async () => {
      const device = await openFolderDevice({ clock: () => now })
      onTestFinished(() => device.app.close())
      return device
    }
    const [location, copy] = [temporaryFolder(), temporaryFolder()]
    const files = join(location, 'Velmarch Sync')
    const [first, second] = [await open(), await open()]
    const vault = await first.app.vaults.personal()
    const [host, gone] = ['edited', 'gone'].map((label) => hostIn(vault, { label, notes: 'old' }))
    for (const one of [host!, gone!]) await first.app.entities.save(one)
    await enable(first, location)
    await enable(second, location)
    // Taken after both devices have joined but before the edit and the deletion, so this copy
    // holds the key file and the old versions only.
    cpSync(files, copy, { recursive: true })
    const before = new Set(readdirSync(files))
    await first.app.entities.save({ ...host!, notes: 'new' })
    await first.app.entities.delete([gone!.id])
    // The second device has to read both changes before they are lost. It is the only one that
    // syncs between the loss and the joining of the third, so it alone can bring them back.
    await first.folderSync.syncNow()
    await second.folderSync.syncNow()

    // The case with an older copy also empties the folder first. Otherwise the files with the
    // newer versions would remain beside the copied ones.
    if (loss === 'a deleted file') {
      for (const name of readdirSync(files)) if (!before.has(name)) rmSync(join(files, name))
    } else for (const name of readdirSync(files)) rmSync(join(files, name))
    if (loss === 'an older copy') cpSync(copy, files, { recursive: true })
    // A file that is missing for a moment makes no device write.
    await second.folderSync.syncNow()
    // Counted after one sync that has already met the loss. A second sync at the same clock value
    // must not add a file either.
    const count = readdirSync(files).length
    await second.folderSync.syncNow()
    expect(readdirSync(files)).toHaveLength(count)

    // With -DAY_MS the clock falls behind the moment at which the loss was noticed. The repair
    // must not depend on time only moving forward.
    now += passed
    await second.folderSync.syncNow()
    // A device without earlier state gets everything from the folder, so its result shows that the
    // folder itself is complete again, key file included.
    const third = await open()
    await enable(third, location)
    await first.folderSync.syncNow()
    for (const device of [first, second, third]) {
      // That "gone" is absent matters as much as the new notes: if only the edit were sent again,
      // the older copy would bring the deleted host back.
      expect(await hostsOf(device)).toEqual(['edited: new'])
      expect(await device.app.vaults.personal()).toMatchObject({ id: vault.id })
      expect(device.folderSync.status()).toMatchObject({ items: 1, problems: { unreadable: 0, keyFiles: 1 } })
    }
  },
)

test('an edit waits while the folder is empty, as where its drive is not mounted', async () => {
  const location = temporaryFolder()
  const device = await openFolderDevice()
  onTestFinished(() => device.app.close())
  const host = await device.app.entities.save(hostIn(await device.app.vaults.personal()))
  await enable(device, location)
  const files = join(location, 'Velmarch Sync')
  for (const name of readdirSync(files)) rmSync(join(files, name))
  await device.app.entities.save({ ...host, notes: 'new' })
  await device.folderSync.syncNow()
  // An empty folder looks the same as an unmounted drive, so the edit is kept as pending and no
  // file is written to the bare directory.
  expect(device.folderSync.status().state).toMatchObject({ status: 'offline', pending: 1 })
  expect(readdirSync(files)).toEqual([])
})

test('an item whose id another vault has is synced with the folder like all others', async () => {
  const location = temporaryFolder()
  const [first, second] = [await openFolderDevice(), await openFolderDevice()]
  onTestFinished(() => Promise.all([first.app.close(), second.app.close()]).then(() => {}))
  const host = hostIn(await first.app.vaults.personal(), { label: 'own', notes: 'old' })
  await first.app.entities.save(host)
  const team = vaultWith('edit')
  await second.app.store.upsertVault(team)
  await second.app.store.putItem(hostIn(team, { id: host.id, label: 'other' }))
  await enable(first, location)
  await enable(second, location)
  expect(await hostsOf(second)).toEqual(['other: ', 'own: old'])

  // The team's host was stored under host.id first, so the label tells the two apart here.
  const own = (await second.app.store.listItems({ type: 'host' })).find(({ label }) => label === 'own')!
  // The second device writes last, but has not seen the version of the first.
  await first.app.entities.save({ ...host, notes: 'first' })
  // This save still carries the old notes, while the first device changed only the notes. Both
  // changes must survive: "first" from one side and port 2222 from the other.
  await second.app.entities.save({ ...own, config: { sshPort: 2222 } })
  // Two rounds are needed: in the first the second device meets the other's version, and in the
  // next the first device receives the outcome.
  for (const { folderSync } of [first, second, first, second]) await folderSync.syncNow()
  expect(await hostsOf(first)).toEqual(['own: first'])
  expect(await hostsOf(second)).toEqual(['other: ', 'own: first'])
  expect(await first.app.store.getItem(host.id)).toMatchObject({ config: { sshPort: 2222 } })

  await second.app.entities.delete([own.id])
  for (const { folderSync } of [second, first]) await folderSync.syncNow()
  expect(await hostsOf(first)).toEqual([])
})

test('a host stays deleted although another device has just noted its system', async () => {
  const [here, there] = [temporaryFolder(), temporaryFolder()]
  const copy = (from: string, to: string) => cpSync(from, to, { recursive: true })
  // The minute of lead is more than the random offset of up to a second in new clock values, so
  // the deletion gets the higher value.
  const [first, second] = [await openFolderDevice(), await openFolderDevice({ clock: () => Date.now() + MINUTE_MS })]
  onTestFinished(() => Promise.all([first.app.close(), second.app.close()]).then(() => {}))
  const host = await first.app.entities.save(hostIn(await first.app.vaults.personal()))
  await enable(first, here)
  copy(here, there)
  await enable(second, there)
  await first.app.entities.save({ ...host, osId: 'debian' })
  await first.folderSync.syncNow()
  await second.app.entities.delete([host.id])
  await second.folderSync.syncNow()
  // Copying both ways leaves the files of both devices in each folder. Until now neither device
  // has seen the other's change.
  copy(here, there)
  copy(there, here)
  for (const { folderSync } of [first, second]) await folderSync.syncNow()
  for (const device of [first, second]) expect(await hostsOf(device)).toEqual([])
})
