// One device writes 20,000 hosts to a shared folder, and another reads them.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { enable, type FolderDevice, openFolderDevice } from '../../test/profile/folder-trial.ts'
import { fillProfile, time } from '../shared/profile.ts'

/**
 * Two devices with databases of their own share one folder. The first must have pushed everything
 * before the second joins, so that the second finds all hosts there. The printed count shows how
 * many hosts arrived.
 */
const folder = mkdtempSync(join(tmpdir(), 'velmarch-folder-'))
const first = await openFolderDevice({ path: join(folder, 'first.db') })
await fillProfile(first.app)
await time('folder sync turned on, first run', () => enable(first, folder))
await time('the rest pushed', () => settle(first))

const second = await openFolderDevice({ path: join(folder, 'second.db') })
await time('joined by another device', () => enable(second, folder))
await time('an idle run', () => second.folderSync.syncNow())
console.log((await second.app.store.listItems({ type: 'host' })).length, 'hosts')

for (const { app } of [first, second]) await app.close()
rmSync(folder, { recursive: true })

/**
 * Runs at least once, then again until the outbox of the personal vault is empty, because a single
 * run may leave changes waiting there.
 */
async function settle({ folderSync, app }: FolderDevice): Promise<void> {
  const { id } = await app.vaults.personal()
  do await folderSync.syncNow()
  while ((await app.store.outbox.count([id])) > 0)
}
