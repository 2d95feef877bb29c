import { setImmediate as nextTurn } from 'node:timers/promises'
import type { SyncReport } from '#core-model/account/sync-records'
import { EntityType } from '#core-model/base'
import { createLogger } from '#core-model/logger'
import type { Vault } from '#core-model/records/entities'
import type { ItemWire, SyncPullResponse } from '#contract/api/sync'
import type { Store } from '#store/store'
import { yieldIfOverdue } from '#store/time-slice'
import { serverDetails, toVelmarchError } from '../client/errors.ts'
import { carryOut, type Decided } from './carry-out.ts'
import type { EngineContext } from './context.ts'
import { hasWithheldEdit, isLocalOnlyByPolicy, lacksSharedPasswords } from './credentials.ts'
import { decideDelivery } from './decisions.ts'
import { type PlannedDeletion, planDeletions, plannedDeletions, settleDeletions } from './held.ts'
import { itemWrite, relationTo } from './item-write.ts'
import { changedKeyInUse, KeyAges, noteKeyInUse } from './key-age.ts'
import { backfillMarks } from './marks.ts'
import { assertOwnIds, claimAgain } from './original-ids.ts'
import { clearQuarantine, idList, type ItemKey, quarantined, restartLeftOut, SYNC_ROLLBACK } from './quarantine.ts'
import { mayAdd, queueLost, restartMovedVaults } from './source.ts'
import { isGone, markOf } from './versions.ts'
import { type Served, versionOf } from './wire.ts'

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

/**
 * Reads the changes of all open vaults. Skips items with a local change: their push resolves the conflict. Returns the ids
 * of those that this device did not have.
 */
export async function pull(context: EngineContext, report: SyncReport): Promise<ReadonlySet<string>> {
  const arrived = new Set<string>()
  const vaults = await context.openVaults()
  if (vaults.length === 0) return arrived
  await backfillMarks(context)
  await restartMovedVaults(context, vaults)
  await restartLeftOut(context, vaults)
  const reads = new Map<string, VaultRead>()
  for (const vault of vaults) reads.set(vault.id, await beginRead(context.store, vault))

  for (let request = 0; request < MAX_REQUESTS; request++) {
    const page = await nextPage(context, reads)
    if (!page) continue
    if (page.items.length > 0) await secureProfile(context)
    for (const id of await storePage(context, reads, page, report)) arrived.add(id)
    if (!page.hasMore) break
  }
  // A full read also finds deletions without receiving any item.
  if ((await plannedDeletions(context.store)).length > 0) await secureProfile(context)
  if (report.skippedUnknown)
    logger.info('skipped items of types this version does not know', { count: report.skippedUnknown })
  await settleDeletions(context, report)
  return arrived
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
  const served = await openAll(context, vaults, wires, report)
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

/**
 * Stores the items in the same transaction as the new cursors, so that nothing is lost or processed twice. Returns the ids of
 * new ones.
 */
async function storePage(
  context: EngineContext,
  reads: Map<string, VaultRead>,
  page: SyncPullResponse,
  report: SyncReport,
): Promise<string[]> {
  const answered = [...reads.values()].filter(({ vault }) => page.cursors[vault.id] !== undefined)
  const hasNews = answered.some(({ vault, cursor, unseen }) => cursor !== page.cursors[vault.id] || unseen)
  if (page.items.length === 0 && !hasNews) {
    await noteKeysInUse(context, answered)
    return []
  }

  const vaults = new Map([...reads].map(([id, { vault }]) => [id, vault]))
  const served = await openAll(context, vaults, page.items, report)
  for (const { id, vaultId } of page.items) reads.get(vaultId)?.unseen?.delete(id)
  const arrived = await context.write(async (store) => {
    const newIds = await applyServed(context, store, vaults, served, report)
    for (const { vault, unseen } of answered) {
      await queueLost(context, store, vault, page.lost?.[vault.id] ?? [])
      await store.cursors.set(vault.id, page.cursors[vault.id]!)
      if (!page.hasMore) await noteKeyInUse(context, store, vault.id, unseen !== undefined)
      if (!unseen) continue
      if (!page.hasMore) await planMissing(store, unseen)
      await store.meta.set(unseenKey(vault.id), page.hasMore ? [...unseen] : null)
    }
    return newIds
  })
  for (const read of answered) {
    read.cursor = page.cursors[read.vault.id]!
    if (!page.hasMore) read.unseen = undefined
  }
  return arrived
}

/** Shows that nothing new was written until now, whatever the next page has. */
async function noteKeysInUse(context: EngineContext, reads: readonly VaultRead[]): Promise<void> {
  for (const { vault } of reads)
    if (await changedKeyInUse(context, context.store, vault.id))
      await context.write((store) => noteKeyInUse(context, store, vault.id))
}

async function openAll(
  context: EngineContext,
  vaults: ReadonlyMap<string, Vault>,
  wires: readonly ItemWire[],
  report: SyncReport,
): Promise<Served[]> {
  const ages = new KeyAges(context)
  const served = new Map<string, Served>()
  const known = await context.store.getItems(wires.map(({ id }) => id))
  for (const wire of wires) {
    await yieldIfOverdue()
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
    served.set(key, await ages.open(wire))
  }
  return [...served.values()]
}

/**
 * Looks up the waiting changes within the transaction, because the person may have edited an item during the request.
 * Returns the ids of new items.
 */
async function applyServed(
  context: EngineContext,
  store: Store,
  vaults: ReadonlyMap<string, Vault>,
  served: readonly Served[],
  report: SyncReport,
): Promise<string[]> {
  if (served.length === 0) return []
  await assertOwnIds(
    store,
    served.map(({ wire }) => wire),
  )
  const write = itemWrite(context, store)
  const ids = served.map(({ wire }) => wire.id)
  await forgetUnsentDeletions(store, vaults, ids)
  const waiting = await store.outbox.find(ids)
  const known = await store.getItems(ids)
  const syncCredentials = context.syncCredentials()
  const decided: Decided[] = []
  for (const one of served) {
    const { id, vaultId, revision } = one.wire
    const ours = known.get(id)
    const vault = vaults.get(vaultId)
    const mark = (await write.marks.of(one.wire)) ?? (ours && markOf(ours, vaultId))
    const relation = 'failure' in one ? undefined : await relationTo(write, mark, one)
    // Nobody has heard of the deletion of a credential that stays on this device.
    const isDeletedHere =
      !ours &&
      vault !== undefined &&
      relation === 'same' &&
      'entity' in one &&
      isLocalOnlyByPolicy(one.entity, vault, syncCredentials)
    const steps = decideDelivery({
      ours,
      theirs: one,
      relation,
      isGone: 'entity' in one && isGone(versionOf(one), mark),
      isEdited: isDeletedHere || waiting.has(id) || (ours !== undefined && hasWithheldEdit(ours, mark)),
      mayWrite: vault?.permission !== 'view',
      mayAdd: ours !== undefined && mayAdd(context, vault, ours),
      isPersonal: vault?.kind === 'personal',
      isNumberedInOrder: context.isNumberedInOrder,
      now: context.clock(),
    })
    if (steps.includes('store theirs') && 'entity' in one && (await lacksSharedPasswords(write, one)))
      steps.push('send')
    decided.push({ ...one, id, vaultId, revision: Number(revision), ours, steps })
  }
  await carryOut(write, vaults, decided, report)
  await write.marks.save()
  report.pulled += decided.filter(({ steps }) => steps.includes('store theirs') || steps.includes('delete')).length
  return decided.flatMap(({ id, ours, steps }) => (!ours && steps.includes('store theirs') ? id : []))
}

/** Nobody sends the deletions of a vault that has left its account or folder. The item may come back in another one. */
async function forgetUnsentDeletions(
  store: Store,
  vaults: ReadonlyMap<string, Vault>,
  itemIds: readonly string[],
): Promise<void> {
  const left = new Set((await store.listVaults()).flatMap(({ id, kind }) => (kind === 'local' ? id : [])))
  const unsent = [...(await store.outbox.find(itemIds)).values()].filter(
    ({ op, vaultId }) => op === 'delete' && left.has(vaultId) && !vaults.has(vaultId),
  )
  await store.outbox.ack(unsent.map(({ seq }) => seq))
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
const unseenKey = (vaultId: string) => `sync.unseen.${vaultId}` as const
