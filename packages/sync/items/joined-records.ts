import { isSameWriting } from '#core-model/records/conflicts'
import { combine } from '#core-model/records/merge'
import type { Entity, Vault } from '#core-model/records/entities'
import { isHistoryType } from '#core-model/records/history'
import { hostKey } from '#core-model/records/host-key'
import { recordName } from '#core-model/records/record-name'
import { tagKey } from '#core-model/records/tags'
import { sortForWrite } from '#services/write-order'
import type { Store } from '#store/store'
import { yieldIfOverdue } from '#store/time-slice'
import type { StoredRecord } from '#store/types'
import { pushInFlight } from './batch.ts'
import type { EngineContext } from './context.ts'
import { mergeJoinedSettings, noteJoinedSettings } from './joined-settings.ts'
import { idList } from './quarantine.ts'

const JOINED = 'sync.joinedRecords'

/** Called when a device joins an account or a folder, with the items that it brings along, as they were before. */
export async function noteJoined(store: Store, items: readonly StoredRecord[]): Promise<void> {
  await noteJoinedSettings(store, items)
  // What was synced before may be there already, under the same id.
  const fresh = items.filter(({ revision, seq, localOnly }) => revision === 0 && seq === undefined && !localOnly)
  await store.meta.set(
    JOINED,
    fresh.map(({ id }) => id),
  )
}

/**
 * Two computers may have imported the same file before they joined. What this one has brought along becomes one with
 * what was there before, if neither says anything that the other contradicts.
 */
export async function mergeJoined(context: EngineContext): Promise<void> {
  const { store, write } = context
  const joined = new Set(idList(await store.meta.get(JOINED)))
  // It may have arrived there.
  if (joined.size > 0 && !(await pushInFlight(store)))
    await write(async (inner) => {
      for (const vault of await inner.listVaults())
        if (vault.kind !== 'team') await mergeInto(inner, vault, joined, context.clock())
      await inner.meta.set(JOINED, null)
    })
  await mergeJoinedSettings(context)
}

async function mergeInto(store: Store, vault: Vault, joined: ReadonlySet<string>, now: number): Promise<void> {
  const records = await store.listItems({ vaultId: vault.id })
  const isOurs = ({ id }: StoredRecord) => joined.has(id)
  const theirs = Map.groupBy(
    records.filter((record) => !isOurs(record) && isMerged(record)),
    keyOf,
  )
  if (theirs.size === 0) return
  const newIds = new Map<string, string>()
  const gone: StoredRecord[] = []
  for (const record of sortForWrite(records.filter(isOurs))) {
    await yieldIfOverdue()
    const ours = withNewIds(record, newIds)
    const namesakes = isMerged(ours) ? (theirs.get(keyOf(ours)) ?? []) : []
    const same = namesakes.find((other) => mergedWith(ours, other))
    if (same) {
      const merged = mergedWith(ours, same)!
      // Two of ours must not become one.
      namesakes.splice(namesakes.indexOf(same), 1)
      newIds.set(ours.id, same.id)
      gone.push(record)
      if (!isSameWriting(merged, same)) await store.putItem({ ...merged, updatedAt: Math.max(now, same.updatedAt + 1) })
    } else if (ours !== record) await store.putItem(ours)
  }
  await discard(store, gone)
  store.noteMoves(Object.fromEntries(newIds))
}

/** Nobody else has to hear of the deletion of what was never sent. */
async function discard(store: Store, records: readonly StoredRecord[]): Promise<void> {
  const [sent, unsent] = [records.filter(({ revision }) => revision > 0), records.filter(({ revision }) => !revision)]
  const rows = await store.outbox.find(unsent.map(({ id }) => id))
  await store.outbox.ack([...rows.values()].map(({ seq }) => seq))
  await store.deleteItems(unsent.map(({ id }) => ({ id, options: { fromSync: { revision: 0 } } })))
  await store.deleteItems(sent.map(({ id }) => ({ id })))
}

const isMerged = ({ type }: Entity): boolean =>
  !isHistoryType(type) && type !== 'session_log' && type !== 'synced_settings'

/** Only records with the same key can be the same. Hosts are recognised as by an import. */
function keyOf(record: Entity): string {
  const name =
    record.type === 'host' ? hostKey(record) : record.type === 'tag' ? tagKey(record.name) : recordName(record)
  return `${record.type} ${name}`
}

function mergedWith(ours: Entity, theirs: Entity): Entity | undefined {
  // A password is only for the user for whom it was saved.
  const userOf = (record: Entity) => (record.type === 'personal_credential' && record.username) || ''
  if (userOf(ours) !== userOf(theirs)) return undefined
  const merged = combine(ours, theirs)
  // Settings of a group act on all of its hosts, and the logins of a cloud's inventory are stored for one of the two.
  if (merged?.type !== 'group') return merged
  return !merged.cloudSync && isSameWriting({ ...merged, id: theirs.id }, theirs) ? merged : undefined
}

/** Ids are random, so that no other text is mistaken for one. */
function withNewIds<Item extends Entity>(record: Item, newIds: ReadonlyMap<string, string>): Item {
  if (newIds.size === 0) return record
  let hasChanged = false
  const changed: Item = JSON.parse(JSON.stringify(record), (_, value: unknown) => {
    const id = typeof value === 'string' ? newIds.get(value) : undefined
    hasChanged ||= id !== undefined
    return id ?? value
  })
  return hasChanged ? changed : record
}
