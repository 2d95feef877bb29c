// One device sends 20,000 hosts to a local account server, and another receives them.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { makeLibrary } from '../../test/profile/library.ts'
import { signInAgain, signUp } from '../../test/servers/account-server.ts'
import { startAccountServerProcess } from '../../test/servers/account-server-process.ts'
import { type Device, openDevice } from '../../test/servers/synced-device.ts'
import { time } from '../shared/profile.ts'

const folder = mkdtempSync(join(tmpdir(), 'velmarch-sync-'))
const server = await startAccountServerProcess(join(folder, 'server'))
const ada = await signUp(server, 'ada')

const first = await openDevice(server.url, ada, { path: join(folder, 'first.db') })
await first.engine.syncNow()
const { groups, hosts, tags, identities, keys } = makeLibrary(20_000, 500)
const entries = [...tags, ...keys, ...identities, ...groups, ...hosts].map((item) => ({
  entity: { ...item, vaultId: ada.vault.id },
}))
// A reference for the other times on a busy machine.
await time('20,000 hosts stored without a server', () => first.store.putItems(entries))
await time('all of them pushed', () => settle(first))

const second = await openDevice(server.url, await signInAgain(server, ada), { path: join(folder, 'second.db') })
await time('first sync of another device (10,000 ms at most)', () => settle(second))
await time('an idle run', () => second.engine.syncNow())
const [host] = await second.store.listItems({ type: 'host' })
await second.store.putItem({ ...host!, notes: 'moved' })
await time('one edit pushed', () => second.engine.syncNow())
await time('and pulled', () => first.engine.syncNow())
await second.store.cursors.set(ada.vault.id, '0')
await time('everything read again', () => second.engine.syncNow())
console.log((await second.store.listItems({ type: 'host' })).length, 'hosts')

for (const device of [first, second]) await device.close()
await server.stop()
rmSync(folder, { recursive: true })

async function settle({ engine }: Device): Promise<void> {
  do console.log(await engine.syncNow())
  while ((await engine.pendingCount()) > 0)
}
