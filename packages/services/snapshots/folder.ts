import { errorWithText } from '#core-model/error-text'
import type { SnapshotView } from '#contract/ipc/views/data'
import { fromUtf8, utf8 } from '#core-model/bytes'
import { createLogger } from '#core-model/logger'
import { encodeFile, fileNameOf, isSnapshotName, parseFile, type SnapshotFile, summaryOf } from './file.ts'

export const logger = createLogger('core-services.snapshots')

const APP_VERSION_FILE = 'app-version.json'

export interface SnapshotStorage {
  list(): Promise<{ name: string; size: number }[]>
  read(name: string): Promise<Uint8Array>
  /** Writes the file completely or not at all. An interrupted write leaves a file that ends in ".tmp". */
  write(name: string, bytes: Uint8Array): Promise<void>
  /** Does nothing if the file does not exist. */
  remove(name: string): Promise<void>
}

export type ListedSnapshot = SnapshotView & { name: string }

/** Manages the files in a profile's snapshot folder, without decrypting them. */
export class SnapshotFolder {
  readonly #storage: SnapshotStorage
  /** Cached by name, because the folder may contain 200 MiB and is listed every hour. */
  #known = new Map<string, ListedSnapshot>()

  constructor(storage: SnapshotStorage) {
    this.#storage = storage
  }

  /** Newest first. Files that cannot be read are left alone. */
  async list(): Promise<ListedSnapshot[]> {
    const listed: ListedSnapshot[] = []
    for (const { name, size } of (await this.#storage.list()).filter((file) => isSnapshotName(file.name)))
      try {
        const known = this.#known.get(name)
        listed.push(known?.size === size ? known : { ...summaryOf(await this.read(name), size), name })
      } catch (error) {
        logger.warn('a snapshot file could not be read', { name, error })
      }
    this.#known = new Map(listed.map((snapshot) => [snapshot.name, snapshot]))
    // Ids increase with time, even within a millisecond.
    return listed.sort((a, b) => b.createdAt - a.createdAt || (a.id < b.id ? 1 : -1))
  }

  async find(id: string): Promise<ListedSnapshot> {
    const found = (await this.list()).find((snapshot) => snapshot.id === id)
    if (!found) throw notFound()
    return found
  }

  async read(name: string): Promise<SnapshotFile> {
    return parseFile(await this.#storage.read(name))
  }

  async write(file: SnapshotFile, name = fileNameOf(file)): Promise<SnapshotView> {
    const bytes = await encodeFile(file)
    await this.#storage.write(name, bytes)
    const summary = summaryOf(file, bytes.length)
    this.#known.set(name, { ...summary, name })
    return summary
  }

  remove(name: string): Promise<void> {
    return this.#storage.remove(name)
  }

  async removeUnfinished(): Promise<void> {
    const unfinished = (await this.#storage.list()).filter(({ name }) => name.endsWith('.tmp'))
    // Files that remain only take up space, until the next start.
    await Promise.allSettled(unfinished.map(({ name }) => this.remove(name)))
  }

  /** The version of the application that last opened the profile. Null if the file is missing or damaged. */
  async recordedVersion(): Promise<string | null> {
    const read = async (): Promise<unknown> => JSON.parse(fromUtf8(await this.#storage.read(APP_VERSION_FILE))).version
    const version = await read().catch(() => null)
    return typeof version === 'string' ? version : null
  }

  recordVersion(version: string): Promise<void> {
    return this.#storage.write(APP_VERSION_FILE, utf8(JSON.stringify({ version })))
  }
}

export const notFound = () => errorWithText('NOT_FOUND_snapshot')
