// A company at work: devices in team vaults of 50 people, each with an open WebSocket. A tenth of the full load, which
// DEVICES=10000 runs; the number of open files (ulimit -n) must allow it.
import { setTimeout as sleep } from 'node:timers/promises'
import { WebSocket } from 'ws'
import type { SyncPullResponse } from '#contract/api/sync'
import { newId } from '#core-model/ids'
import { type Account, addAccount, addItem, newAccounts, startFilledServer } from '../shared/account-server.ts'

const DEVICES = Number(process.env['DEVICES'] ?? 1000)
const TEAM = 50
const HOSTS = 500
/** The size of a sealed host, and about that of a command. */
const DATA = 'x'.repeat(800)
const MINUTE_S = 60
/** What a person types in the ten minutes between two batches of history. */
const COMMANDS = 5

interface Device extends Account {
  vault: string
  cursor: string
  /** Pulls when the server reports a change, as the application does. */
  pulling?: Promise<void> | undefined
}

const accounts = newAccounts(DEVICES)
const teams = Array.from({ length: DEVICES / TEAM }, (_, n) => ({ id: newId(), vault: newId(), at: n * TEAM }))
const devices: Device[] = accounts.map((account, n) => ({
  ...account,
  vault: teams[Math.floor(n / TEAM)]!.vault,
  // The devices have read their vaults before.
  cursor: `0.${HOSTS}`,
}))
const server = await startFilledServer((database) => {
  for (const account of accounts) addAccount(database, account)
  for (const { id, vault, at } of teams) {
    const members = accounts.slice(at, at + TEAM)
    database.run("INSERT INTO teams (id, name, owner_id, created_at) VALUES (?, '', ?, 0)", id, members[0]!.id)
    database.run(
      "INSERT INTO vaults (id, team_id, enc_name, key_version, logging, revision) VALUES (?, ?, '', 1, 1, ?)",
      vault,
      id,
      HOSTS,
    )
    for (const member of members) {
      database.run('INSERT INTO members VALUES (?, ?, 0)', id, member.id)
      database.run("INSERT INTO access VALUES (?, ?, 'edit', NULL)", vault, member.id)
      database.run(
        "INSERT INTO envelopes (vault_id, user_id, key_version, wrapped) VALUES (?, ?, 1, '')",
        vault,
        member.id,
      )
    }
    for (let revision = 1; revision <= HOSTS; revision++) addItem(database, vault, revision, DATA)
  }
}, 64)

let heard = 0
await time(`${DEVICES} devices connect`, connectAll)
const idle = await perCall('a poll without news', DEVICES, (n) => pull(devices[n]!))
const edit = await perCall('an edit that 49 others fetch at once', 200, async (n) => {
  const before = heard
  await push(devices[(n * 17) % DEVICES]!, 'host', 1)
  while (heard < before + TEAM - 1) await sleep(1)
  await Promise.all(devices.flatMap(({ pulling }) => pulling ?? []))
})
const history = await perCall('a batch of history', 200, (n) =>
  push(devices[(n * 17) % DEVICES]!, 'command_history', COMMANDS),
)
const poll = await perCall('a poll with the history of others', DEVICES, (n) => pull(devices[n]!))
const people = (milliseconds: number, seconds: number) => Math.round((seconds * 1000) / milliseconds)
console.log('edits a second that fill one core:', people(edit, 1))
console.log('people who type a command every two minutes, if each is sent at once:', people(edit, 2 * MINUTE_S))
console.log('the same with history in batches:', people(history + 10 * Math.max(idle, poll), 10 * MINUTE_S))
await server.restart()
await time(`all ${DEVICES} are back after a restart`, connectAll)
console.log('memory of the server:', server.megabytes(), 'MB')
await server.stop()

async function connectAll(): Promise<void> {
  const waiting = [...devices]
  const work = async () => {
    for (let device = waiting.pop(); device; device = waiting.pop()) await connect(device)
  }
  await Promise.all(Array.from({ length: 64 }, work))
}

async function connect(device: Device): Promise<void> {
  const { ticket } = JSON.parse(await server.post(device, 'ws/ticket', {}))
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}/api/v1/ws?ticket=${ticket}`)
  await new Promise((resolve, reject) => socket.on('open', resolve).on('error', reject))
  // The server ends them with itself.
  socket.on('error', () => {})
  socket.on('message', () => {
    heard++
    device.pulling = pull(device)
  })
  await pull(device)
}

async function pull(device: Device): Promise<void> {
  const { vault, cursor } = device
  const answer: SyncPullResponse = JSON.parse(await server.post(device, 'sync/pull', { cursors: { [vault]: cursor } }))
  device.cursor = answer.cursors[vault]!
}

function push(device: Device, type: 'host' | 'command_history', count: number): Promise<string> {
  const change = { vaultId: device.vault, type, baseRevision: '0', keyVersion: 1, deleted: false, data: DATA }
  const changes = Array.from({ length: count }, () => ({ ...change, id: newId() }))
  return server.post(device, 'sync/push', { idempotencyKey: newId(), changes })
}

/** The server's CPU time for each call, in milliseconds: on a busy machine it tells more than the time that passes. */
async function perCall(what: string, count: number, run: (n: number) => Promise<unknown>): Promise<number> {
  const before = server.secondsUsed()
  for (let n = 0; n < count; n++) await run(n)
  const each = ((server.secondsUsed() - before) * 1000) / count
  console.log(`${what}: ${each.toFixed(2)} ms of the processor`)
  return each
}

async function time(what: string, run: () => Promise<void>): Promise<void> {
  const [start, before] = [performance.now(), server.secondsUsed()]
  await run()
  const used = server.secondsUsed() - before
  console.log(`${what}: ${((performance.now() - start) / 1000).toFixed(1)} s, ${used.toFixed(1)} s of the processor`)
}
