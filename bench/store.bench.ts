// Opens a stored library of 20,000 hosts, lists it, saves and imports: what a person waits for, and what every terminal
// waits for meanwhile.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { createSodiumProvider } from '#crypto/sodium'
import { openNodeSqlite } from '#store/driver'
import { Store } from '#store/store'
import { makeLibrary } from '../test/library.ts'

const folder = mkdtempSync(join(tmpdir(), 'velmarch-store-'))
process.on('exit', () => rmSync(folder, { recursive: true }))
const crypto = await createSodiumProvider()
const key = crypto.randomBytes(32)
const secrets = { get: async () => key, set: async () => {} }

async function time<T>(what: string, run: () => Promise<T>): Promise<T> {
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  const start = performance.now()
  const result = await run()
  const took = performance.now() - start
  await new Promise((resolve) => setTimeout(resolve, 5))
  delay.disable()
  console.log(`${what}: ${took.toFixed(1)} ms, event loop held up ${(delay.max / 1e6).toFixed(0)} ms at most`)
  return result
}

const open = async () => {
  const driver = openNodeSqlite(join(folder, 'velmarch.db'))
  return { driver, store: await Store.open({ driver, secrets, crypto, profileId: 'default' }) }
}

const { vaultId, groups, hosts, tags, identities, keys } = makeLibrary(20_000, 500)
const entities = [...tags, ...keys, ...identities, ...groups, ...hosts]
const first = await open()
await first.store.upsertVault({
  id: vaultId,
  kind: 'local',
  name: 'Personal',
  teamId: null,
  permission: 'owner',
  keyVersion: 0,
  loggingEnabled: false,
  rotationRequired: false,
})
await time('import in one transaction', () => first.store.putItems(entities.map((entity) => ({ entity }))))
await first.driver.close()

const { driver, store } = await time('open (1000 ms at most)', open)
const listed = await time('first list (500 ms at most)', () => store.listItems({ type: 'host' }))
await time('list again', () => store.listItems({ type: 'host' }))
const [host] = listed
if (!host || listed.length !== hosts.length) throw new Error(`${listed.length} hosts were listed`)
const saves = 200
await time(`${saves} saves, one by one (${saves * 2} ms at most)`, async () => {
  for (let i = 0; i < saves; i++) await store.putItem({ ...host, label: `label ${i}` })
})
await time('1000 records with a secret each, every one undone alone if it fails', () =>
  store.transaction(async (all) => {
    for (const each of listed.slice(0, 1000))
      await all.transaction(async (one) => {
        await one.secrets.set(`cred:${each.id}:password`, 'secret')
        await one.putItem(each)
      })
  }),
)
await driver.close()
