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
    await store.meta.set(QUARANTINE_PREFIX + wire.id, { wire, error: failure.code, at: now })
    logger.warn('SYNC_INVALID_ITEM', { itemId: wire.id, vaultId: wire.vaultId, error: failure.code })
  }
  const ids = new Set([...(await quarantineIndex(store)), ...unusable.map(({ wire }) => wire.id)])
  await store.meta.set(INDEX, [...ids])
  report.quarantined += unusable.length
}

export async function clearQuarantine(store: Store, itemIds: readonly string[]): Promise<void> {
  const index = await quarantineIndex(store)
  const cleared = new Set(itemIds).intersection(new Set(index))
  if (cleared.size === 0) return
  const left = index.filter((id) => !cleared.has(id))
  await store.meta.set(INDEX, left)
  for (const id of cleared) await store.meta.set(QUARANTINE_PREFIX + id, null)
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

export const idList = (value: unknown): string[] => (Array.isArray(value) ? value.map(String) : [])
