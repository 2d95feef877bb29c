import type { EntityType } from '#core-model/base'
import { type HistoryType, isHistoryType } from '#core-model/records/history'
import type { ChangeEvent, RecordOf, StoredRecord } from './types.ts'

type HistoryRecord = RecordOf<HistoryType>

/** The records in memory. For an open transaction, only its own changes, on top of the store's records. */
export class Records {
  readonly #below: Records | undefined
  /** A deleted record leaves an entry without a value, so that an earlier read cannot restore it. */
  readonly #byType = new Map<EntityType, Map<string, StoredRecord | undefined>>()
  /** The history by type and host, so that a typed command need not search that of all hosts. */
  readonly #histories = new Map<string, Map<string, HistoryRecord>>()
  #changed = new Map<string, EntityType>()
  #moved: ReadonlyMap<string, string>[] = []

  constructor(below?: Records) {
    this.#below = below
  }

  get(id: string): StoredRecord | undefined {
    for (const records of this.#byType.values()) if (records.has(id)) return records.get(id)
    return this.#below?.get(id)
  }

  list(type: EntityType): StoredRecord[] {
    const below = this.#below?.list(type) ?? []
    const own = this.#byType.get(type)
    if (!own) return below
    const records = below.filter(({ id }) => !own.has(id))
    for (const record of own.values()) if (record) records.push(record)
    return records
  }

  historyOf<Type extends HistoryType>(type: Type, hostId: string | null): RecordOf<Type>[]
  historyOf(type: HistoryType, hostId: string | null): HistoryRecord[] {
    const own = this.#byType.get(type)
    const below = this.#below?.historyOf(type, hostId) ?? []
    return [
      ...below.filter(({ id }) => !own?.has(id)),
      ...(this.#histories.get(historyKey({ type, hostId }))?.values() ?? []),
    ]
  }

  /** Adds a record that was read from the database, unless there is already a newer state. */
  add(record: StoredRecord): void {
    if (!this.#ofType(record.type).has(record.id)) this.#set(record.type, record.id, record)
  }

  /** Without `record`, marks the id as deleted. */
  change(type: EntityType, id: string, record?: StoredRecord): void {
    this.#changed.set(id, type)
    this.#set(type, id, record)
  }

  /** Tells the listeners under which ids these records or vaults go on. */
  noteMoves(newIds: ReadonlyMap<string, string>): void {
    if (newIds.size > 0) this.#moved.push(newIds)
  }

  /** Applies the changes of a transaction. This instance must not be used afterwards. */
  commitTo(target: Records): void {
    for (const [type, records] of this.#byType)
      for (const [id, record] of records) if (this.#changed.has(id)) target.#set(type, id, record)
    // Passes on the whole map if possible: it may have tens of thousands of entries, and this must not be interrupted.
    if (target.#changed.size === 0) target.#changed = this.#changed
    else for (const [id, type] of this.#changed) target.#changed.set(id, type)
    for (const newIds of this.#moved) target.noteMoves(newIds)
  }

  takeChanges(): ChangeEvent {
    const event: ChangeEvent = { types: [...new Set(this.#changed.values())], ids: [...this.#changed.keys()] }
    const [first, ...others] = this.#moved
    if (first) event.moved = others.length > 0 ? new Map(this.#moved.flatMap((newIds) => [...newIds])) : first
    this.#changed.clear()
    this.#moved = []
    return event
  }

  #set(type: EntityType, id: string, record?: StoredRecord): void {
    const records = this.#ofType(type)
    if (isHistoryType(type)) this.#setHistory(id, records.get(id), record)
    records.set(id, record)
  }

  #setHistory(id: string, before?: StoredRecord, after?: StoredRecord): void {
    if (before && isHistory(before)) this.#histories.get(historyKey(before))?.delete(id)
    if (!after || !isHistory(after)) return
    const key = historyKey(after)
    const history = this.#histories.get(key) ?? new Map<string, HistoryRecord>()
    this.#histories.set(key, history.set(id, after))
  }

  #ofType(type: EntityType): Map<string, StoredRecord | undefined> {
    let records = this.#byType.get(type)
    if (!records) this.#byType.set(type, (records = new Map()))
    return records
  }
}

const isHistory = (record: StoredRecord): record is HistoryRecord => isHistoryType(record.type)
const historyKey = ({ type, hostId }: Pick<HistoryRecord, 'type' | 'hostId'>): string => `${type} ${hostId}`
