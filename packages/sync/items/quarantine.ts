import { z } from 'zod'
import type { SyncReport } from '#core-model/account/sync-records'
import type { VelmarchError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import type { Vault } from '#core-model/records/entities'
import { VERSION } from '#core-model/version'
import { ItemWire } from '#contract/api/sync'
import type { Store } from '#store/store'
import type { EngineContext } from './context.ts'

const logger = createLogger('core-sync')

const QUARANTINE_PREFIX = 'sync.quarantine.'
const INDEX = `${QUARANTINE_PREFIX}index` as const
/** For each vault with items that were left out: what this device could read at that time. */
const LEFT_OUT = 'sync.leftOut'
/**
 * The total length of the items that are kept, which is as much as a server sends at once. Each sync reads them all, and
 * whoever may edit a vault can fill it with items that nobody can read.
 */
const MOST_KEPT_LENGTH = 8 * 1024 * 1024
export const SYNC_ROLLBACK = 'SYNC_ROLLBACK'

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
  { clock, session }: Pick<EngineContext, 'clock' | 'session'>,
  store: Store,
  unusable: readonly { wire: ItemWire; failure: VelmarchError }[],
  report: SyncReport,
): Promise<void> {
  if (unusable.length === 0) return
  const lengths = new Map((await quarantined(store)).map(({ wire }) => [keyOf(wire), lengthOf(wire)]))
  let keptLength = [...lengths.values()].reduce((sum, length) => sum + length, 0)
  const leftOut: Record<string, string> = {}
  for (const { wire, failure } of unusable) {
    const key = keyOf(wire)
    const added = lengthOf(wire) - (lengths.get(key) ?? 0)
    if (keptLength + added > MOST_KEPT_LENGTH) {
      leftOut[wire.vaultId] ??= await readableNow(session, wire.vaultId)
      continue
    }
    keptLength += added
    lengths.set(key, lengthOf(wire))
    await store.meta.set(`${QUARANTINE_PREFIX}${key}`, { wire, error: failure.code, at: clock() })
    logger.warn('SYNC_INVALID_ITEM', { itemId: wire.id, vaultId: wire.vaultId, error: failure.code })
  }
  await store.meta.set(INDEX, [...new Set([...(await quarantineIndex(store)), ...lengths.keys()])])
  if (Object.keys(leftOut).length > 0) {
    logger.warn('a vault has more items that cannot be read than are kept', { vaultIds: Object.keys(leftOut) })
    await store.meta.set(LEFT_OUT, { ...Object(await store.meta.get(LEFT_OUT)), ...leftOut })
  }
  report.quarantined += unusable.length
}

/** Reads vaults from the beginning if this device may now be able to read what was left out. */
export async function restartLeftOut(
  { session, store, write }: Pick<EngineContext, 'session' | 'store' | 'write'>,
  vaults: readonly Vault[],
): Promise<void> {
  const leftOut: Record<string, string> = Object(await store.meta.get(LEFT_OUT))
  for (const { id } of vaults) {
    if (leftOut[id] === undefined || leftOut[id] === (await readableNow(session, id))) continue
    delete leftOut[id]
    await write(async (inner) => {
      await inner.cursors.set(id, '0')
      await inner.meta.set(LEFT_OUT, leftOut)
    })
  }
}

/** Changes with a new key, and with a new version of the application. */
const readableNow = async (session: EngineContext['session'], vaultId: string): Promise<string> =>
  [VERSION, ...(await session.ring(vaultId)).keys()].join()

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
    const { data } = QuarantineEntry.safeParse(await store.meta.get(`${QUARANTINE_PREFIX}${id}`))
    if (data) entries.push(data)
  }
  return entries
}

async function dropQuarantined(store: Store, index: readonly string[], dropped: ReadonlySet<string>): Promise<void> {
  if (dropped.size === 0) return
  const left = index.filter((key) => !dropped.has(key))
  await store.meta.set(INDEX, left)
  for (const key of dropped) await store.meta.set(`${QUARANTINE_PREFIX}${key}`, null)
}

const lengthOf = ({ data }: ItemWire): number => data?.length ?? 0

const keyOf = ({ id, vaultId }: ItemKey): string => `${vaultId}.${id}`

export const idList = (value: unknown): string[] => (Array.isArray(value) ? value.map(String) : [])
