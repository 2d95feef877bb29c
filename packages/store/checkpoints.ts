import { once } from 'node:events'
import type { DatabaseSync } from 'node:sqlite'
import { Worker } from 'node:worker_threads'
import { createLogger } from '#core-model/logger'
import type { SqlHandle } from './types.ts'

const logger = createLogger('core-store:checkpoints')

const CHECKPOINT = `
  const { DatabaseSync } = require('node:sqlite')
  const database = new DatabaseSync(require('node:worker_threads').workerData)
  database.exec('PRAGMA wal_checkpoint(PASSIVE)')
  database.close()
`

/**
 * Writes the journal back into the database file now and then. SQLite would do it within some commit and wait there for
 * the disk, while every terminal stands still; a thread of its own may wait. Returns the function that stops it.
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
  /** One at a time, so that none is left with the file open after the stop. */
  let running: Promise<void> | undefined

  async function writeBack(): Promise<void> {
    written = countChanges()
    await checkpoint(path)
    // The journal starts over only when all of it is written back, which steady writes never allow. So for the small
    // rest they wait: an empty transaction holds the driver's queue, and no lock.
    if (!isStopped && countChanges() !== written) await sql.transaction(() => checkpoint(path))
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

async function checkpoint(path: string): Promise<void> {
  await once(new Worker(CHECKPOINT, { eval: true, workerData: path }), 'exit')
}
