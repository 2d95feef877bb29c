import { cpSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { DAY_MS, MINUTE_MS } from '#core-model/expiry'
import { enable, type FolderDevice, openFolderDevice } from '../../../test/profile/folder-trial.ts'
import { hostIn } from '../../../test/profile/records.ts'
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
    cpSync(files, copy, { recursive: true })
    const before = new Set(readdirSync(files))
    await first.app.entities.save({ ...host!, notes: 'new' })
    await first.app.entities.delete([gone!.id])
    await first.folderSync.syncNow()
    await second.folderSync.syncNow()

    if (loss === 'a deleted file') {
      for (const name of readdirSync(files)) if (!before.has(name)) rmSync(join(files, name))
    } else for (const name of readdirSync(files)) rmSync(join(files, name))
    if (loss === 'an older copy') cpSync(copy, files, { recursive: true })
    // A file that is missing for a moment makes no device write.
    await second.folderSync.syncNow()
    const count = readdirSync(files).length
    await second.folderSync.syncNow()
    expect(readdirSync(files)).toHaveLength(count)

    now += passed
    await second.folderSync.syncNow()
    const third = await open()
    await enable(third, location)
    await first.folderSync.syncNow()
    for (const device of [first, second, third]) {
      expect(await hostsOf(device)).toEqual(['edited: new'])
      expect(await device.app.vaults.personal()).toMatchObject({ id: vault.id })
      expect(device.folderSync.status()).toMatchObject({ items: 1, problems: { unreadable: 0, keyFiles: 1 } })
    }
  },
)
