import type { DatabaseSync } from 'node:sqlite'
import { Worker } from 'node:worker_threads'
import { createLogger } from '#core-model/logger'

const logger = createLogger('core-store:checkpoints')

const CHECKPOINT = `
  const { DatabaseSync } = require('node:sqlite')
  const database = new DatabaseSync(require('node:worker_threads').workerData)
  database.exec('PRAGMA wal_checkpoint(PASSIVE)')
  database.close()
`

/**
 * Writes the journal back into the database file now and then. SQLite would do it within some commit and wait there for
 * the disk, while every terminal stands still; a thread of its own may wait. Gives the way to stop.
 */
export function startCheckpoints(database: DatabaseSync, path: string, everyMs: number): () => Promise<void> {
  database.exec('PRAGMA wal_autocheckpoint = 0')
  const changes = database.prepare('SELECT total_changes() AS total')
  let written = changes.get()?.total
  /** One at a time, so that none is left with the file open after the stop. */
  let running: Promise<void> | undefined

  const timer = setInterval(() => {
    const total = changes.get()?.total
    if (running || total === written) return
    written = total
    running = new Promise<void>((resolve) => {
      const worker = new Worker(CHECKPOINT, { eval: true, workerData: path })
      worker.once('error', (error) => logger.warn('The journal was not written back; the next time will do', { error }))
      worker.once('exit', () => resolve())
    }).then(() => (running = undefined))
  }, everyMs)
  timer.unref()

  return async () => {
    clearInterval(timer)
    await running
  }
}
