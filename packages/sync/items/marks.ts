import { isDeepStrictEqual } from 'node:util'
import type { Entity } from '#core-model/records/entities'
import type { Store } from '#store/store'
import type { ValueName } from '#store/stored-names'
import { yieldIfOverdue } from '#store/time-slice'
import type { EngineContext } from './context.ts'
import {
  type Deletion,
  loginOf,
  type Mark,
  markOf,
  nextVersion,
  relationOf,
  type Version,
  withSent,
} from './versions.ts'

type Item = Readonly<Pick<Entity, 'id' | 'vaultId'>>
type Shard = Record<string, Mark>

const BACKFILLED = 'sync.highWater.backfilled'
const UNANSWERED = 'sync.unanswered'

/**
 * The marks of all items. They are never deleted, so they are split into 256 stored values by the last two digits of
 * the item id, which are random: otherwise a push of one item would write megabytes. An instance is only valid within
 * the transaction of its store.
 */
export class Marks {
  readonly #store: Store
  readonly #shards = new Map<ValueName, Shard>()
  readonly #changed = new Set<ValueName>()
  #unanswered: Readonly<Record<string, Version>> | undefined

  constructor(store: Store) {
    this.#store = store
  }

  async of({ id, vaultId }: Item): Promise<Mark | undefined> {
    const mark = (await this.#shardOf(id))[id]
    return mark?.vaultId === undefined || mark.vaultId === vaultId ? mark : undefined
  }

  /** Called when a version was stored, or when the server has accepted it. */
  async note(item: Item, version: Version): Promise<void> {
    this.#set(await this.#shardOf(item.id), item.id, markOf(version, item.vaultId, await this.of(item)))
  }

  /** Called before the deletion of a version is sent that may or may not have arrived. */
  async noteSent(item: Item, sent: Version): Promise<void> {
    this.#set(await this.#shardOf(item.id), item.id, withSent(await this.of(item), sent, item.vaultId))
  }

  /**
   * The version to send. It follows what was sent before this device left an account or a folder: others may have that,
   * even if there was no answer.
   */
  async next(item: Item & Version, changeId: string): Promise<ReturnType<typeof nextVersion>> {
    const [known, sent] = [await this.of(item), await this.#unansweredOf(item)]
    if (!sent) return nextVersion(item, known, changeId)
    const isSent = sent.updatedAt === item.updatedAt
    const version = isSent ? { ...item, seq: Math.max(item.seq ?? 0, sent.seq ?? 0) } : item
    return nextVersion(version, withSent(known, sent), changeId)
  }

  /** The same for what was sent before this device left an account or a folder. */
  async noteUnanswered(items: readonly Item[]): Promise<void> {
    for (const item of items) {
      const sent = await this.#unansweredOf(item)
      if (sent) await this.noteSent(item, sent)
    }
  }

  /** Called when the item is deleted, here or elsewhere. */
  async remove(item: Item, deletion?: Deletion): Promise<void> {
    const known = await this.of(item)
    const found = await this.#store.getItem(item.id)
    const stored = found?.vaultId === item.vaultId ? found : undefined
    // Its deletion may arrive again.
    const login = stored || !known?.deleted ? loginOf(stored) : known.login
    // What has been deleted is the newest version that this device knows.
    if (deletion && relationOf(known, deletion) !== 'older') return this.note(item, { ...deletion, login })
    const mark = known ?? (stored && markOf(stored, item.vaultId))
    if (mark && !mark.deleted) this.#set(await this.#shardOf(item.id), item.id, { ...mark, deleted: true, login })
  }

  /**
   * Forgets versions that are known only by their number, which another source has assigned. Returns the ids of their
   * items.
   */
  async forgetNumbers(itemIds: readonly string[]): Promise<Set<string>> {
    const forgotten = new Set<string>()
    for (const itemId of itemIds) {
      const shard = await this.#shardOf(itemId)
      if (shard[itemId]?.past) continue
      forgotten.add(itemId)
      if (!shard[itemId]) continue
      delete shard[itemId]
      this.#changed.add(shardKey(itemId))
    }
    return forgotten
  }

  /**
   * Called when all items of a vault move to another one. What was deleted before must not come back there, even if
   * nobody has heard of the deletion.
   */
  async moveVault(from: string, to: string): Promise<void> {
    const deleted = (await this.#store.listSynced(from, { deleted: true })).map(({ id }) => ({ id, vaultId: from }))
    await this.noteUnanswered(deleted)
    for (const item of deleted) await this.remove(item)
    for (let number = 0; number < 256; number++) {
      const shard = await this.#shardOf(number.toString(16).padStart(2, '0'))
      for (const [itemId, mark] of Object.entries(shard))
        if (mark.vaultId === from) this.#set(shard, itemId, { ...mark, vaultId: to })
    }
    await this.#store.moveTombstones(from, to)
  }

  async save(): Promise<void> {
    for (const key of this.#changed) await this.#store.meta.set(key, this.#shards.get(key))
    this.#changed.clear()
  }

  async #unansweredOf({ id }: Item): Promise<Version | undefined> {
    this.#unanswered ??= await unansweredVersions(this.#store)
    return this.#unanswered[id]
  }

  #set(shard: Shard, itemId: string, mark: Mark): void {
    if (isDeepStrictEqual(shard[itemId], mark)) return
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

/** Called when this device leaves an account or a folder that has not answered yet. */
export async function keepUnanswered(store: Store, versions: Readonly<Record<string, Version>>): Promise<void> {
  if (Object.keys(versions).length > 0)
    await store.meta.set(UNANSWERED, { ...(await unansweredVersions(store)), ...versions })
}

const unansweredVersions = async (store: Store): Promise<Record<string, Version>> =>
  Object(await store.meta.get(UNANSWERED))

/** Creates marks, once, for items that were stored by an older version of the application. */
export async function backfillMarks({ store, write }: EngineContext): Promise<void> {
  if ((await store.meta.get(BACKFILLED)) === true) return
  await write(async (inner) => {
    const marks = new Marks(inner)
    for (const item of await inner.listItems())
      if (item.revision > 0 && !(await marks.of(item))) await marks.note(item, item)
    await marks.save()
    await inner.meta.set(BACKFILLED, true)
  })
}

const shardKey = (itemId: string) => `sync.highWater.${itemId.slice(-2)}` as const
