// Opens a stored library of 20,000 hosts, lists it and writes to it: what a person waits for, and what every terminal
// waits for meanwhile. Each part runs in a process of its own, since the first listing follows a start.
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { createSodiumProvider } from '#crypto/sodium'
import { openNodeSqlite } from '#store/driver'
import { Store } from '#store/store'
import { makeLibrary } from '../test/library.ts'

/**
 * Without arguments this is the parent process, which starts the file again with a part and the
 * path of the database.
 */
const [part, path = ''] = process.argv.slice(2)
const crypto = await createSodiumProvider()
/**
 * Fixed, because the importing and the reading process each build it anew and must arrive at the
 * same key.
 */
const key = new Uint8Array(32).fill(7)
const secrets = { get: async () => key, set: async () => {} }

/**
 * Measures two things at once: how long the action takes, and the longest time for which the event
 * loop could not turn meanwhile.
 */
async function time<T>(what: string, run: () => Promise<T>): Promise<T> {
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  const start = performance.now()
  const result = await run()
  const took = performance.now() - start
  // The monitor notices a blockage when its timer next fires. This pause lets it record one at the
  // very end of the action; the time taken has been read already, so the pause does not add to it.
  await new Promise((resolve) => setTimeout(resolve, 5))
  delay.disable()
  // The monitor counts in nanoseconds: 45,000,000 is printed as 45 ms.
  console.log(`${what}: ${took.toFixed(1)} ms, event loop held up ${(delay.max / 1e6).toFixed(0)} ms at most`)
  return result
}

/**
 * Hands out the driver too, since the callers end by closing that.
 */
async function open() {
  const driver = openNodeSqlite(path)
  return { driver, store: await Store.open({ driver, secrets, crypto, profileId: 'default' }) }
}

async function importLibrary() {
  const { driver, store } = await open()
  const { vaultId, groups, hosts, tags, identities, keys } = makeLibrary(20_000, 500)
  const plain = { kind: 'local', name: 'Personal', teamId: null, permission: 'owner', keyVersion: 0 } as const
  await store.upsertVault({ id: vaultId, ...plain, loggingEnabled: false, rotationRequired: false })
  const entries = [...tags, ...keys, ...identities, ...groups, ...hosts].map((entity) => ({ entity }))
  await time('20,500 records imported in one transaction', () => store.putItems(entries))
  await driver.close()
}

/**
 * The order of the steps is part of the measurement: the first list must be the first in this
 * process, and the second shows what a repeated one costs.
 */
async function readLibrary() {
  const { driver, store } = await time('open (1000 ms at most)', open)
  const hosts = await time('first list (500 ms at most)', () => store.listItems({ type: 'host' }))
  await time('list again', () => store.listItems({ type: 'host' }))
  await time('200 saves, one after the other (400 ms at most)', async () => {
    // Each save is awaited before the next, as with single edits, and the changed label makes the
    // record differ from the stored one.
    for (const host of hosts.slice(0, 200)) await store.putItem({ ...host, label: `${host.label}!` })
  })
  await time('1000 records with a secret each, which may fail one by one', () =>
    store.transaction(async (all) => {
      // These are the records as first listed, so the first 200 get their old labels back. Secret
      // and record share an inner transaction, and all the inner ones lie within one outer
      // transaction.
      for (const host of hosts.slice(0, 1000))
        await all.transaction(async (one) => {
          await one.secrets.set(`cred:${host.id}:password`, 'secret')
          await one.putItem(host)
        })
    }),
  )
  await driver.close()
}

if (part === 'import') await importLibrary()
else if (part === 'use') await readLibrary()
else {
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-store-'))
  // spawnSync waits for the process to end, so the library is complete and closed before the
  // second process opens it.
  for (const each of ['import', 'use'])
    spawnSync(process.execPath, [import.meta.filename, each, join(folder, 'velmarch.db')], { stdio: 'inherit' })
  rmSync(folder, { recursive: true })
}
