import type { SyncState } from '#core-model/account/sync-records'
import type { VelmarchError } from '#core-model/errors'
import { recordName } from '#core-model/records/record-name'
import type { SyncPushChange } from '#contract/api/sync'
import type { OutboxEntry } from '#store/side-tables'
import type { Store } from '#store/store'
import { serverDetails } from '../client/errors.ts'
import { type Batch, forgetPushInFlight, HOSTS_REFUSED } from './batch.ts'
import type { EngineContext } from './context.ts'
import { idList } from './quarantine.ts'
import { mayAdd } from './source.ts'

/** Names are shown in one line. */
const NAMES_MAX = 5

/** Sends hosts again that a team refused, once this device knows that it allows them. */
export async function retryHosts(context: EngineContext): Promise<void> {
  const { store, write, syncedVaults } = context
  const refused = (await store.outbox.failed()).filter(({ lastError }) => lastError === HOSTS_REFUSED)
  if (refused.length === 0) return
  const vaults = await syncedVaults()
  const allowed = refused.filter((row) => mayAdd(context, vaults.get(row.vaultId), row))
  if (allowed.length > 0) await write((inner) => inner.outbox.retry(allowed.map(({ seq }) => seq)))
}

/** Keeps the refused hosts of a batch back, so that everything else in their vaults is sent. */
export async function keepHostsBack(
  { store: { localIds }, write }: Pick<EngineContext, 'store' | 'write'>,
  { changes }: Batch,
  refusal: VelmarchError,
): Promise<boolean> {
  const { itemIds, vaultIds } = Object(serverDetails(refusal))
  const [items, vaults] = [idList(itemIds), idList(vaultIds)]
  // An older server names only the vaults.
  const isRefused = ({ id, vaultId, type, baseRevision }: SyncPushChange) =>
    items.length > 0
      ? items.includes(localIds.original(vaultId, id))
      : type === 'host' && baseRevision === '0' && vaults.includes(vaultId)
  const refused = changes.filter(isRefused).map(({ id }) => id)
  if (refused.length === 0) return false
  await write(async (store) => {
    for (const { seq } of (await store.outbox.find(refused)).values()) await store.outbox.fail(seq, HOSTS_REFUSED)
    await forgetPushInFlight(store)
  })
  return true
}

/** The changes that could not be sent, by reason. */
export async function refusedChanges(store: Store): Promise<NonNullable<SyncState['refused']>> {
  const byCode = Map.groupBy(await store.outbox.failed(), ({ lastError }) => lastError ?? '')
  return Promise.all(
    [...byCode].map(async ([code, rows]) => {
      return { code, names: await namesOf(store, rows.slice(0, NAMES_MAX)), count: rows.length }
    }),
  )
}

/** The names of changed items that would be lost with the vaults of teams. */
export async function unsentInTeams(store: Store): Promise<string[]> {
  const teams = (await store.listVaults()).filter(({ kind }) => kind === 'team')
  const rows = await store.outbox.waiting(
    teams.map(({ id }) => id),
    Number.MAX_SAFE_INTEGER,
  )
  return namesOf(store, rows)
}

/** Leaves out what has no name, such as the history of commands. */
async function namesOf(store: Store, rows: readonly Pick<OutboxEntry, 'itemId'>[]): Promise<string[]> {
  const items = await store.getItems(rows.map(({ itemId }) => itemId))
  return [...items.values()].flatMap((item) => recordName(item) ?? [])
}
