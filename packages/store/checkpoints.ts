import { once } from 'node:events'
import type { DatabaseSync } from 'node:sqlite'
import { Worker } from 'node:worker_threads'
import { createLogger } from '#core-model/logger'
import type { SqlHandle } from './types.ts'

const logger = createLogger('core-store:checkpoints')

/** With less free space, the journal keeps its own, so that changes can still be saved on a full disk. */
const SPARE_BYTES = 100_000_000
/** What deleted data leaves free in the file for new data, so that it does not shrink and grow all the time. */
const REUSED_BYTES = 8_000_000
/** How much is removed from the file at once. Changes wait for it, for about 100 ms. */
const SHRINK_BYTES = 8_000_000
/** After so many intervals without a change, nobody should notice that changes wait for some seconds. */
const QUIET_INTERVALS = 4

const AUTO_VACUUM = { NONE: 0, INCREMENTAL: 2 }

const OPEN = `
  const { DatabaseSync } = require('node:sqlite')
  const path = require('node:worker_threads').workerData
  const { bavail, bsize } = require('node:fs').statfsSync(path)
  const freeOnDisk = bavail * bsize
  const database = new DatabaseSync(path)
  database.exec('PRAGMA synchronous = NORMAL')
  const read = (name) => Object.values(database.prepare('PRAGMA ' + name).get())[0]
`

/** Any write begins the new journal, so it stores the version that is already there. */
const JOBS = {
  copyJournal: "database.exec('PRAGMA wal_checkpoint(PASSIVE)')",
  restartJournal: `
    database.exec('PRAGMA wal_checkpoint(' + (freeOnDisk > ${SPARE_BYTES} ? 'TRUNCATE' : 'RESTART') + ')')
    database.exec('BEGIN IMMEDIATE; PRAGMA user_version = ' + read('user_version') + '; COMMIT')
  `,
  // What moves within the file goes through the journal, for which a full disk has little space.
  shrink: `
    const pages = Math.ceil(Math.min(${SHRINK_BYTES}, freeOnDisk / 2) / read('page_size'))
    database.exec('PRAGMA incremental_vacuum(' + Math.max(1, pages) + ')')
    if (freeOnDisk < ${SPARE_BYTES}) database.exec('PRAGMA wal_checkpoint(TRUNCATE)')
  `,
  // A copy of the data is first written to a temporary file, and then to the journal.
  rebuild: `
    const size = read('page_size') * (read('page_count') - read('freelist_count'))
    if (freeOnDisk > 2 * size + ${SPARE_BYTES}) database.exec('PRAGMA auto_vacuum = INCREMENTAL; VACUUM')
  `,
}

/**
 * Regularly writes the journal back into the database file, and gives the space of deleted data back to the disk. SQLite
 * would do the first within a commit and wait for the disk, which would block every terminal; a thread of its own may
 * wait. Returns a function that stops it.
 */
export function startCheckpoints(
  database: DatabaseSync,
  sql: SqlHandle,
  path: string,
  everyMs: number,
): () => Promise<void> {
  database.exec('PRAGMA wal_autocheckpoint = 0')
  const changes = database.prepare('SELECT total_changes() AS total')
  const countChanges = () => changes.get()?.total
  let written = countChanges()
  let quietIntervals = 0
  let isStopped = false
  /** One at a time, so that none still has the file open after the stop. */
  let running: Promise<void> | undefined

  async function writeBack(): Promise<void> {
    await run(path, 'copyJournal')
    if (!isStopped) await restartJournal()
  }

  /** Comes after the journal, because it needs space itself, and fails on a full disk. */
  async function shrink(): Promise<void> {
    let hasShrunk = false
    while (!isStopped && (await isLarge('INCREMENTAL'))) {
      await sql.transaction(() => run(path, 'shrink'))
      hasShrunk = true
    }
    if (hasShrunk && !isStopped) await writeBack()
  }

  /**
   * The journal restarts from its beginning only after all of it was written back, which never happens during steady
   * writes. So the short remainder is written while an empty transaction blocks the driver's queue without locking the
   * file. The restart belongs to the same thread, because a commit would wait for the disk: in its first write to the new
   * journal, and wherever it replaces a part of the old one that is no longer in memory.
   */
  function restartJournal(before?: keyof typeof JOBS): Promise<void> {
    return sql.transaction(async () => {
      if (before) await run(path, before)
      await run(path, 'restartJournal')
      written = countChanges()
    })
  }

  /** Files of earlier versions cannot shrink until they are written anew, which takes a second for each 100 MB. */
  async function rebuild(): Promise<void> {
    if ((await isLarge('NONE')) && !isStopped) await restartJournal('rebuild')
  }

  /** Whether so much of the file is free that it should shrink, and it can do that in this way. */
  async function isLarge(mode: keyof typeof AUTO_VACUUM): Promise<boolean> {
    const row = await sql.get<{ free: number; mode: number }>(
      'SELECT freelist_count * page_size AS free, auto_vacuum AS mode FROM pragma_freelist_count, pragma_page_size, pragma_auto_vacuum',
    )
    return row !== undefined && row.mode === AUTO_VACUUM[mode] && row.free > REUSED_BYTES
  }

  const timer = setInterval(() => {
    if (running) return
    const isQuiet = countChanges() === written
    quietIntervals = isQuiet ? quietIntervals + 1 : 0
    if (isQuiet && quietIntervals !== QUIET_INTERVALS) return
    running = (isQuiet ? rebuild() : writeBack().then(shrink))
      .catch((error: unknown) => logger.warn('the database was not tidied; the next time will do', { error }))
      .finally(() => (running = undefined))
  }, everyMs)
  timer.unref()

  return async () => {
    isStopped = true
    clearInterval(timer)
    await running
  }
}

async function run(path: string, job: keyof typeof JOBS): Promise<void> {
  const worker = new Worker(`${OPEN}${JOBS[job]}; database.close()`, { eval: true, workerData: path })
  // A failed one still has the file open for a moment.
  const ended = new Promise((resolve) => worker.once('exit', resolve))
  await once(worker, 'exit').finally(() => ended)
}
