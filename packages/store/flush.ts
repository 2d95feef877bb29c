import { open } from 'node:fs/promises'

/**
 * Flushes the journal on a thread of the pool: within a commit, SQLite would wait for the disk while every terminal
 * stands still. Whoever comes while one flush runs shares the next.
 */
export function journalFlusher(databasePath: string): () => Promise<void> {
  let last: Promise<unknown> = Promise.resolve()
  let next: Promise<void> | undefined
  return () => {
    next ??= last.then(() => {
      next = undefined
      return flushFile(`${databasePath}-wal`)
    })
    // Its callers hear of a failure.
    last = next.catch(() => {})
    return next
  }
}

/** Closing a second descriptor drops the locks that the process holds on a file. SQLite holds none on the journal. */
async function flushFile(path: string): Promise<void> {
  const file = await open(path, 'r+').catch((error: NodeJS.ErrnoException) => {
    // The database has closed, and taken the journal in.
    if (error.code !== 'ENOENT') throw error
  })
  await file?.datasync().finally(() => file.close())
}
