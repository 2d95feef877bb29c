import { z } from 'zod'
import type { HeldDeletions, SyncReport } from '#core-model/account/sync-records'
import { EntityType, Id } from '#core-model/base'
import { HOUR_MS } from '#core-model/expiry'
import { isSharedVault } from '#core-model/records/approvals'
import { isEditable } from '#core-model/records/rights'
import { typesThat } from '#core-model/records/record-types'
import type { Store } from '#store/store'
import type { ValueName } from '#store/stored-names'
import type { StoredRecord } from '#store/types'
import type { EngineContext } from './context.ts'
import { deleteFromSync, itemWrite, queueOn } from './item-write.ts'
import { Marks } from './marks.ts'
import { movedAmong } from './moved.ts'
import { Deletion } from './versions.ts'

/** An item that the server has deleted and that is still on this device. */
export const PlannedDeletion = z.object({
  id: Id,
  vaultId: Id,
  type: EntityType,
  /** Of the deletion, or of the item if the server has lost that one. A later one means that the item was restored. */
  revision: z.number(),
  deletion: Deletion.optional(),
  deletedBy: Id.optional(),
})
export type PlannedDeletion = z.infer<typeof PlannedDeletion>

const HELD = 'sync.heldDeletions'
const PLANNED = 'sync.plannedDeletions'

const HOLD_ABOVE_ITEMS = 20
const HOLD_MIN_OF_TYPE = 5
const HOLD_ABOVE_SHARE = 0.5
/** Deletions within this time are counted together. */
const COUNTED_FOR_MS = HOUR_MS
const ROUTINE = typesThat('isRoutine')

type Counts = ReadonlyMap<string, number>

/** Whether this would delete so much that a person should decide. */
function exceedsHoldThreshold(planned: readonly { type: EntityType }[], live: Counts): boolean {
  const counted = planned.filter(({ type }) => !ROUTINE.has(type))
  const isMostOf = ([type, { length }]: [EntityType, unknown[]]) =>
    length >= HOLD_MIN_OF_TYPE && length > HOLD_ABOVE_SHARE * (live.get(type) ?? 0)
  return counted.length > HOLD_ABOVE_ITEMS || [...Map.groupBy(counted, ({ type }) => type)].some(isMostOf)
}

/** Splits deletions into those to apply now, and those that a person decides on. */
export function sortDeletions(
  planned: readonly PlannedDeletion[],
  live: Counts,
  isHolding: boolean,
  recent: readonly { type: EntityType }[] = [],
) {
  // Without its stored host key, a host would be trusted with any key. These deletions always wait.
  const others = planned.filter(({ type }) => !ROUTINE.has(type) && type !== 'known_host')
  const before = new Map(live)
  for (const { type } of recent) before.set(type, (before.get(type) ?? 0) + 1)
  const holdsAll = isHolding || exceedsHoldThreshold([...recent, ...others], before)
  const isHeld = ({ type }: PlannedDeletion) => !ROUTINE.has(type) && (holdsAll || type === 'known_host')
  return { applied: planned.filter((one) => !isHeld(one)), held: planned.filter(isHeld) }
}

/** Deletions that a pull has found. Stored, because no later page repeats them. */
export const plannedDeletions = (store: Store) => readDeletions(store, PLANNED)
export const planDeletions = (store: Store, planned: readonly PlannedDeletion[]) => store.meta.set(PLANNED, planned)

/** Deletions that wait for a person's decision. Those of items that have gone in another way, or are back, need none. */
export async function heldDeletions(store: Store): Promise<PlannedDeletion[]> {
  const held = await readDeletions(store, HELD)
  const items = await store.getItems(held.map(({ id }) => id))
  return held.filter((one) => items.has(one.id) && !isRestored(items.get(one.id), one))
}

/** Adds deletions, and drops those of items that the server has again, also if they wait for a person. */
export async function replanDeletions(
  store: Store,
  added: readonly PlannedDeletion[],
  returned: ReadonlySet<string>,
): Promise<void> {
  const replaced = returned.union(new Set(added.map(({ id }) => id)))
  const before = await plannedDeletions(store)
  const left = before.filter(({ id }) => !replaced.has(id))
  if (left.length < before.length || added.length > 0) await planDeletions(store, [...left, ...added])
  const held = await heldDeletions(store)
  const stillHeld = held.filter(({ id }) => !returned.has(id))
  if (stillHeld.length < held.length) await store.meta.set(HELD, stillHeld)
}

/** Applies the planned deletions, or holds them for a person. */
export async function settleDeletions(context: EngineContext, report: SyncReport): Promise<void> {
  const planned = await plannedDeletions(context.store)
  if (planned.length === 0) return
  const { session, clock } = context
  session.recentDeletions = session.recentDeletions.filter(({ at }) => at > clock() - COUNTED_FOR_MS)
  const isHolding = (await heldDeletions(context.store)).length > 0
  const live = await context.store.countItems()
  const moved = await movedAmong(context.store, planned)
  const lost = planned.filter(({ id }) => !moved.has(id))
  const sorted = sortDeletions(lost, live, isHolding, session.recentDeletions)
  // Who may only view a vault could not put back what others have deleted there. Host keys stay all the same.
  const viewed = await viewedVaults(context.store)
  const isDecided = ({ vaultId, type }: PlannedDeletion) => viewed.has(vaultId) && type !== 'known_host'
  const held = sorted.held.filter((one) => !isDecided(one))
  const applied = [...sorted.applied, ...sorted.held.filter(isDecided)]
  if (sorted.held.length > 0 && (!isHolding || held.length < sorted.held.length))
    await context.guard?.snapshot('sync-delete')
  report.pulled += await context.write(async (store) => {
    await planDeletions(store, held)
    return applyDeletions(context, store, [...applied, ...planned.filter(({ id }) => moved.has(id))])
  })
  session.recentDeletions.push(...sorted.applied.map(({ type }) => ({ type, at: clock() })))
  if (held.length === 0) return
  await context.write(async (store) => {
    const before = await heldDeletions(store)
    const known = new Set(before.map(({ id }) => id))
    await store.meta.set(HELD, [...before, ...held.filter(({ id }) => !known.has(id))])
    await planDeletions(store, [])
  })
}

export async function heldSummary(store: Store): Promise<HeldDeletions | undefined> {
  const held = await heldDeletions(store)
  if (held.length === 0) return undefined
  const live = await store.countItems()
  const byType = Map.groupBy(held, ({ type }) => type)
  const counts = [...byType].map(([type, { length }]) => [type, { remove: length, of: live.get(type) ?? 0 }])
  const vaultIds = [...new Set(held.map(({ vaultId }) => vaultId))]
  const deletedBy = [...new Set(held.flatMap((one) => one.deletedBy ?? []))]
  return { total: held.length, byType: Object.fromEntries(counts), vaultIds, deletedBy }
}

export async function resolveHeld(context: EngineContext, choice: 'apply' | 'keep'): Promise<void> {
  if ((await heldDeletions(context.store)).length === 0) return
  await context.write(async (store) => {
    const held = await heldDeletions(store)
    if (choice === 'apply') await applyDeletions(context, store, held)
    else await keepItems(store, held)
    await store.meta.set(HELD, [])
  })
  // The person has seen what is deleted, so earlier deletions no longer count.
  context.session.recentDeletions = []
}

/** Used when a vault moves to another server, which did not request these deletions. */
export async function forgetDeletions(store: Store, vaultId: string): Promise<void> {
  for (const key of [HELD, PLANNED] as const) {
    const deletions = await readDeletions(store, key)
    const left = deletions.filter((deletion) => deletion.vaultId !== vaultId)
    if (left.length < deletions.length) await store.meta.set(key, left)
  }
}

/** Sends items again that others have deleted, as edits of what was deleted. */
async function keepItems(store: Store, held: readonly PlannedDeletion[]): Promise<void> {
  const viewed = await viewedVaults(store)
  const items = await store.getItems(held.map(({ id }) => id))
  const marks = new Marks(store)
  const synced = []
  const kept = []
  for (const one of held) {
    const item = items.get(one.id)
    // The server takes nothing for a vault that may only be viewed.
    if (!item || item.localOnly || viewed.has(item.vaultId)) continue
    await marks.remove(one, one.deletion)
    synced.push({
      entity: (await store.getWhole(one.id))?.base ?? item,
      options: { fromSync: { revision: one.revision } },
    })
    // Another device may keep it too, and then edit it.
    kept.push({ ...item, updatedAt: item.updatedAt + 1 })
  }
  await marks.save()
  await store.putItems(synced)
  await queueOn(store, kept)
}

/** Returns the number of deleted items. An item with a local change stays, and the push resolves the conflict. */
async function applyDeletions(
  context: EngineContext,
  store: Store,
  deletions: readonly PlannedDeletion[],
): Promise<number> {
  const ids = deletions.map(({ id }) => id)
  const changed = await store.outbox.find(ids)
  const items = await store.getItems(ids)
  const due = deletions.filter((deletion) => !changed.has(deletion.id) && !isRestored(items.get(deletion.id), deletion))
  const write = itemWrite(context, store)
  await deleteFromSync(write, due)
  await write.marks.save()
  const shared = new Set((await store.listVaults()).filter(isSharedVault).map(({ id }) => id))
  for (const { id, type, vaultId, deletion } of due) {
    const moved = deletion?.movedTo && (await store.getItem(deletion.movedTo))
    if (!moved || moved.type !== type || moved.vaultId !== (deletion.movedToVaultId ?? moved.vaultId)) continue
    // Otherwise a teammate could have a running session reconnect to another machine, without the usual question.
    if (shared.has(vaultId) && shared.has(moved.vaultId)) store.rememberMove(id, moved.id)
    else store.noteMoves(new Map([[id, moved.id]]))
  }
  return due.length
}

/** Somebody may have restored the item while the deletion waited for a person. */
const isRestored = (item: StoredRecord | undefined, { revision }: PlannedDeletion): boolean =>
  (item?.revision ?? 0) > revision

async function viewedVaults(store: Store): Promise<ReadonlySet<string>> {
  return new Set((await store.listVaults()).flatMap((vault) => (isEditable(vault) ? [] : vault.id)))
}

async function readDeletions(store: Store, key: ValueName): Promise<PlannedDeletion[]> {
  return z
    .array(PlannedDeletion)
    .catch([])
    .parse((await store.meta.get(key)) ?? [])
}
