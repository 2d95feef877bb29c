// The account server in its own process, with 5,000 accounts, 520,000 items and 32 parallel connections. On a busy
// machine its CPU time tells more: the rate with a core of its own.
import type { SyncPullResponse, SyncPushChange } from '#contract/api/sync'
import { newId } from '#core-model/ids'
import { addAccount, addItem, newAccounts, startFilledServer } from '../shared/account-server.ts'

const ACCOUNTS = 5000
const ITEMS = 100
/** The items of the first account: a large library. */
const LARGE = 20_000
const CONNECTIONS = 32
/** The size of a sealed host. */
const DATA = 'x'.repeat(800)

const accounts = newAccounts(ACCOUNTS).map((account) => ({ ...account, vault: newId() }))
const server = await startFilledServer((database) => {
  for (const [n, account] of accounts.entries()) {
    addAccount(database, account)
    const items = n === 0 ? LARGE : ITEMS
    database.run(
      "INSERT INTO vaults (id, user_id, enc_name, key_version, logging, revision) VALUES (?, ?, '', 1, 1, ?)",
      account.vault,
      account.id,
      items,
    )
    for (let revision = 1; revision <= items; revision++) addItem(database, account.vault, revision, DATA)
  }
}, CONNECTIONS)

const pull = (n: number, cursor: string) =>
  server
    .post(accounts[n]!, 'sync/pull', { cursors: { [accounts[n]!.vault]: cursor } })
    .then((text): SyncPullResponse => JSON.parse(text))
const push = (n: number, changes: SyncPushChange[]) =>
  server.post(accounts[n]!, 'sync/push', { idempotencyKey: newId(), changes })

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

await server.stop()

function change(n: number): SyncPushChange {
  const place = { id: newId(), vaultId: accounts[n]!.vault, type: 'host' as const }
  return { ...place, baseRevision: '0', keyVersion: 1, deleted: false, data: DATA }
}

async function rate(ask: (n: number) => Promise<unknown>, forMs = 4000): Promise<string> {
  let count = 0
  const [start, usedBefore] = [performance.now(), server.secondsUsed()]
  const work = async () => {
    while (performance.now() - start < forMs) await ask(count++)
  }
  await Promise.all(Array.from({ length: CONNECTIONS }, work))
  const [seconds, used] = [(performance.now() - start) / 1000, server.secondsUsed() - usedBefore]
  return `${Math.round(count / seconds)}; in a second of its own ${Math.round(count / used)}`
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
