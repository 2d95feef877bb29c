// The account server in its own process, with 5,000 accounts, 520,000 items and 32 parallel connections. On a busy
// machine its CPU time tells more: the rate with a core of its own.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { Agent, request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { SyncPullResponse, SyncPushChange } from '#contract/api/sync'
import { newId } from '#core-model/ids'
import { Database } from '../../server/database.ts'
import { digestOf } from '../../server/secrets.ts'
import { freePort } from '../../test/servers/servers.ts'

const ACCOUNTS = 5000
const ITEMS = 100
/** The items of the first account: a large library. */
const LARGE = 20_000
const CONNECTIONS = 32
/** The size of a sealed host. */
const DATA = 'x'.repeat(800)

const folder = mkdtempSync(join(tmpdir(), 'velmarch-server-'))
const accounts = Array.from({ length: ACCOUNTS }, (_, n) => ({ id: newId(), vault: newId(), token: `token-${n}` }))
fill()

const port = await freePort()
const server = spawn(process.execPath, [join(import.meta.dirname, '../../server/main.ts')], {
  env: { ...process.env, VELMARCH_SERVER_DATA: folder, VELMARCH_SERVER_PORT: String(port) },
  stdio: ['ignore', 'pipe', 'inherit'],
})
await once(server.stdout, 'data')
server.stdout.resume()
const agent = new Agent({ keepAlive: true, maxSockets: CONNECTIONS })

const pull = (n: number, cursor: string) =>
  post(n, 'pull', { cursors: { [accounts[n]!.vault]: cursor } }).then((text): SyncPullResponse => JSON.parse(text))
const push = (n: number, changes: SyncPushChange[]) => post(n, 'push', { idempotencyKey: newId(), changes })

const cursors = await Promise.all(accounts.slice(1, 501).map((_, n) => pull(n + 1, '0')))
const cursorOf = (n: number) => cursors[n]!.cursors[accounts[n + 1]!.vault]!
console.log('empty pulls a second (4,000 at least):', await rate((n) => pull((n % 500) + 1, cursorOf(n % 500))))
console.log(
  'pushes of one item a second (1,000 at least):',
  await rate((n) => push(n % ACCOUNTS, [change(n % ACCOUNTS)])),
)
console.log('a page of 1,000 (30 ms):', await median(() => pull(0, '0')))
console.log(
  'a push of 500 (30 ms):',
  await median(() =>
    push(
      0,
      Array.from({ length: 500 }, () => change(0)),
    ),
  ),
)

server.kill()
await once(server, 'close')
agent.destroy()
rmSync(folder, { recursive: true })

function fill(): void {
  const database = new Database(join(folder, 'velmarch.db'))
  const none = new Uint8Array(32)
  database.transaction(() => {
    for (const [n, { id, vault, token }] of accounts.entries()) {
      database.run(
        `INSERT INTO users (id, email, email_key, name, auth_digest, kdf, box_pk, sign_pk, wrapped_user_keys, created_at)
         VALUES (?1, ?1, ?1, 'A', ?2, '{}', '', '', '', 0)`,
        id,
        none,
      )
      database.run(
        "INSERT INTO devices (user_id, id, name, platform, last_seen_at) VALUES (?1, ?1, '', '', ?2)",
        id,
        Date.now(),
      )
      database.run("INSERT INTO sessions VALUES (?1, ?2, ?2, 'password', 0, NULL, NULL)", digestOf(token), id)
      const items = n === 0 ? LARGE : ITEMS
      database.run(
        "INSERT INTO vaults (id, user_id, enc_name, key_version, logging, revision) VALUES (?, ?, '', 1, 1, ?)",
        vault,
        id,
        items,
      )
      for (let revision = 1; revision <= items; revision++)
        database.run("INSERT INTO items VALUES (?, ?, 'host', ?, 1, ?, 0)", vault, newId(), revision, DATA)
    }
  })
  database.close()
}

function change(n: number): SyncPushChange {
  const place = { id: newId(), vaultId: accounts[n]!.vault, type: 'host' as const }
  return { ...place, baseRevision: '0', keyVersion: 1, deleted: false, data: DATA }
}

function post(n: number, path: string, body: object): Promise<string> {
  return new Promise((resolve, reject) => {
    const headers = { authorization: `Bearer ${accounts[n]!.token}`, 'content-type': 'application/json' }
    const options = { port, host: '127.0.0.1', path: `/api/v1/sync/${path}`, method: 'POST', agent, headers }
    const asked = request(options, (response) => {
      const chunks: Buffer[] = []
      response.on('data', (chunk: Buffer) => chunks.push(chunk))
      response.on('end', () => {
        const text = Buffer.concat(chunks).toString()
        if (response.statusCode === 200) resolve(text)
        else reject(new Error(text))
      })
    })
    asked.on('error', reject).end(JSON.stringify(body))
  })
}

async function rate(ask: (n: number) => Promise<unknown>, forMs = 4000): Promise<string> {
  let count = 0
  const [start, usedBefore] = [performance.now(), secondsUsed()]
  const work = async () => {
    while (performance.now() - start < forMs) await ask(count++)
  }
  await Promise.all(Array.from({ length: CONNECTIONS }, work))
  const [seconds, used] = [(performance.now() - start) / 1000, secondsUsed() - usedBefore]
  return `${Math.round(count / seconds)}; in a second of its own ${Math.round(count / used)}`
}

/** CPU time of the server in user and system mode, with a resolution of 10 ms. */
function secondsUsed(): number {
  const [user, system] = readFileSync(`/proc/${server.pid}/stat`, 'utf8').split(' ').slice(13, 15)
  return (Number(user) + Number(system)) / 100
}

async function median(ask: () => Promise<unknown>): Promise<string> {
  const times: number[] = []
  while (times.length < 30) {
    const start = performance.now()
    await ask()
    times.push(performance.now() - start)
  }
  return `${times.toSorted((a, b) => a - b)[15]!.toFixed(1)} ms`
}
