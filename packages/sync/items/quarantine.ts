import { z } from 'zod'
import type { SyncReport } from '#core-model/account/sync-records'
import type { VelmarchError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { ItemWire } from '#contract/api/sync'
import type { Store } from '#store/store'

const logger = createLogger('core-sync')

const QUARANTINE_PREFIX = 'sync.quarantine.'
const INDEX = `${QUARANTINE_PREFIX}index`
export const SYNC_ROLLBACK = 'SYNC_ROLLBACK'
/** The device has an item with this id in another vault. */
export const ID_TAKEN = 'SYNC_ID_TAKEN'

/** Ids are unique only within a vault. */
export interface ItemKey {
  id: string
  vaultId: string
}

/** An item from the server that this device cannot use, in its original form. */
const QuarantineEntry = z.object({ wire: ItemWire, error: z.string(), at: z.number() })
export type QuarantineEntry = z.infer<typeof QuarantineEntry>

/** Stores items from the server separately, instead of in their vault. */
export async function quarantine(
  store: Store,
  unusable: readonly { wire: ItemWire; failure: VelmarchError }[],
  now: number,
  report: SyncReport,
): Promise<void> {
  if (unusable.length === 0) return
  for (const { wire, failure } of unusable) {
    await store.meta.set(QUARANTINE_PREFIX + keyOf(wire), { wire, error: failure.code, at: now })
    logger.warn('SYNC_INVALID_ITEM', { itemId: wire.id, vaultId: wire.vaultId, error: failure.code })
  }
  const ids = new Set([...(await quarantineIndex(store)), ...unusable.map(({ wire }) => keyOf(wire))])
  await store.meta.set(INDEX, [...ids])
  report.quarantined += unusable.length
}

export async function clearQuarantine(store: Store, items: readonly ItemKey[]): Promise<void> {
  const index = await quarantineIndex(store)
  if (index.length === 0) return
  // An earlier version stored them under the item's id only.
  const cleared = new Set(items.flatMap((item) => [item.id, keyOf(item)])).intersection(new Set(index))
  await dropQuarantined(store, index, cleared)
}

export async function clearAllQuarantine(store: Store): Promise<void> {
  const index = await quarantineIndex(store)
  await dropQuarantined(store, index, new Set(index))
}

export async function quarantineIndex(store: Store): Promise<string[]> {
  return idList(await store.meta.get(INDEX))
}

export async function quarantined(store: Store): Promise<QuarantineEntry[]> {
  const entries = []
  for (const id of await quarantineIndex(store)) {
    const { data } = QuarantineEntry.safeParse(await store.meta.get(QUARANTINE_PREFIX + id))
    if (data) entries.push(data)
  }
  return entries
}

async function dropQuarantined(store: Store, index: readonly string[], dropped: ReadonlySet<string>): Promise<void> {
  if (dropped.size === 0) return
  const left = index.filter((key) => !dropped.has(key))
  await store.meta.set(INDEX, left)
  for (const key of dropped) await store.meta.set(QUARANTINE_PREFIX + key, null)
}

const keyOf = ({ id, vaultId }: ItemKey): string => `${vaultId}.${id}`

export const idList = (value: unknown): string[] => (Array.isArray(value) ? value.map(String) : [])
