import { z } from 'zod'
import type { Store } from '#store/store'
import type { ValueName } from '#store/stored-names'
import { yieldIfOverdue } from '#store/time-slice'
import { KeyFile } from './key-file.ts'

/** What this device stores about the folder that it syncs with. */
export const FolderState = z.object({
  vaultId: z.string(),
  /** Encrypted by the store, and separate from the vault's keys, which the keys of an account would replace. */
  key: z.base64(),
  /** New each time that folder sync is turned on. */
  deviceId: z.string(),
  deviceName: z.string(),
  location: z.string(),
  /** The folder's path for display. */
  label: z.string(),
  /** The numbers of the next log segment and the next snapshot. */
  nextSeq: z.int(),
  nextSnap: z.int(),
  /** Segments written since the last snapshot. */
  looseSegments: z.int(),
  /** The highest hybrid clock value that was assigned or seen. */
  clock: z.int(),
  /** The last push, with the record id of each item. After an interruption the push is repeated with the same key. */
  push: z.object({ key: z.string(), records: z.record(z.string(), z.string()) }).nullable(),
  seenFile: z.string().nullable(),
  lastReadAt: z.number().nullable(),
  lastWriteAt: z.number().nullable(),
  /** The folder's key file, in case that it is lost. */
  keyFile: KeyFile.optional(),
  /** Since when something is missing that the folder had. */
  missingSince: z.number().nullable().optional(),
})
export type FolderState = z.infer<typeof FolderState>

const STATE = 'folderSync.state'

/** Undefined while folder sync is off. */
export const readState = async (store: Store): Promise<FolderState | undefined> =>
  FolderState.safeParse(await store.meta.get(STATE)).data

export const saveState = (store: Store, state: FolderState | null) => store.meta.set(STATE, state)

export interface KnownVersion {
  h: number
  /** This device wrote the version. */
  isOwn?: true
}
type Shard = Record<string, KnownVersion>

/**
 * The latest version of each item that this device received from the folder, or wrote to it. Split into 256 stored
 * values by the last two digits of the item id: otherwise a push of one item would write the versions of all.
 */
export class KnownVersions {
  readonly #store: Store
  readonly #shards = new Map<ValueName, Shard>()

  constructor(store: Store) {
    this.#store = store
  }

  async of(itemId: string): Promise<KnownVersion | undefined> {
    return (await this.#shardOf(shardKey(itemId)))[itemId]
  }

  /** The ids of the items whose version fulfils the condition. */
  async idsOf(isWanted: (itemId: string, version: KnownVersion) => boolean): Promise<string[]> {
    const ids: string[] = []
    for (let shard = 0; shard < 256; shard++) {
      await yieldIfOverdue()
      const versions = await this.#shardOf(shardKey(shard.toString(16).padStart(2, '0')))
      for (const [itemId, version] of Object.entries(versions)) if (isWanted(itemId, version)) ids.push(itemId)
    }
    return ids
  }

  /** To be called within a transaction. The cached values are dropped, because the transaction may still fail. */
  async set(inner: Store, versions: ReadonlyMap<string, KnownVersion>): Promise<void> {
    for (const [key, entries] of Map.groupBy(versions, ([itemId]) => shardKey(itemId))) {
      const shard = await readShard(inner, key)
      for (const [itemId, version] of entries) shard[itemId] = version
      await inner.meta.set(key, shard)
      this.#shards.delete(key)
    }
  }

  async clear(inner: Store): Promise<void> {
    for (let shard = 0; shard < 256; shard++) {
      const key = shardKey(shard.toString(16).padStart(2, '0'))
      if (Object.keys(await readShard(inner, key)).length > 0) await inner.meta.set(key, null)
    }
    this.#shards.clear()
  }

  async #shardOf(key: ValueName): Promise<Shard> {
    let shard = this.#shards.get(key)
    if (!shard) this.#shards.set(key, (shard = await readShard(this.#store, key)))
    return shard
  }
}

const shardKey = (itemId: string) => `folderSync.known.${itemId.slice(-2).toLowerCase()}` as const
const readShard = async (store: Store, key: ValueName): Promise<Shard> => ({ ...Object(await store.meta.get(key)) })
