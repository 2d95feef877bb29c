import { open } from 'node:fs/promises'

/**
 * Syncs the journal to disk on a thread of the pool: within a commit, SQLite would wait for the disk, which would block
 * every terminal. Calls during a flush share the next one.
 */
export function journalFlusher(databasePath: string): () => Promise<void> {
  let last: Promise<unknown> = Promise.resolve()
  let next: Promise<void> | undefined
  return () => {
    next ??= last.then(() => {
      next = undefined
      return flushFile(`${databasePath}-wal`)
    })
    // The callers handle a failure.
    last = next.catch(() => {})
    return next
  }
}

/**
 * Opens the journal, not the database: closing a second descriptor would release the process's locks on the file, and
 * SQLite has none on the journal.
 */
async function flushFile(path: string): Promise<void> {
  const file = await open(path, 'r+').catch((error: NodeJS.ErrnoException) => {
    // The database was closed, which removes the journal.
    if (error.code !== 'ENOENT') throw error
  })
  await file?.datasync().finally(() => file.close())
}
