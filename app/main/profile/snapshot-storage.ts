import { once } from 'node:events'
import { readdir, readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { internalError, unlessMissing } from '#core-model/errors'
import type { SnapshotStorage } from '#services/snapshots/folder'
import { throwTranslated } from '#store/driver'
import { replaceWhole, writeWhole } from '../disk/write-whole.ts'
import { fileStamp } from './paths.ts'

const KEPT_DATABASE_COPIES = 3

/** Recordings can take a gigabyte in each of the copies, so they are left out. */
const COPY = `
  const { DatabaseSync } = require('node:sqlite')
  const [path, copy] = require('node:worker_threads').workerData
  const original = new DatabaseSync(path)
  original.prepare('VACUUM INTO ?').run(copy)
  original.close()
  const database = new DatabaseSync(copy)
  const isRecordings = "type = 'table' AND name IN ('recordings', 'recording_chunks')"
  const tables = database.prepare('SELECT name FROM sqlite_master WHERE ' + isRecordings).all()
  for (const { name } of tables) database.exec('DELETE FROM ' + name)
  if (tables.length > 0) database.exec('VACUUM')
  database.close()
`

/** The files of a profile's snapshots folder. */
export class FileSnapshotStorage implements SnapshotStorage {
  readonly #folder: string

  constructor(folder: string) {
    this.#folder = folder
  }

  async list(): Promise<{ name: string; size: number }[]> {
    const files = []
    for (const name of (await unlessMissing(readdir(this.#folder))) ?? []) {
      // It may have been deleted since.
      const status = await stat(join(this.#folder, name)).catch(() => undefined)
      if (status?.isFile()) files.push({ name, size: status.size })
    }
    return files
  }

  async read(name: string): Promise<Uint8Array> {
    return readFile(this.#pathOf(name))
  }

  async write(name: string, bytes: Uint8Array): Promise<void> {
    await writeWhole(this.#pathOf(name), bytes)
  }

  async remove(name: string): Promise<void> {
    await rm(this.#pathOf(name), { force: true })
  }

  #pathOf(name: string): string {
    if (!/^[\w-][\w.-]*$/.test(name)) throw internalError('VALIDATION', 'Not a snapshot file name')
    return join(this.#folder, name)
  }
}

/**
 * Copies the database before a migration from schema version `from`, in a thread, since that takes a second for each 100
 * MB. Returns the path of the copy.
 */
export async function copyDatabaseAside(path: string, folder: string, from: number, now = Date.now()) {
  const name = `before-schema-${from}-${fileStamp(now)}.db`
  await replaceWhole(join(folder, name), async (_, temporary) => {
    await once(new Worker(COPY, { eval: true, workerData: [path, temporary] }), 'exit').catch(throwTranslated)
  })
  const others = (await readdir(folder)).filter((other) => other !== name && /^before-schema-.*\.db$/.test(other))
  // Numeric, or version 10 would sort before version 9.
  others.sort(new Intl.Collator('en', { numeric: true }).compare)
  for (const old of others.slice(0, 1 - KEPT_DATABASE_COPIES)) await rm(join(folder, old), { force: true })
  return join(folder, name)
}
