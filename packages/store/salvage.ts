import { constants, copyFileSync, existsSync, rmSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { createLogger } from '#core-model/logger'
import { internalError } from '#core-model/errors'
import { openNodeSqlite } from './driver.ts'
import { mendInnerPages, replaceFirstPage } from './mend-pages.ts'
import { runMigrations } from './schema.ts'
import type { SqlDriver, SqlHandle, SqlRow } from './types.ts'

const logger = createLogger('core-store')

/** They can take gigabytes. A damaged one is noticed when it is played, and damages nothing else. */
const UNCHECKED_TABLES = ['recording_chunks', 'log_chunks']
/** Of the repaired copy, beside the new file. */
const MENDED_SUFFIX = '.mended'
/** After as many numbers without a readable row, the rest of the table is given up. */
const MAX_GAP = 20_000

/**
 * Whether data was lost that a backup may still have. Kept until the person has read it. In the file's header, because
 * a damaged profile is repaired before its key is known.
 */
export const lossMark = (sql: SqlHandle) => ({
  async get(): Promise<boolean> {
    return (await sql.get<{ user_version: number }>('PRAGMA user_version'))?.user_version === 1
  },
  set: (isLost: boolean) => sql.exec(`PRAGMA user_version = ${Number(isLost)}`),
})

/**
 * Throws if the structure of the file is damaged. It would otherwise open, and fail at some later read. Takes 20 ms for
 * 20,000 records.
 */
export async function assertIntact(sql: SqlHandle): Promise<void> {
  for (const table of await tablesOf(sql)) {
    if (UNCHECKED_TABLES.includes(table)) continue
    const [found] = await sql.all<{ quick_check: string }>(`PRAGMA quick_check(${table})`)
    if (found && found.quick_check !== 'ok') throw internalError('SQLITE_CORRUPT', found.quick_check)
  }
}

/** Copies everything that can still be read from a damaged database to a new file, which must be empty. */
export async function salvage(from: string, to: string): Promise<void> {
  const target = openNodeSqlite(to)
  const mended = `${to}${MENDED_SUFFIX}`
  try {
    await runMigrations(target)
    // Moves the new tables from the journal into the file.
    await target.exec('PRAGMA wal_checkpoint(TRUNCATE)')
    const isMended = attempt(() => mend(from, mended, to)) !== undefined
    const copied = await copyReadable(isMended ? mended : from, target)
    await restoreVaults(target)
    await lossMark(target).set(true)
    await target.flush()
    logger.warn('a damaged database was repaired', { ...copied })
  } finally {
    await target.close()
    removeDatabase(mended)
  }
}

/** Copies the database with its journal, and repairs what hides rows that are still there. */
function mend(from: string, to: string, empty: string): true {
  removeDatabase(to)
  copyFileSync(from, to, constants.COPYFILE_FICLONE)
  if (existsSync(`${from}-wal`)) copyFileSync(`${from}-wal`, `${to}-wal`, constants.COPYFILE_FICLONE)
  if (!hasTables(to)) replaceFirstPage(to, empty)
  // Whoever closes a database last moves the journal into the file.
  hasTables(to)
  attempt(() => mendInnerPages(to))
  return true
}

function hasTables(path: string): boolean {
  const database = attempt(() => openDamaged(path, false))
  try {
    return attempt(() => database?.prepare('SELECT 1 FROM items, meta, outbox LIMIT 0').all()) !== undefined
  } finally {
    database?.close()
  }
}

function openDamaged(path: string, readOnly = true): DatabaseSync {
  const database = new DatabaseSync(path, { readOnly, defensive: false })
  // Otherwise SQLite reads nothing of a file that has lost its end.
  attempt(() => database.exec('PRAGMA writable_schema = ON'))
  return database
}

async function copyReadable(from: string, target: SqlDriver): Promise<Record<string, number>> {
  const copied: Record<string, number> = {}
  const source = attempt(() => openDamaged(from))
  try {
    for (const table of await tablesOf(target)) {
      // Without a cursor, the next sync reads the lost records again.
      if (table === 'sync_cursors') continue
      await target.transaction(async (tx) => {
        for (const row of readableRows(source, table)) {
          const columns = Object.keys(row)
          const places = columns.map(() => '?').join()
          await tx.run(`INSERT OR IGNORE INTO ${table} (${columns.join()}) VALUES (${places})`, Object.values(row))
          copied[table] = (copied[table] ?? 0) + 1
        }
      })
    }
  } finally {
    source?.close()
  }
  return copied
}

/**
 * Without its vault, no record can be seen. The person's own are those with settings; sync brings back those of teams.
 * They get a name once the profile's key is known.
 */
async function restoreVaults(sql: SqlHandle): Promise<void> {
  await sql.run(
    `INSERT OR IGNORE INTO vaults (id, kind, key_version, permission, enc)
     SELECT vault_id, 'local', coalesce((SELECT max(key_version) FROM vault_keys k WHERE k.vault_id = i.vault_id), 0),
       'owner', x''
     FROM items i WHERE deleted = 0 GROUP BY vault_id
     HAVING max(type = 'synced_settings') OR (SELECT count(DISTINCT vault_id) FROM items WHERE deleted = 0) = 1`,
  )
}

/** Reads row by row, because each read that touches a damaged page fails as a whole. */
function* readableRows(source: DatabaseSync | undefined, table: string): Generator<SqlRow> {
  const read = attempt(() => source?.prepare(`SELECT rowid AS at, * FROM ${table} NOT INDEXED WHERE rowid > ? LIMIT 1`))
  if (!read) return
  for (let at = -1, gap = 0; gap < MAX_GAP;) {
    const found = attempt(() => ({ row: read.get(at) as (SqlRow & { at: number }) | undefined }))
    if (found && !found.row) return
    // Of a page that is lost in part, SQLite returns the same row again and again.
    if (found?.row && found.row.at > at) {
      const { at: rowId, ...row } = found.row
      at = rowId
      gap = 0
      yield row
    } else {
      at++
      gap++
    }
  }
}

function removeDatabase(path: string): void {
  for (const suffix of ['', '-wal', '-shm']) rmSync(path + suffix, { force: true })
}

async function tablesOf(sql: SqlHandle): Promise<string[]> {
  const tables = await sql.all<{ name: string }>(
    "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'",
  )
  return tables.map(({ name }) => name)
}

function attempt<Value>(read: () => Value): Value | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}
