import { once } from 'node:events'
import type { DatabaseSync } from 'node:sqlite'
import { Worker } from 'node:worker_threads'
import { createLogger } from '#core-model/logger'
import type { SqlHandle } from './types.ts'

const logger = createLogger('core-store:checkpoints')

/** With less free space, the journal keeps its own, so that changes can still be saved on a full disk. */
const SPARE_BYTES = 100_000_000

/** Any write begins the new journal, so it stores the version that is already there. */
const CHECKPOINT = `
  const { DatabaseSync } = require('node:sqlite')
  const { path, thenRestart } = require('node:worker_threads').workerData
  const { bavail, bsize } = require('node:fs').statfsSync(path)
  const database = new DatabaseSync(path)
  const mode = !thenRestart ? 'PASSIVE' : bavail * bsize > ${SPARE_BYTES} ? 'TRUNCATE' : 'RESTART'
  database.exec('PRAGMA synchronous = NORMAL; PRAGMA wal_checkpoint(' + mode + ')')
  if (thenRestart) {
    database.exec('BEGIN IMMEDIATE')
    const { user_version } = database.prepare('PRAGMA user_version').get()
    database.exec('PRAGMA user_version = ' + user_version + '; COMMIT')
  }
  database.close()
`

/**
 * Regularly writes the journal back into the database file. SQLite would do that within a commit and wait for the disk,
 * which would block every terminal; a thread of its own may wait. Returns a function that stops it.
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
  let isStopped = false
  /** One at a time, so that none still has the file open after the stop. */
  let running: Promise<void> | undefined

  async function writeBack(): Promise<void> {
    await checkpoint(path)
    // The journal restarts from its beginning only after all of it was written back, which never happens during steady
    // writes. So the short remainder is written while an empty transaction blocks the driver's queue without locking
    // the file. The restart belongs to the same thread, because a commit would wait for the disk: in its first write to
    // the new journal, and wherever it replaces a part of the old one that is no longer in memory.
    if (isStopped) return
    await sql.transaction(async () => {
      await checkpoint(path, true)
      written = countChanges()
    })
  }

  const timer = setInterval(() => {
    if (running || countChanges() === written) return
    running = writeBack()
      .catch((error: unknown) => logger.warn('The journal was not written back; the next time will do', { error }))
      .finally(() => (running = undefined))
  }, everyMs)
  timer.unref()

  return async () => {
    isStopped = true
    clearInterval(timer)
    await running
  }
}

async function checkpoint(path: string, thenRestart = false): Promise<void> {
  const worker = new Worker(CHECKPOINT, { eval: true, workerData: { path, thenRestart } })
  // A failed one still has the file open for a moment.
  const ended = new Promise((resolve) => worker.once('exit', resolve))
  await once(worker, 'exit').finally(() => ended)
}
