import { isDeepStrictEqual } from 'node:util'
import { idFromText } from '#core-model/records/stamps'
import { hostsNamedBy, LocalIds, type RecordKey, REFERS_ELSEWHERE, type Table, UNNAMED_VAULT } from './local-ids.ts'
import type { Store } from './store.ts'
import { mapInSlices, yieldIfOverdue } from './time-slice.ts'

/**
 * Must be called with the original ids of records before they are stored, unless the ids are new. Those that another
 * vault has already get a local id, and what refers to them follows.
 */
export async function claimIds(
  store: Store,
  records: readonly RecordKey[],
  transaction: Store['transaction'] = (body) => store.transaction(body),
): Promise<LocalIds> {
  if ((await missingIds(store, records)).length === 0) return store.localIds
  return transaction(async (inner) => {
    const added = await missingIds(inner, records)
    await inner.setLocalIds(new LocalIds([...inner.localIds.table, ...added]))
    await repoint(inner, new LocalIds(added))
    return inner.localIds
  })
}

/** What `claimIds` would return. */
export async function idsWith(store: Store, records: readonly RecordKey[]): Promise<LocalIds> {
  return new LocalIds([...store.localIds.table, ...(await missingIds(store, records))])
}

/** The id under which this device stores a record whose id was computed, and could have been by others. */
export async function claimId(store: Store, record: RecordKey): Promise<string> {
  return (await claimIds(store, [record])).local(record.vaultId, record.id)
}

/**
 * Logins and workspaces refer to hosts of any vault. Called after records came from elsewhere: until the host that is
 * meant has come too, they must not lead to another vault's with the same id.
 */
export async function claimNamedHosts(store: Store): Promise<void> {
  const named = (await mapInSlices(await store.listItems({ type: REFERS_ELSEWHERE }), hostsNamedBy)).flat()
  const found = await store.getItems(named.map(({ id }) => id))
  const misled = named.filter(({ vaultId, id }) => (found.get(id)?.vaultId ?? vaultId) !== vaultId)
  if (misled.length > 0) await claimIds(store, misled)
}

async function missingIds(store: Store, records: readonly RecordKey[]): Promise<Table> {
  const known = store.localIds
  const owners = await store.ownersOf(records.map(({ id }) => id))
  const claimed = new Map<string, string>()
  const added = new Map<string, Table[number]>()
  const add = async (vaultId: string, id: string) => {
    let localId = id
    let owner: string | undefined
    do {
      localId = idFromText(`${vaultId} ${localId}`)
      owner = claimed.get(localId) ?? (await store.ownersOf([localId])).get(localId)
    } while (owner !== undefined && owner !== vaultId)
    claimed.set(localId, vaultId)
    added.set(`${vaultId} ${id}`, { vaultId, id, localId })
  }
  for (const record of records) {
    await yieldIfOverdue()
    const { id, vaultId } = record
    if (known.has(record)) continue
    const owner = owners.get(id) ?? claimed.get(id) ?? vaultId
    if (owner === vaultId && !known.isLocal(id)) {
      claimed.set(id, vaultId)
      continue
    }
    if (added.has(`${vaultId} ${id}`)) continue
    await add(vaultId, id)
    if (!known.has({ vaultId: UNNAMED_VAULT, id }) && !added.has(`${UNNAMED_VAULT} ${id}`)) await add(UNNAMED_VAULT, id)
  }
  return [...added.values()]
}

/** Records may have come before those that they refer to. */
async function repoint(store: Store, added: LocalIds): Promise<void> {
  const vaultIds = new Set(added.table.map(({ vaultId }) => vaultId))
  const changed = []
  for (const record of await store.listItems()) {
    await yieldIfOverdue()
    if (!vaultIds.has(record.vaultId) && !REFERS_ELSEWHERE.some((type) => type === record.type)) continue
    if (!isDeepStrictEqual(added.toLocal(record), JSON.parse(JSON.stringify(record)))) changed.push(record.id)
  }
  await store.rewriteItems(changed, (entity) => added.toLocal(entity))
}
