import { setImmediate as nextTurn } from 'node:timers/promises'
import type { SyncReport } from '#core-model/account/sync-records'
import { EntityType } from '#core-model/base'
import { VelmarchError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import type { Entity, Vault } from '#core-model/records/entities'
import type { ItemWire, SyncPullResponse } from '#contract/api/sync'
import type { Store } from '#store/store'
import type { StoredRecord } from '#store/types'
import { serverDetails, toVelmarchError } from '../client/errors.ts'
import { isSameWriting } from './conflicts.ts'
import type { EngineContext } from './context.ts'
import { hasWithheldEdit } from './credentials.ts'
import { type PlannedDeletion, planDeletions, plannedDeletions, settleDeletions, unhold } from './held.ts'
import { deleteFromSync, itemWrite, putFromServer, queueOn, type ServedVersion } from './item-write.ts'
import { changedKeyInUse, KeyAges, noteKeyInUse } from './key-age.ts'
import { backfillMarks } from './marks.ts'
import { assertOwnIds, claimAgain } from './original-ids.ts'
import {
  clearQuarantine,
  idList,
  type ItemKey,
  quarantine,
  quarantined,
  restartLeftOut,
  SYNC_ROLLBACK,
} from './quarantine.ts'
import { mayAdd, queueLost, restartMovedVaults } from './source.ts'
import { type Deletion, type Mark, markOf, relationOf } from './versions.ts'
import { decodeDeletion, decodeWire, type ServedItem, SYNC_WITHHELD, versionOf } from './wire.ts'

const logger = createLogger('core-sync:pull')

const FROM_THE_BEGINNING = '0'
/** Ends a run if the server always claims to have more. */
const MAX_REQUESTS = 10_000

/** The progress of reading one vault. */
interface VaultRead {
  vault: Vault
  cursor: string
  /**
   * While a vault is read from the beginning: items that existed before and that the server has not sent yet. Those
   * that remain at the end no longer exist on the server. Saved with the cursor, so that an interrupted read can
   * continue.
   */
  unseen: Set<string> | undefined
}

/** An item from the server, after decryption. */
type Served = { wire: ItemWire } & (ServedItem | { failure: VelmarchError } | { deletion: Deletion | undefined })

/** Reads the changes of all open vaults. Skips items with a local change: their push resolves the conflict. */
export async function pull(context: EngineContext, report: SyncReport): Promise<void> {
  const vaults = await context.openVaults()
  if (vaults.length === 0) return
  await backfillMarks(context)
  await restartMovedVaults(context, vaults)
  await restartLeftOut(context, vaults)
  const reads = new Map<string, VaultRead>()
  for (const vault of vaults) reads.set(vault.id, await beginRead(context.store, vault))

  for (let request = 0; request < MAX_REQUESTS; request++) {
    const page = await nextPage(context, reads)
    if (!page) continue
    if (page.items.length > 0) await secureProfile(context)
    await storePage(context, reads, page, report)
    if (!page.hasMore) break
  }
  // A full read also finds deletions without receiving any item.
  if ((await plannedDeletions(context.store)).length > 0) await secureProfile(context)
  if (report.skippedUnknown)
    logger.info('skipped items of types this version does not know', { count: report.skippedUnknown })
  await settleDeletions(context, report)
}

/** Tries again to decrypt quarantined items, since their key may have arrived. Older versions stay refused. */
export async function retryQuarantine(context: EngineContext, report: SyncReport): Promise<void> {
  const entries = await quarantined(context.store)
  if (entries.length === 0) return
  const vaults = vaultMap(await context.openVaults())
  const kept = entries.flatMap(({ wire, error }) => (error !== SYNC_ROLLBACK && vaults.has(wire.vaultId) ? wire : []))
  if (kept.length === 0) return
  const outdated: ItemKey[] = []
  const wires: ItemWire[] = []
  for (const [at, wire] of (await claimAgain(context, kept)).entries()) {
    const local = await context.store.getItem(wire.id)
    const isOutdated = local !== undefined && local.revision >= Number(wire.revision)
    if (!isOutdated) wires.push(wire)
    if (isOutdated || wire.id !== kept[at]!.id) outdated.push(kept[at]!)
  }
  const served = await openServed(context, vaults, wires, report)
  const again = { ...report, pulled: 0 }
  await context.write(async (store) => {
    await applyServed(context, store, vaults, served, again)
    await clearQuarantine(store, outdated)
  })
  report.pulled += again.pulled
}

async function beginRead(store: Store, vault: Vault): Promise<VaultRead> {
  const cursor = (await store.cursors.get(vault.id)) ?? FROM_THE_BEGINNING
  if (cursor === FROM_THE_BEGINNING) return fromBeginning(store, vault)
  const unseen = idList(await store.meta.get(unseenKey(vault.id)))
  return { vault, cursor, unseen: unseen.length > 0 ? new Set(unseen) : undefined }
}

async function fromBeginning(store: Store, vault: Vault): Promise<VaultRead> {
  return { vault, cursor: FROM_THE_BEGINNING, unseen: new Set((await store.listSynced(vault.id)).map(({ id }) => id)) }
}

/** Undefined if vaults have to be read again from the beginning. */
async function nextPage(
  { api, store, pullLimit }: EngineContext,
  reads: Map<string, VaultRead>,
): Promise<SyncPullResponse | undefined> {
  const cursors = Object.fromEntries([...reads].map(([id, { cursor }]) => [id, cursor]))
  try {
    const page = await api['sync.pull']({ body: { cursors, limit: pullLimit } })
    // Parsing a full page takes long enough that other work should run now.
    await nextTurn()
    return page
  } catch (error) {
    const failure = toVelmarchError(error)
    if (failure.code !== 'CURSOR_EXPIRED') throw failure
    const { vaultIds } = Object(serverDetails(failure))
    const expired = Array.isArray(vaultIds) ? new Set(vaultIds) : undefined
    for (const [id, { vault }] of reads)
      if (!expired || expired.has(id)) reads.set(id, await fromBeginning(store, vault))
    return undefined
  }
}

/** Takes a snapshot before the first change that the server makes in each run of the application. */
async function secureProfile({ session, guard }: EngineContext): Promise<void> {
  if (session.snapshotTaken) return
  session.snapshotTaken = true
  await guard?.snapshot('sync').catch((error: unknown) => logger.warn('no snapshot before the first sync', { error }))
}

/** Stores the items in the same transaction as the new cursors, so that nothing is lost or processed twice. */
async function storePage(
  context: EngineContext,
  reads: Map<string, VaultRead>,
  page: SyncPullResponse,
  report: SyncReport,
): Promise<void> {
  const answered = [...reads.values()].filter(({ vault }) => page.cursors[vault.id] !== undefined)
  const hasNews = answered.some(({ vault, cursor, unseen }) => cursor !== page.cursors[vault.id] || unseen)
  if (page.items.length === 0 && !hasNews) return noteKeysInUse(context, answered)

  const vaults = new Map([...reads].map(([id, { vault }]) => [id, vault]))
  const served = await openServed(context, vaults, page.items, report)
  for (const { id, vaultId } of page.items) reads.get(vaultId)?.unseen?.delete(id)
  await context.write(async (store) => {
    await applyServed(context, store, vaults, served, report)
    for (const { vault, unseen } of answered) {
      await queueLost(context, store, vault, page.lost?.[vault.id] ?? [])
      await store.cursors.set(vault.id, page.cursors[vault.id]!)
      if (!page.hasMore) await noteKeyInUse(context, store, vault.id, unseen !== undefined)
      if (!unseen) continue
      if (!page.hasMore) await planMissing(store, unseen)
      await store.meta.set(unseenKey(vault.id), page.hasMore ? [...unseen] : null)
    }
  })
  for (const read of answered) {
    read.cursor = page.cursors[read.vault.id]!
    if (!page.hasMore) read.unseen = undefined
  }
}

/** Shows that nothing new was written until now, whatever the next page has. */
async function noteKeysInUse(context: EngineContext, reads: readonly VaultRead[]): Promise<void> {
  for (const { vault } of reads)
    if (await changedKeyInUse(context, context.store, vault.id))
      await context.write((store) => noteKeyInUse(context, store, vault.id))
}

async function openServed(
  context: EngineContext,
  vaults: ReadonlyMap<string, Vault>,
  wires: readonly ItemWire[],
  report: SyncReport,
): Promise<Served[]> {
  const ages = new KeyAges(context)
  const served = new Map<string, Served>()
  const known = await context.store.getItems(wires.map(({ id }) => id))
  for (const wire of wires) {
    if (!vaults.has(wire.vaultId)) continue
    if (!EntityType.safeParse(wire.type).success) {
      report.skippedUnknown = (report.skippedUnknown ?? 0) + 1
      continue
    }
    const local = known.get(wire.id)
    // A change that this device pushed itself.
    const isOwn = local?.vaultId === wire.vaultId && !local.dirty && local.revision === Number(wire.revision)
    if (isOwn && !wire.deleted) continue
    const key = `${wire.vaultId} ${wire.id}`
    served.delete(key)
    served.set(key, await open(context, wire, ages))
  }
  return [...served.values()]
}

async function open(context: EngineContext, wire: ItemWire, ages: KeyAges): Promise<Served> {
  if (wire.deleted) return { wire, deletion: await decodeDeletion(context, wire) }
  try {
    if (await ages.isWrittenLate(wire))
      throw new VelmarchError(SYNC_ROLLBACK, 'The server sent a new item that was written with an old key')
    return { wire, ...(await decodeWire(context, wire)) }
  } catch (error) {
    return { wire, failure: toVelmarchError(error) }
  }
}

/**
 * Looks up the waiting changes within the transaction, because the person may have edited an item during the request.
 */
async function applyServed(
  context: EngineContext,
  store: Store,
  vaults: ReadonlyMap<string, Vault>,
  served: readonly Served[],
  report: SyncReport,
): Promise<void> {
  if (served.length === 0) return
  await assertOwnIds(
    store,
    served.map(({ wire }) => wire),
  )
  const write = itemWrite(context, store)
  const waiting = await store.outbox.find(served.map(({ wire }) => wire.id))
  // Nobody sends the deletions of a vault that has left its account or folder. The item may come back in another one.
  const left = new Set((await store.listVaults()).flatMap(({ id, kind }) => (kind === 'local' ? id : [])))
  const unsent = [...waiting.values()].filter(
    ({ op, vaultId }) => op === 'delete' && left.has(vaultId) && !vaults.has(vaultId),
  )
  await store.outbox.ack(unsent.map(({ seq }) => seq))
  for (const { itemId } of unsent) waiting.delete(itemId)
  const planned = new Map((await plannedDeletions(store)).map((deletion) => [deletion.id, deletion]))
  const plannedBefore = planned.size
  const live = new Map<string, ServedVersion>()
  const gone = []
  const unusable = []
  const sentAgain: StoredRecord[] = []
  const deletedAgain = []
  const known = await store.getItems(served.map(({ wire }) => wire.id))
  for (const one of served) {
    const { id, vaultId, revision: text } = one.wire
    const revision = Number(text)
    const local = known.get(id)
    const mark = (await write.marks.of(one.wire)) ?? (local && markOf(local, vaultId))
    if (waiting.has(id) || (local && hasWithheldEdit(local, mark))) continue
    if ('deletion' in one) {
      const { deletion } = one
      const relation = relationOf(mark, deletion, context)
      const isReplaced = relation === 'newer' || relation === 'same'
      if (!local) gone.push({ id, vaultId, revision, deletion })
      else if (isReplaced || local.localOnly || !canWrite(vaults, local))
        planned.set(id, { id, vaultId, type: local.type, revision: Math.max(revision, local.revision), deletion })
      else if (mayAdd(context, vaults.get(vaultId), local)) sentAgain.push(local)
      continue
    }
    if ('failure' in one) {
      if (one.failure.code === SYNC_WITHHELD) await keepWithheld(store, one, local)
      else unusable.push(one)
      continue
    }
    const relation = relationOf(mark, versionOf(one), context)
    // Nobody deletes settings: another record has taken them over, perhaps in the folder that the vault was in.
    const isTakenOver = !local && one.entity.type === 'synced_settings'
    if (relation === 'older' && !isTakenOver) {
      // Files of a shared folder may return by themselves. A server's only excuse is a deletion that it never heard of,
      // because the person's vault was in a folder at that time.
      const isExcused = !context.isNumberedInOrder || (!local && vaults.get(vaultId)?.kind === 'personal')
      if (!isExcused) unusable.push({ wire: one.wire, failure: rollback(mark, one) })
      else if (local) sentAgain.push(local)
      else deletedAgain.push({ id, options: { fromSync: { revision } } })
    } else if (relation === 'forked' && local && !isSameWriting(local, one.entity) && canWrite(vaults, local)) {
      sentAgain.push(local)
    } else {
      live.set(id, { entity: one.entity, origin: one.origin, revision })
      planned.delete(id)
      if (local && isRecordedAgain(local, one.entity)) await context.dropLocalTraces(store, id)
    }
  }
  await putFromServer(write, vaults, [...live.values()])
  // Their push then meets the served version, and both are merged or kept.
  await queueOn(store, sentAgain)
  await store.deleteItems(deletedAgain)
  await store.outbox.deleteAgain(deletedAgain.map(({ id }) => id))
  await deleteFromSync(write, gone)
  await quarantine(context, store, unusable, report)
  await unhold(store, new Set(live.keys()))
  if (planned.size > 0 || plannedBefore > 0) await planDeletions(store, [...planned.values()])
  await write.marks.save()
  report.pulled += live.size + gone.length
}

/** The server no longer has the item. Its author may ask the others to send it again. */
async function keepWithheld(
  store: Store,
  { wire, failure }: { wire: ItemWire; failure: VelmarchError },
  local: StoredRecord | undefined,
): Promise<void> {
  await clearQuarantine(store, [wire])
  if (!local) return
  await store.putItem(local, { fromSync: { revision: Number(wire.revision) } })
  if (Object(failure.details).isWanted) await queueOn(store, [local])
}

const canWrite = (vaults: ReadonlyMap<string, Vault>, { vaultId }: StoredRecord): boolean =>
  vaults.get(vaultId)?.permission !== 'view'

/** Whether the log was recorded again, so that the chunks on this device are outdated. */
function isRecordedAgain(local: StoredRecord, served: Entity): boolean {
  return local.type === 'session_log' && served.type === 'session_log' && local.endedAt !== served.endedAt
}

function rollback(mark: Mark | undefined, { entity }: ServedItem): VelmarchError {
  return new VelmarchError(SYNC_ROLLBACK, 'The server sent an older version of this item than this device holds', {
    held: mark?.seq ?? null,
    served: entity.seq ?? null,
  })
}

/**
 * Plans to delete items that the server no longer has. Keeps items that it never had, and those with a local change.
 */
async function planMissing(store: Store, unseen: ReadonlySet<string>): Promise<void> {
  if (unseen.size === 0) return
  const waiting = await store.outbox.find([...unseen])
  const planned: PlannedDeletion[] = await plannedDeletions(store)
  const known = new Set(planned.map(({ id }) => id))
  for (const id of unseen) {
    const item = await store.getItem(id)
    if (!item || item.localOnly || item.revision === 0 || waiting.has(id) || known.has(id)) continue
    planned.push({ id, vaultId: item.vaultId, type: item.type, revision: item.revision })
  }
  await planDeletions(store, planned)
}

const vaultMap = (vaults: readonly Vault[]) => new Map(vaults.map((vault) => [vault.id, vault]))
const unseenKey = (vaultId: string): string => `sync.unseen.${vaultId}`
