// Moves 20,000 hosts to another vault and back, restores them from a backup, and takes them into an account that has
// the same ones already, as a window would.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { newId } from '#core-model/ids'
import { createAccountSync } from '#sync/account/port'
import { CHEAP, credentials } from '../../test/main/accounts.ts'
import { startContainer } from '../../test/main/container.ts'
import { startAccountServerProcess } from '../../test/servers/account-server-process.ts'
import { fillProfile, time } from '../shared/profile.ts'

/**
 * Runs two containers against one account server. The first moves its hosts, takes the move back,
 * backs them up, deletes and restores them, and then signs up and pushes them. Only then does the
 * second start, fill its own profile and log in, so that it meets an account that already holds
 * hosts. The printed count shows what is left after both sets have become one.
 */
const folder = mkdtempSync(join(tmpdir(), 'velmarch-moves-'))
const server = await startAccountServerProcess(folder)
const createSync = createAccountSync({ deviceName: 'bench', platform: 'linux', appVersion: '1.0.0', kdfCost: CHEAP })
const start = async (idStart?: string) => {
  const main = await startContainer({ createSync })
  await fillProfile(main.container.app, idStart)
  return main
}

const first = await start()
const { container, invoke } = first
const { app } = container
/**
 * Collected once, since the same ids serve the move and, after it is undone, the deletion.
 */
const ids = (await app.entities.listAll('host')).map(({ id }) => id)
/**
 * A copy of the personal vault with its own id and name. It must be stored before anything can
 * move there.
 */
const other = { ...(await app.vaults.personal()), id: newId(), name: 'Other' }
await app.store.upsertVault(other)

const undoId = await time('moved', () => invoke('entities.move', { ids, targetVaultId: other.id }))
await time('undone', () => invoke('entities.undoById', { undoId }))
const backup = await time('backed up', () => app.exporter.backup('password'))
// The backup has to exist by now, as the restore below brings these hosts back from it.
await time('deleted', () => app.entities.delete(ids))
await time('restored', () => container.restoreWholeBackup(backup, 'password'))

await time('signed up', () => invoke('account.signup', { ...credentials(server.url), name: 'Ada' }))
await time('pushed', () => settle(first))
const second = await start('01900001')
await time('joined by another computer', () => second.invoke('account.login', credentials(server.url)))
await time('made one with the same hosts', () => settle(second))
console.log((await second.container.app.entities.listAll('host')).length, 'hosts')

// Both containers close before the server stops, and the folder goes last, when nothing uses it
// any more.
for (const main of [first, second]) await main.close()
await server.stop()
rmSync(folder, { recursive: true })

/**
 * One sync may leave changes waiting, so it repeats until the outbox of the personal vault is
 * empty. The vault is looked up anew each time.
 */
async function settle(main: typeof first): Promise<void> {
  const { store, vaults } = main.container.app
  do await main.invoke('sync.now')
  while ((await store.outbox.count([(await vaults.personal()).id])) > 0)
}
