import { AsyncLocalStorage } from 'node:async_hooks'
import { DatabaseSync, type StatementSync } from 'node:sqlite'
import { internalError, VelmarchError } from '#core-model/errors'
import { startCheckpoints } from './checkpoints.ts'
import { journalFlusher } from './flush.ts'
import { yieldIfOverdue } from './time-slice.ts'
import type { SqlDriver, SqlHandle, SqlRow, SqlValue } from './types.ts'

/** The top level, or one transaction. */
interface Scope {
  outer?: Scope
  open: boolean
}

export function openNodeSqlite(path: string, checkpointEveryMs = 30_000): SqlDriver {
  const database = translated(() => new DatabaseSync(path))
  try {
    // Committing a large batch copies page by page: with pages of twice the default size, it takes half the time. An
    // existing file keeps its page size.
    translated(() => database.exec('PRAGMA page_size = 8192'))
    // Lets the file shrink. An existing one is converted in a quiet moment.
    translated(() => database.exec('PRAGMA auto_vacuum = INCREMENTAL'))
    // Each write within a transaction has a savepoint, whose pages would otherwise go to a temporary file. That took a
    // sixth of the time of a large import.
    translated(() => database.exec('PRAGMA temp_store = MEMORY'))
    // NORMAL does not wait for the disk at each commit; `flush` does. A power failure never damages the file.
    translated(() => database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON'))
  } catch (error) {
    database.close()
    throw error
  }
  const driver = makeNodeSqliteDriver(database)
  const isInMemory = database.location() === null
  // A second connection reads beside a transaction that is open, or waits to begin.
  let reader: DatabaseSync | undefined
  let isClosing = false
  const stopCheckpoints = isInMemory ? undefined : startCheckpoints(database, driver, path, checkpointEveryMs)
  return {
    ...driver,
    flush: isInMemory ? async () => {} : journalFlusher(path),
    async peek<Row extends SqlRow>(sql: string, parameters: readonly SqlValue[] = []) {
      if (isInMemory || isClosing) return driver.get<Row>(sql, parameters)
      return translated(() => {
        reader ??= new DatabaseSync(path, { readOnly: true })
        return reader.prepare(sql).get(...parameters) as Row | undefined
      })
    },
    async close() {
      isClosing = true
      // Before the writer, which as the last connection empties the journal and removes it.
      reader?.close()
      reader = undefined
      await Promise.all([driver.close(), stopCheckpoints?.()])
    },
  }
}

function makeNodeSqliteDriver(database: DatabaseSync): Omit<SqlDriver, 'flush' | 'peek'> {
  const root: Scope = { open: true }
  const innermost = new AsyncLocalStorage<Scope>()
  const statements = new Map<string, StatementSync>()
  let savepoints = 0

  const driver = handleOf(root)
  return {
    ...driver,
    close() {
      if (!root.open) return Promise.resolve()
      root.open = false
      return driver.finished().then(() => database.close())
    },
  }

  function handleOf(scope: Scope): SqlHandle & { finished(): Promise<void> } {
    let last = Promise.resolve()

    // The code after an awaited call runs before the next call starts, so a cache that is updated there is never
    // outdated.
    function queue<T>(work: () => T | Promise<T>): Promise<T> {
      const refusal = refusalFor(scope)
      if (refusal) return Promise.reject(refusal)
      const result = last.then(() => yieldIfOverdue()?.then(work) ?? work())
      last = result.then(
        () => {},
        () => {},
      )
      return result
    }

    const prepared = <T>(sql: string, use: (statement: StatementSync) => T) =>
      queue(() =>
        translated(() => {
          const statement = statements.get(sql) ?? database.prepare(sql)
          statements.set(sql, statement)
          return use(statement)
        }),
      )

    return {
      exec: (sql) => queue(() => translated(() => database.exec(sql))),
      run: (sql, parameters = []) =>
        prepared(sql, (statement) => {
          const { changes, lastInsertRowid } = statement.run(...parameters)
          return { changes: Number(changes), lastInsertRowid: Number(lastInsertRowid) }
        }),
      all: <Row extends SqlRow>(sql: string, parameters: readonly SqlValue[] = []) =>
        prepared(sql, (statement) => statement.all(...parameters) as Row[]),
      get: <Row extends SqlRow>(sql: string, parameters: readonly SqlValue[] = []) =>
        prepared(sql, (statement) => statement.get(...parameters) as Row | undefined),
      transaction: (body) => queue(() => runTransaction(scope, body)),
      finished: () => last,
    }
  }

  async function runTransaction<T>(outer: Scope, body: (tx: SqlHandle) => Promise<T>): Promise<T> {
    const name = `velmarch_sp_${savepoints++}`
    const [begin, commit, rollback] =
      outer === root
        ? ['BEGIN', 'COMMIT', 'ROLLBACK']
        : [`SAVEPOINT ${name}`, `RELEASE ${name}`, `ROLLBACK TO ${name}; RELEASE ${name}`]
    const scope: Scope = { outer, open: true }
    const tx = handleOf(scope)
    translated(() => database.exec(begin))
    try {
      const result = await innermost.run(scope, () => body(tx))
      await tx.finished()
      // Committing thousands of rows takes long enough that other work should run next.
      await yieldIfOverdue()
      translated(() => database.exec(commit))
      await yieldIfOverdue()
      return result
    } catch (error) {
      await tx.finished()
      try {
        database.exec(rollback)
      } catch {
        // SQLite has already rolled back the whole transaction, for example because the disk is full.
      }
      throw error
    } finally {
      scope.open = false
    }
  }

  function refusalFor(scope: Scope): VelmarchError | undefined {
    if (!root.open && scope === root) return internalError('STORE_DRIVER_CLOSED', 'SqlDriver used after close()')
    if (scope !== root && !(scope.open && database.isTransaction))
      return internalError('STORE_TX_ENDED', 'The transaction has ended')
    for (let at = innermost.getStore(); at && at !== scope; at = at.outer)
      if (at.open)
        return internalError('STORE_TX_OUTER', 'Inside a transaction, use the handle that its body was given')
    return undefined
  }
}

/** SQLite's primary result codes, which explain why a database cannot be opened. */
const RESULT_CODES: Record<number, string> = {
  2: 'INTERNAL',
  3: 'PERM',
  4: 'ABORT',
  5: 'BUSY',
  6: 'LOCKED',
  7: 'NOMEM',
  8: 'READONLY',
  9: 'INTERRUPT',
  10: 'IOERR',
  11: 'CORRUPT',
  13: 'FULL',
  14: 'CANTOPEN',
  18: 'TOOBIG',
  19: 'CONSTRAINT',
  20: 'MISMATCH',
  21: 'MISUSE',
  26: 'NOTADB',
}

function translated<T>(call: () => T): T {
  try {
    return call()
  } catch (error) {
    return throwTranslated(error)
  }
}

/** Gives an error of SQLite the code by which others recognize it. */
export function throwTranslated(error: unknown): never {
  if (!(error instanceof Error && 'errcode' in error && typeof error.errcode === 'number')) throw error
  throw internalError(`SQLITE_${RESULT_CODES[error.errcode & 0xff] ?? 'ERROR'}`, error.message)
}
