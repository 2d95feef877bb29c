import { chmodSync, copyFileSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { DATABASE_FILE } from './database.ts'
import { KEY_FILE } from './secrets.ts'

/** With one each night, there is time to notice that something is missing. */
const KEPT = 14
/** Times in UTC, so that the order by name is that of time in every time zone. A power cut leaves an unfinished one. */
const NAME = /^\d{4}-\d\d-\d\dT[\d.-]+Z(-unfinished)?$/

/**
 * Copies the server's data into a new folder, which can take the place of the data folder. The server may go on running.
 * Returns the path of the new folder.
 */
export function backUp(data: string, folder: string): string {
  const finished = join(folder, new Date().toISOString().replaceAll(':', '-'))
  const unfinished = `${finished}-unfinished`
  mkdirSync(unfinished, { recursive: true, mode: 0o700 })
  try {
    copyFileSync(join(data, KEY_FILE), join(unfinished, KEY_FILE))
    // Opened without migrating it: the running server may be of an older version.
    const database = new DatabaseSync(join(data, DATABASE_FILE), { timeout: 5000 })
    try {
      database.prepare('VACUUM INTO ?').run(join(unfinished, DATABASE_FILE))
    } finally {
      database.close()
    }
    chmodSync(join(unfinished, DATABASE_FILE), 0o600)
    renameSync(unfinished, finished)
  } catch (error) {
    rmSync(unfinished, { recursive: true })
    throw error
  }
  const old = readdirSync(folder)
    .filter((name) => NAME.test(name) && join(folder, name) !== finished)
    .toSorted()
  for (const name of old.slice(0, Math.max(0, old.length + 1 - KEPT))) rmSync(join(folder, name), { recursive: true })
  return finished
}
