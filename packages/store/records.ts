import type { EntityType } from '#core-model/base'
import type { ChangeEvent, StoredRecord } from './types.ts'

/** The records in memory. For an open transaction, only its own changes, on top of the store's records. */
export class Records {
  readonly #below: Records | undefined
  /** A deleted record leaves an entry without a value, so that an earlier read cannot restore it. */
  readonly #byType = new Map<EntityType, Map<string, StoredRecord | undefined>>()
  #changed = new Map<string, EntityType>()
  #moved: Record<string, string> = {}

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

  /** Adds a record that was read from the database, unless there is already a newer state. */
  add(record: StoredRecord): void {
    const records = this.#ofType(record.type)
    if (!records.has(record.id)) records.set(record.id, record)
  }

  /** Without `record`, marks the id as deleted. */
  change(type: EntityType, id: string, record?: StoredRecord): void {
    this.#changed.set(id, type)
    this.#ofType(type).set(id, record)
  }

  /** Tells the listeners under which ids these records or vaults go on. */
  noteMoves(newIds: Readonly<Record<string, string>>): void {
    Object.assign(this.#moved, newIds)
  }

  /** Applies the changes of a transaction. This instance must not be used afterwards. */
  commitTo(target: Records): void {
    for (const [type, records] of this.#byType) {
      const targets = target.#ofType(type)
      for (const [id, record] of records) if (this.#changed.has(id)) targets.set(id, record)
    }
    // Passes on the whole map if possible: it may have tens of thousands of entries, and this must not be interrupted.
    if (target.#changed.size === 0) target.#changed = this.#changed
    else for (const [id, type] of this.#changed) target.#changed.set(id, type)
    target.noteMoves(this.#moved)
  }

  takeChanges(): ChangeEvent {
    const event: ChangeEvent = { types: [...new Set(this.#changed.values())], ids: [...this.#changed.keys()] }
    if (Object.keys(this.#moved).length > 0) event.moved = this.#moved
    this.#changed.clear()
    this.#moved = {}
    return event
  }

  #ofType(type: EntityType): Map<string, StoredRecord | undefined> {
    let records = this.#byType.get(type)
    if (!records) this.#byType.set(type, (records = new Map()))
    return records
  }
}
