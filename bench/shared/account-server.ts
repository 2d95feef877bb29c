// An account server in a process of its own, on a database that was filled beforehand.
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { Agent, request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { newId } from '#core-model/ids'
import { Database } from '../../server/database.ts'
import { digestOf } from '../../server/secrets.ts'
import { freePort } from '../../test/servers/servers.ts'

export interface Account {
  id: string
  token: string
}

export const newAccounts = (count: number): Account[] =>
  Array.from({ length: count }, (_, index) => ({ id: newId(), token: `token-${index}` }))

/** Each account has one device, with the account's id. */
export function addAccount(database: Database, { id, token }: Account): void {
  database.run(
    `INSERT INTO users (id, email, email_key, name, auth_digest, kdf, box_pk, sign_pk, wrapped_user_keys, created_at)
     VALUES (?1, ?1, ?1, 'A', ?2, '{}', '', '', '', 0)`,
    id,
    new Uint8Array(32),
  )
  database.run(
    "INSERT INTO devices (user_id, id, name, platform, last_seen_at) VALUES (?1, ?1, '', '', ?2)",
    id,
    Date.now(),
  )
  database.run(
    "INSERT INTO sessions (token_digest, user_id, device_id, factor, created_at) VALUES (?1, ?2, ?2, 'password', 0)",
    digestOf(token),
    id,
  )
}

export function addItem(database: Database, vaultId: string, revision: number, data: string): void {
  database.run(
    `INSERT INTO items (vault_id, id, type, revision, key_version, data, updated_at) VALUES (?, ?, 'host', ?, 1, ?, 0)`,
    vaultId,
    newId(),
    revision,
    data,
  )
}

export async function startFilledServer(fill: (database: Database) => void, connections: number) {
  const data = mkdtempSync(join(tmpdir(), 'velmarch-server-'))
  const database = new Database(join(data, 'velmarch.db'))
  database.transaction(() => fill(database))
  database.close()
  const port = await freePort()
  const agent = new Agent({ keepAlive: true, maxSockets: connections })
  let server: ChildProcess

  async function start(): Promise<void> {
    const running = spawn(process.execPath, [join(import.meta.dirname, '../../server/main.ts')], {
      env: { ...process.env, VELMARCH_SERVER_DATA: data, VELMARCH_SERVER_PORT: String(port) },
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    server = running
    await once(running.stdout, 'data')
    running.stdout.resume()
  }
  async function end(): Promise<void> {
    server.kill()
    await once(server, 'close')
  }
  await start()

  return {
    port,
    post: ({ token }: Account, path: string, body: object): Promise<string> =>
      new Promise((resolve, reject) => {
        const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
        const options = { port, host: '127.0.0.1', path: `/api/v1/${path}`, method: 'POST', agent, headers }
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
      }),
    /** CPU time in user and system mode, with a resolution of 10 ms. */
    secondsUsed(): number {
      const [user, system] = readFileSync(`/proc/${server.pid}/stat`, 'utf8').split(' ').slice(13, 15)
      return (Number(user) + Number(system)) / 100
    },
    megabytes: () =>
      Math.round(Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${server.pid}/status`, 'utf8'))?.[1]) / 1024),
    async restart() {
      await end()
      await start()
    },
    async stop() {
      await end()
      agent.destroy()
      rmSync(data, { recursive: true })
    },
  }
}
