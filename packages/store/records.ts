import type { EntityType } from '#core-model/base'
import type { ChangeEvent, StoredRecord } from './types.ts'

/** The records in memory: those of the store, or on top of them those that an open transaction has changed. */
export class Records {
  readonly #below: Records | undefined
  /** A deleted record leaves its id behind, so that an earlier reading cannot bring it back. */
  readonly #byType = new Map<EntityType, Map<string, StoredRecord | undefined>>()
  #changed = new Map<string, EntityType>()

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

  /** Keeps what was read from the database, unless a later state is already here. */
  add(record: StoredRecord): void {
    const records = this.#ofType(record.type)
    if (!records.has(record.id)) records.set(record.id, record)
  }

  /** Without a record, the id was deleted. */
  change(type: EntityType, id: string, record?: StoredRecord): void {
    this.#changed.set(id, type)
    this.#ofType(type).set(id, record)
  }

  /** The last that is done with the records of a transaction. */
  commitTo(target: Records): void {
    for (const [type, records] of this.#byType) {
      const targets = target.#ofType(type)
      for (const [id, record] of records) if (this.#changed.has(id)) targets.set(id, record)
    }
    // Handed over where that is enough: there may be tens of thousands, and this cannot be done in slices.
    if (target.#changed.size === 0) target.#changed = this.#changed
    else for (const [id, type] of this.#changed) target.#changed.set(id, type)
  }

  takeChanges(): ChangeEvent {
    const event = { types: [...new Set(this.#changed.values())], ids: [...this.#changed.keys()] }
    this.#changed.clear()
    return event
  }

  #ofType(type: EntityType): Map<string, StoredRecord | undefined> {
    let records = this.#byType.get(type)
    if (!records) this.#byType.set(type, (records = new Map()))
    return records
  }
}
