import type { EntityType } from '#core-model/base'
import type { EntityWithMeta } from '#core-model/records/entities'

export type SqlValue = null | number | string | Uint8Array
export type SqlRow = Record<string, SqlValue>

/**
 * Statements and transactions, one after the other in the order of the calls. Inside a transaction use only the
 * handle that its body was given: a call on an outer one would wait for the transaction's own end, and is refused.
 */
export interface SqlHandle {
  /** One or more statements without parameters. */
  exec(sql: string): Promise<void>
  run(sql: string, parameters?: readonly SqlValue[]): Promise<{ changes: number; lastInsertRowid: number }>
  /** The caller names the columns that it selects. */
  all<Row extends SqlRow>(sql: string, parameters?: readonly SqlValue[]): Promise<Row[]>
  get<Row extends SqlRow>(sql: string, parameters?: readonly SqlValue[]): Promise<Row | undefined>
  /** Undone as a whole when the body fails. A transaction within another is a savepoint. */
  transaction<T>(body: (tx: SqlHandle) => Promise<T>): Promise<T>
}

export interface SqlDriver extends SqlHandle {
  /** Ends when all that has been committed would survive a power cut. Other calls do not wait for it. */
  flush(): Promise<void>
  /** Runs what was called before; later calls fail. */
  close(): Promise<void>
}

export interface DeleteOptions {
  /** Applies the server's version at this revision: nothing is queued for the next push. */
  fromSync?: { revision: number }
}

export interface WriteOptions extends DeleteOptions {
  /** The record never leaves the device. Without the option it stays as it was. */
  localOnly?: boolean
}

/** What one committed transaction changed. */
export interface ChangeEvent {
  types: EntityType[]
  ids: string[]
}

/** Frozen, since every reader gets the same object: copy it to change it. */
export type StoredRecord = Readonly<EntityWithMeta>
export type RecordOf<Type extends EntityType> = Extract<StoredRecord, { type: Type }>

/** What is left of a deleted record. */
export interface Tombstone {
  id: string
  vaultId: string
  type: EntityType
  deletedAt: number
  revision: number
  dirty: boolean
  localOnly: boolean
}
