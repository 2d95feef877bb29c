import type { Entity } from '#core-model/records/entities'
import type { Store } from '#store/store'
import { yieldIfOverdue } from '#store/time-slice'
import type { EngineContext } from './context.ts'

/** The newest version of an item that this device has seen, so that no server can restore an older one. */
export interface Mark {
  at: number
  seq?: number
  /** The item was deleted after this version. */
  deleted?: true
}
type Version = Readonly<Pick<Entity, 'id' | 'updatedAt' | 'seq'>>
type Shard = Record<string, Mark>

const BACKFILLED = 'sync.highWater.backfilled'

/**
 * The marks of all items. They are never deleted, so they are split into 256 stored values by the last two digits of
 * the item id, which are random: otherwise a push of one item would write megabytes. An instance is only valid within
 * the transaction of its store.
 */
export class Marks {
  readonly #store: Store
  readonly #shards = new Map<string, Shard>()
  readonly #changed = new Set<string>()

  constructor(store: Store) {
    this.#store = store
  }

  async of(itemId: string): Promise<Mark | undefined> {
    return (await this.#shardOf(itemId))[itemId]
  }

  /** Called when a version was stored or pushed. */
  async raise({ id, updatedAt, seq }: Version): Promise<void> {
    const mark = await this.of(id)
    const highest = Math.max(mark?.seq ?? -1, seq ?? -1)
    const staysDeleted = mark?.deleted && !isNewer({ updatedAt, seq }, mark)
    await this.#set(id, {
      at: Math.max(mark?.at ?? 0, updatedAt),
      ...(highest >= 0 && { seq: highest }),
      ...(staysDeleted && { deleted: true }),
    })
  }

  /** Called before sync deletes the item. */
  async remove(itemId: string): Promise<void> {
    const mark = (await this.of(itemId)) ?? markOf(await this.#store.getItem(itemId))
    if (mark && !mark.deleted) await this.#set(itemId, { ...mark, deleted: true })
  }

  /** Forgets the marks of items whose versions were numbered by another source. */
  async forget(itemIds: readonly string[]): Promise<void> {
    for (const itemId of itemIds) {
      delete (await this.#shardOf(itemId))[itemId]
      this.#changed.add(shardKey(itemId))
    }
  }

  async save(): Promise<void> {
    for (const key of this.#changed) await this.#store.meta.set(key, this.#shards.get(key))
    this.#changed.clear()
  }

  async #set(itemId: string, mark: Mark): Promise<void> {
    const shard = await this.#shardOf(itemId)
    const known = shard[itemId]
    if (known?.at === mark.at && known.seq === mark.seq && known.deleted === mark.deleted) return
    shard[itemId] = mark
    this.#changed.add(shardKey(itemId))
  }

  async #shardOf(itemId: string): Promise<Shard> {
    // Nearly all of thousands of lookups are answered from memory, so nothing else would yield to the event loop.
    const pause = yieldIfOverdue()
    if (pause) await pause
    const key = shardKey(itemId)
    const known = this.#shards.get(key)
    if (known) return known
    const shard: Shard = Object(await this.#store.meta.get(key))
    this.#shards.set(key, shard)
    return shard
  }
}

/** Creates marks, once, for items that were stored by an older version of the application. */
export async function backfillMarks({ store, write }: EngineContext): Promise<void> {
  if ((await store.meta.get(BACKFILLED)) === true) return
  await write(async (inner) => {
    const marks = new Marks(inner)
    for (const item of await inner.listItems()) await marks.raise(item)
    await marks.save()
    await inner.meta.set(BACKFILLED, true)
  })
}

/** Whether the server's version is older than the stored one. */
export function isRollback(held: Version, served: Version): boolean {
  return served.seq === undefined ? served.updatedAt < held.updatedAt : held.seq !== undefined && served.seq < held.seq
}

export function isBelowMark(mark: Mark | undefined, served: Version): boolean {
  if (!mark) return false
  if (served.seq !== undefined) {
    if (mark.seq === undefined) return false
    return mark.deleted ? served.seq <= mark.seq : served.seq < mark.seq
  }
  return mark.deleted ? served.updatedAt <= mark.at : served.updatedAt < mark.at
}

/** Added after a deletion, because other devices may have written versions that this device never saw. */
const UNSEEN_VERSIONS = 1000

/**
 * The number for the next version: higher than any that this device has seen. An unchanged item that is sent again
 * keeps its number, as it could otherwise replace a newer version on another device.
 */
export function nextSeq(item: Version, mark: Mark | undefined): number {
  if (mark && !mark.deleted && item.seq !== undefined && item.seq === mark.seq && item.updatedAt === mark.at)
    return item.seq
  return Math.max(item.seq ?? 0, mark?.seq ?? 0) + (mark?.deleted ? UNSEEN_VERSIONS : 1)
}

function isNewer({ updatedAt, seq }: Pick<Version, 'updatedAt' | 'seq'>, mark: Mark): boolean {
  return seq !== undefined && mark.seq !== undefined ? seq > mark.seq : updatedAt > mark.at
}

function markOf(item: Version | undefined): Mark | undefined {
  return item && { at: item.updatedAt, ...(item.seq !== undefined && { seq: item.seq }) }
}

const shardKey = (itemId: string): string => `sync.highWater.${itemId.slice(-2)}`
