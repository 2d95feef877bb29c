import type { EntityType } from '#core-model/base'
import type { EntityWithMeta } from '#core-model/records/entities'

export type SqlValue = null | number | string | Uint8Array
export type SqlRow = Record<string, SqlValue>

/**
 * Runs statements and transactions in the order of the calls. Within a transaction, use only the handle that its body
 * gets: a call on an outer handle would wait for the transaction itself, and is refused.
 */
export interface SqlHandle {
  /** Runs one or more statements without parameters. */
  exec(sql: string): Promise<void>
  run(sql: string, parameters?: readonly SqlValue[]): Promise<{ changes: number; lastInsertRowid: number }>
  /** `Row` must match the selected columns: nothing checks it. */
  all<Row extends SqlRow>(sql: string, parameters?: readonly SqlValue[]): Promise<Row[]>
  get: <Row extends SqlRow>(sql: string, parameters?: readonly SqlValue[]) => Promise<Row | undefined>
  /** Rolled back if the body throws. A nested transaction is a savepoint. */
  transaction<T>(body: (tx: SqlHandle) => Promise<T>): Promise<T>
}

export interface SqlDriver extends SqlHandle {
  /** Like `get`, but reads what is committed at once, where `get` would wait for a transaction of seconds. */
  peek: SqlHandle['get']
  /** Resolves when everything committed so far would survive a power failure. Other calls do not wait for it. */
  flush(): Promise<void>
  /** Finishes earlier calls; later ones are refused. */
  close(): Promise<void>
}

export interface DeleteOptions {
  /** Applies the server's version with this revision. The change is not queued for the next push. */
  fromSync?: { revision: number }
}

export interface WriteOptions extends DeleteOptions {
  /** Whether the record must never leave the device. If omitted, this does not change. */
  localOnly?: boolean
  /** Removes the fields of a newer version that the record lacks. Otherwise those that are stored are kept. */
  isWhole?: boolean
  /** Moves the record from another vault. Without this, such a write is refused. */
  isMoved?: boolean
}

/** The record types that a committed transaction has changed. */
export interface ChangeEvent {
  types: EntityType[]
  ids: string[]
  /**
   * Any record of these types may have changed, appeared or disappeared: an account has ended on this device, or a vault
   * is shown or hidden now.
   */
  affectsAll?: true
  /** The new ids of records that have moved to another vault, and of vaults that were replaced, by their old ids. */
  moved?: ReadonlyMap<string, string>
}

/** Frozen, because all readers share the same object: copy it to change it. */
export type StoredRecord = Readonly<EntityWithMeta>
export type RecordOf<Type extends EntityType> = Extract<StoredRecord, { type: Type }>

/** What remains of a deleted record. */
export interface Tombstone {
  id: string
  vaultId: string
  type: EntityType
  deletedAt: number
  revision: number
  dirty: boolean
  localOnly: boolean
}
