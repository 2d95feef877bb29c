import type { EntityType } from '#core-model/base'
import { isId } from '#core-model/ids'
import { recordName } from '#core-model/records/record-name'
import { contentOf } from '#core-model/records/stamps'
import { isRecord } from '#crypto/envelope'
import type { Store } from '#store/store'
import type { StoredRecord } from '#store/types'
import type { Deletion } from './versions.ts'

/** Other records are missed by those that refer to them, even if there is a copy elsewhere. */
const MOVED = ['host', 'port_forward_rule'] as const

interface Deleted {
  id: string
  type: EntityType
  vaultId: string
  deletion?: Deletion | undefined
}

/**
 * The ids of deleted records whose whole content is elsewhere. Other devices see a move to another vault as a copy and a
 * deletion, which loses nothing. A person who was asked about it would restore private copies of what is shared.
 */
export async function movedAmong(store: Store, planned: readonly Deleted[]): Promise<Set<string>> {
  const deleted = new Set(planned.map(({ id }) => id))
  const moved = await united(store, planned, deleted)
  for (const type of MOVED) {
    if (!planned.some((deletion) => deletion.type === type)) continue
    const [gone, left] = [[] as StoredRecord[], [] as StoredRecord[]]
    for (const record of await store.listItems({ type })) (deleted.has(record.id) ? gone : left).push(record)
    const byName = Map.groupBy(left, recordName)
    for (const record of gone) {
      const isCopy = (other: StoredRecord) => other.vaultId !== record.vaultId && hasAll(workOf(other), workOf(record))
      if (byName.get(recordName(record))?.some(isCopy)) moved.add(record.id)
    }
  }
  return moved
}

/** Those that have become one with an equal record of their vault. What had referred to them refers to that one now. */
async function united(store: Store, planned: readonly Deleted[], deleted: ReadonlySet<string>): Promise<Set<string>> {
  const found = new Set<string>()
  for (const { id, vaultId, deletion } of planned) {
    if (deletion?.movedTo === undefined || deleted.has(deletion.movedTo)) continue
    const [record, other] = [await store.getItem(id), await store.getItem(deletion.movedTo)]
    if (record && other?.type === record.type && other.vaultId === vaultId && hasAll(workOf(other), workOf(record)))
      found.add(id)
  }
  return found
}

function workOf(record: StoredRecord): object {
  const { createdAt: _createdAt, updatedAt: _updatedAt, ...work } = contentOf(record)
  return work
}

/** A moved record has other ids, and some settings that it had inherited before. */
function hasAll(now: unknown, before: unknown): boolean {
  if (isId(before)) return true
  if (Array.isArray(before))
    return before.every(isId) || (Array.isArray(now) && before.every((value, at) => hasAll(now[at], value)))
  if (isRecord(before))
    return isRecord(now) && Object.entries(before).every(([name, value]) => hasAll(now[name], value))
  return now === before
}
