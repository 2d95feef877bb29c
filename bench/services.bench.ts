// What a person waits for in a profile of 20,000 hosts: the letters of a search, a save, a connection, a copied group.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { searchHosts } from '#core-model/host-search'
import { HostService } from '#services/hosts'
import { byId, makeLibrary } from '../test/library.ts'
import { openProfile } from '../test/profile.ts'

const folder = mkdtempSync(join(tmpdir(), 'velmarch-services-'))
const { entities, store, addVault, app } = await openProfile(join(folder, 'velmarch.db'))
const library = makeLibrary()
const { vaultId, groups, tags, identities, keys } = library
await addVault({ id: vaultId, kind: 'local', teamId: null })
await store.putItems([...tags, ...keys, ...identities, ...groups, ...library.hosts].map((entity) => ({ entity })))
const hosts = await entities.list('host')

async function time(what: string, runs: readonly (() => unknown)[]): Promise<void> {
  const times = []
  for (const run of runs) {
    const start = performance.now()
    await run()
    times.push(performance.now() - start)
  }
  const [median, slowest] = [times.toSorted((a, b) => a - b)[times.length >> 1]!, Math.max(...times)]
  console.log(`${what}: ${median.toFixed(2)} ms, the slowest ${slowest.toFixed(1)} ms`)
}

const typed = ['web-00120 fra', 'root db', 'wf12', 'nothing'].flatMap((query) =>
  Array.from(query, (_, index) => query.slice(0, index + 1)),
)
const tagsById = byId(tags)
await time(
  'a letter of a search (16 ms at most)',
  typed.map((query) => () => searchHosts(query, hosts, tagsById)),
)
await time(
  'a saved host (2 ms at most)',
  hosts.slice(0, 500).map((host) => () => entities.save({ ...host, label: 'new' })),
)
const service = new HostService(entities)
await time(
  'what a connection needs',
  hosts.slice(0, 50).map(
    ({ id }) =>
      () =>
        service.buildConnectContext(id),
  ),
)

await app.close()
rmSync(folder, { recursive: true })
