import { DatabaseSync, type SQLInputValue, type SQLOutputValue, type StatementSync } from 'node:sqlite'
import { createLogger } from '#core-model/logger'
import { migrate } from './schema.ts'

const logger = createLogger('server.database')

type Row = Record<string, SQLOutputValue>
type Effect = () => void

/** The server's one file. Every call is synchronous, so that no other request sees half of a change. */
export class Database {
  readonly #sqlite: DatabaseSync
  readonly #statements = new Map<string, StatementSync>()
  /** Of the transaction that runs. */
  #effects: { committed: Effect[]; ended: Effect[] } | undefined

  constructor(path: string) {
    this.#sqlite = new DatabaseSync(path)
    // FULL waits for the disk at every commit: a device forgets a change once the server has acknowledged it.
    this.#sqlite.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON')
    migrate(this.#sqlite)
  }

  /** The caller names the columns that it selects. */
  get<Result extends Row>(sql: string, ...values: SQLInputValue[]): Result | undefined {
    return this.#prepare(sql).get(...values) as Result | undefined
  }

  all<Result extends Row>(sql: string, ...values: SQLInputValue[]): Result[] {
    return this.#prepare(sql).all(...values) as Result[]
  }

  /** Reads row by row, for as long as the caller goes on. */
  iterate<Result extends Row>(sql: string, ...values: SQLInputValue[]): Iterable<Result> {
    return this.#prepare(sql).iterate(...values) as Iterable<Result>
  }

  /** Gives how many rows it changed. */
  run(sql: string, ...values: SQLInputValue[]): number {
    return Number(this.#prepare(sql).run(...values).changes)
  }

  /** Undone as a whole when the body fails. Within another it is part of that one. */
  transaction<T>(body: () => T): T {
    if (this.#effects) return body()
    const { committed, ended } = (this.#effects = { committed: [] as Effect[], ended: [] as Effect[] })
    let due = ended
    this.#sqlite.exec('BEGIN')
    try {
      const result = body()
      this.#sqlite.exec('COMMIT')
      due = [...committed, ...ended]
      return result
    } catch (error) {
      // SQLite undoes some by itself, as when the disk is full.
      if (this.#sqlite.isTransaction) this.#sqlite.exec('ROLLBACK')
      throw error
    } finally {
      this.#effects = undefined
      for (const effect of due) attempt(effect)
    }
  }

  /** What others are told, once it is true. */
  afterCommit(effect: Effect): void {
    if (this.#effects) this.#effects.committed.push(effect)
    else attempt(effect)
  }

  /** What holds whether or not the transaction does, such as the note of a refusal. */
  afterEnd(effect: Effect): void {
    if (this.#effects) this.#effects.ended.push(effect)
    else attempt(effect)
  }

  close(): void {
    this.#sqlite.close()
  }

  #prepare(sql: string): StatementSync {
    let statement = this.#statements.get(sql)
    if (!statement) this.#statements.set(sql, (statement = this.#sqlite.prepare(sql)))
    return statement
  }
}

function attempt(effect: Effect): void {
  try {
    effect()
  } catch (error) {
    // The change itself is stored, and its caller is told so.
    logger.error('an effect of a transaction failed', { error })
  }
}
