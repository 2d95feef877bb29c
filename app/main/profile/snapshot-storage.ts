import { readdir, readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { unlessMissing } from '#core-model/errors'
import type { SnapshotStorage } from '#services/snapshots/folder'
import { validationError } from '#services/vault-rules'
import type { SqlHandle } from '#store/types'
import { replaceWhole, writeWhole } from '../disk/write-whole.ts'
import { fileStamp } from './paths.ts'

const KEPT_DATABASE_COPIES = 3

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
    if (!/^[\w-][\w.-]*$/.test(name)) throw validationError('Not a snapshot file name')
    return join(this.#folder, name)
  }
}

/** Copies the database before a migration from schema version `from`. Returns the path of the copy. */
export async function copyDatabaseAside(sql: SqlHandle, folder: string, from: number, now = Date.now()) {
  const name = `before-schema-${from}-${fileStamp(now)}.db`
  await replaceWhole(join(folder, name), async (_, temporary) => {
    await sql.run('VACUUM INTO ?', [temporary])
    await dropRecordings(sql, temporary)
  })
  const others = (await readdir(folder)).filter((other) => other !== name && /^before-schema-.*\.db$/.test(other))
  // Numeric, or version 10 would sort before version 9.
  others.sort(new Intl.Collator('en', { numeric: true }).compare)
  for (const old of others.slice(0, 1 - KEPT_DATABASE_COPIES)) await rm(join(folder, old), { force: true })
  return join(folder, name)
}

/** Recordings can take a gigabyte in each of the copies. */
async function dropRecordings(sql: SqlHandle, file: string): Promise<void> {
  await sql.run('ATTACH DATABASE ? AS aside', [file])
  try {
    const tables = await sql.all<{ name: string }>(
      "SELECT name FROM aside.sqlite_master WHERE type = 'table' AND name IN ('recordings', 'recording_chunks')",
    )
    for (const { name } of tables) await sql.exec(`DELETE FROM aside.${name}`)
    if (tables.length > 0) await sql.exec('VACUUM aside')
  } finally {
    await sql.exec('DETACH DATABASE aside')
  }
}
