import { errorWithText } from '#core-model/error-text'
import { isDeepStrictEqual } from 'node:util'
import { createLogger } from '#core-model/logger'
import type { ConflictPolicy } from '#rpc/types'
import { toErrorData } from '../connect/errors.ts'
import type { SessionDeps } from '../connect/ports.ts'

export const UNFINISHED_META = 'xfer.unfinished'

const logger = createLogger('session-services:transfer')

/** One end of a transfer, in a form that remains valid after its channel has closed. */
export type Place = { kind: 'local' } | HostPlace
export interface HostPlace {
  kind: 'host'
  hostId: string
  /** See `routeOf`. Missing in entries of earlier versions. */
  route?: string
  asRoot?: true | undefined
}

export interface UnfinishedEntry {
  /** The mark of the transfer, which is in the names of all that it has begun. */
  id: string
  at: number
  /** See "xfer.progress". Missing in entries of earlier versions. */
  since?: number | undefined
  src: { place: Place; paths: string[] }
  dst: { place: Place; dir: string }
  conflict: ConflictPolicy
  /** What it wrote elsewhere: see "xfer.progress". */
  elsewhere?: string[] | undefined
  /** Cancelled while its host could not be reached. What is left there is deleted as soon as it can. */
  isGivenUp?: boolean | undefined
  /** Of a transfer by an earlier version, which had no mark. */
  partPath?: string
  bytesDone: number
  totalBytes: number
}

/** The stored list of all transfers that have not come to their end. */
export class UnfinishedList {
  /** Never rejects. */
  readonly read: Promise<void>
  readonly #meta: SessionDeps['meta']
  #entries: UnfinishedEntry[] = []
  #saving: Promise<void> = Promise.resolve()

  constructor(meta: SessionDeps['meta']) {
    this.#meta = meta
    this.read = this.#read()
  }

  /** In the order in which they were added. */
  get entries(): readonly UnfinishedEntry[] {
    return this.#entries
  }

  /** Resolves when all changes so far are saved, or saving them has failed. */
  get saved(): Promise<void> {
    return this.#saving
  }

  async get(id: string): Promise<UnfinishedEntry> {
    await this.read
    const entry = this.#entries.find((other) => other.id === id)
    if (!entry) throw errorWithText('NOT_FOUND_record', { id })
    return entry
  }

  put(entry: UnfinishedEntry): void {
    this.#entries = merged(this.#entries, [entry])
    this.#save()
  }

  forget(id: string): void {
    if (!this.#entries.some((entry) => entry.id === id)) return
    this.#entries = this.#entries.filter((entry) => entry.id !== id)
    this.#save()
  }

  /** Hosts have moved to another vault. */
  follow(newIds: ReadonlyMap<string, string>): void {
    const follow = (place: Place): Place =>
      place.kind === 'host' ? { ...place, hostId: newIds.get(place.hostId) ?? place.hostId } : place
    const followed = this.#entries.map((entry) => ({
      ...entry,
      src: { ...entry.src, place: follow(entry.src.place) },
      dst: { ...entry.dst, place: follow(entry.dst.place) },
    }))
    if (isDeepStrictEqual(followed, this.#entries)) return
    this.#entries = followed
    this.#save()
  }

  async #read(): Promise<void> {
    try {
      const saved = await this.#meta.get(UNFINISHED_META)
      if (Array.isArray(saved)) this.#entries = merged(saved, this.#entries)
    } catch (error) {
      logger.warn('reading the unfinished transfers failed', { error: toErrorData(error) })
    }
  }

  /** Waits until the saved list has been read, because it would be overwritten. */
  #save(): void {
    this.#saving = Promise.all([this.read, this.#saving])
      .then(() => this.#meta.set(UNFINISHED_META, this.#entries))
      .catch((error: unknown) => logger.warn('saving the unfinished transfers failed', { error: toErrorData(error) }))
  }
}

export function isSamePlace(one: Place, other: Place | undefined): boolean {
  if (one.kind === 'local' || other?.kind !== 'host') return one.kind === other?.kind
  if (one.hostId !== other.hostId || one.asRoot !== other.asRoot) return false
  return (one.route ?? other.route) === (other.route ?? one.route)
}

/** An entry that changes keeps its place: several transfers report their part files in any order. */
function merged(older: readonly UnfinishedEntry[], newer: readonly UnfinishedEntry[]): UnfinishedEntry[] {
  return [...new Map([...older, ...newer].map((entry) => [entry.id, entry])).values()]
}
