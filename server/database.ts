import { chmodSync, closeSync, existsSync, openSync } from 'node:fs'
import { DatabaseSync, type SQLInputValue, type SQLOutputValue, type StatementSync } from 'node:sqlite'
import { createLogger } from '#core-model/logger'
import { migrate } from './schema.ts'

const logger = createLogger('server.database')

/** In the folder of the server's data. */
export const DATABASE_FILE = 'velmarch.db'
/** Holds the pages that thousands of devices ask for again and again. SQLite would keep 2 MiB. */
const CACHE_KIB = 128 * 1024

type Row = Record<string, SQLOutputValue>
type Effect = () => void

/** The server's only data file. Every call is synchronous, so that no other request sees half of a change. */
export class Database {
  readonly #sqlite: DatabaseSync
  readonly #statements = new Map<string, { statement: StatementSync; reads: boolean }>()
  /** The current transaction. */
  #current: { hasWritten: boolean; committed: Effect[]; ended: Effect[] } | undefined

  constructor(path: string) {
    keepPrivate(path)
    // An administrator's command may be writing.
    this.#sqlite = new DatabaseSync(path, { timeout: 5000 })
    // FULL syncs every commit to disk: a device deletes its pending change as soon as the server has acknowledged it.
    this.#sqlite.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON')
    this.#sqlite.exec(`PRAGMA cache_size = -${CACHE_KIB}`)
    migrate(this.#sqlite)
  }

  /** `Result` must match the selected columns: nothing checks it. */
  get<Result extends Row>(sql: string, ...values: SQLInputValue[]): Result | undefined {
    return this.#prepare(sql).get(...values) as Result | undefined
  }

  all<Result extends Row>(sql: string, ...values: SQLInputValue[]): Result[] {
    return this.#prepare(sql).all(...values) as Result[]
  }

  /** Reads row by row, until the caller stops. */
  iterate<Result extends Row>(sql: string, ...values: SQLInputValue[]): Iterable<Result> {
    return this.#prepare(sql).iterate(...values) as Iterable<Result>
  }

  /** Returns the number of changed rows. */
  run(sql: string, ...values: SQLInputValue[]): number {
    return Number(this.#prepare(sql).run(...values).changes)
  }

  /**
   * Rolled back if `body` throws. A nested call becomes part of the outer transaction. Begins with the first write: what
   * only reads needs none, since nothing else can run in between.
   */
  transaction<T>(body: () => T): T {
    if (this.#current) return body()
    const current = (this.#current = { hasWritten: false, committed: [] as Effect[], ended: [] as Effect[] })
    let due = current.ended
    try {
      const result = body()
      if (current.hasWritten) this.#sqlite.exec('COMMIT')
      due = [...current.committed, ...current.ended]
      return result
    } catch (error) {
      // SQLite rolls back some transactions by itself, for example if the disk is full.
      if (this.#sqlite.isTransaction) this.#sqlite.exec('ROLLBACK')
      throw error
    } finally {
      this.#current = undefined
      for (const effect of due) attempt(effect)
    }
  }

  /** Runs an effect, such as notifying other devices, only after the change is committed. */
  afterCommit(effect: Effect): void {
    if (this.#current) this.#current.committed.push(effect)
    else attempt(effect)
  }

  /** Runs an effect whether the transaction was committed or rolled back, such as logging a refusal. */
  afterEnd(effect: Effect): void {
    if (this.#current) this.#current.ended.push(effect)
    else attempt(effect)
  }

  close(): void {
    this.#sqlite.close()
  }

  #prepare(sql: string): StatementSync {
    let prepared = this.#statements.get(sql)
    if (!prepared)
      this.#statements.set(sql, (prepared = { statement: this.#sqlite.prepare(sql), reads: /^\s*SELECT\b/.test(sql) }))
    if (this.#current && !this.#current.hasWritten && !prepared.reads) {
      this.#sqlite.exec('BEGIN')
      this.#current.hasWritten = true
    }
    return prepared.statement
  }
}

/**
 * Closes the database to other users of the machine, even in a folder that is open to them. SQLite gives the files that
 * it makes beside it the same mode; some may be left from before.
 */
function keepPrivate(path: string): void {
  closeSync(openSync(path, 'a', 0o600))
  for (const file of [path, `${path}-wal`, `${path}-shm`]) if (existsSync(file)) chmodSync(file, 0o600)
}

function attempt(effect: Effect): void {
  try {
    effect()
  } catch (error) {
    // The change is stored and the caller is told so, whatever happens here.
    logger.error('an effect of a transaction failed', { error })
  }
}
