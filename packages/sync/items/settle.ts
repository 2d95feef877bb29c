import type { SyncReport } from '#core-model/account/sync-records'
import { VelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { Entity, Vault } from '#core-model/records/entities'
import type { ItemWire, SyncPushResult } from '#contract/api/sync'
import type { OutboxEntry } from '#store/side-tables'
import type { Store } from '#store/store'
import type { StoredRecord } from '#store/types'
import { toVelmarchError } from '../client/errors.ts'
import { isCopiedInConflict, isSameContent, isSameWriting, makeConflictCopy, mergeSyncedSettings } from './conflicts.ts'
import type { EngineContext } from './context.ts'
import { mergeLocalCredentials } from './credentials.ts'
import { keptItems, planDeletions, plannedDeletions } from './held.ts'
import { deleteFromSync, type ItemWrite, putFromServer, queueOn } from './item-write.ts'
import { decodeWire, isOutdated } from './pull.ts'
import { clearQuarantine, quarantine, SYNC_ROLLBACK } from './quarantine.ts'

/** A change as it was sent to the server. */
export interface SentChange {
  /** The key of its outbox row when it was first sent. A different key means that the item was edited since. */
  idemKey: string
  /** Null for a deletion. */
  payload: Entity | null
}

/** The server's result for a change. In a conflict, `theirs` is the server's version; undefined if it was deleted. */
export interface Answer {
  itemId: string
  revision: number
  isConflict: boolean
  theirs?: { wire: ItemWire; entity: Entity } | { wire: ItemWire; failure: VelmarchError } | undefined
}

/**
 * "queued": there is a new change to push. "kept": the old change still waits, since the server's version cannot be
 * read.
 */
type Outcome = 'settled' | 'queued' | 'kept'

/** A change with a result, and the current state of its item and outbox row. */
interface Settling {
  answer: Answer
  change: SentChange
  row: OutboxEntry | undefined
  item: StoredRecord | undefined
}

export async function readAnswers(context: EngineContext, results: readonly SyncPushResult[]): Promise<Answer[]> {
  const answers = []
  for (const { id, status, revision, server } of results) {
    const answer: Answer = { itemId: id, revision: Number(revision), isConflict: status === 'conflict' }
    if (server && !server.deleted)
      answer.theirs = await decodeWire(context, server).then(
        (entity) => ({ wire: server, entity }),
        (error: unknown) => ({ wire: server, failure: toVelmarchError(error) }),
      )
    answers.push(answer)
  }
  return answers
}

/** Returns how many changes are settled, and whether that has created new ones. */
export async function settleAnswers(
  write: ItemWrite,
  vaults: ReadonlyMap<string, Vault>,
  sent: ReadonlyMap<string, SentChange>,
  answers: readonly Answer[],
  report: SyncReport,
): Promise<{ settled: number; hasQueued: boolean }> {
  const { store } = write
  const rows = await store.outbox.find([...sent.keys()])
  const accepted: Settling[] = []
  const outcomes: Outcome[] = []
  for (const answer of answers) {
    const change = sent.get(answer.itemId)
    if (!change) continue
    const settling = { answer, change, row: rows.get(answer.itemId), item: await store.getItem(answer.itemId) }
    if (!answer.isConflict) report.pushed++
    if (!answer.isConflict || isOurs(settling)) accepted.push(settling)
    else outcomes.push(await resolveConflict(write, vaults, settling, report))
  }
  await accept(write, accepted)
  return {
    settled: accepted.length + outcomes.filter((outcome) => outcome !== 'kept').length,
    hasQueued: outcomes.includes('queued') || accepted.some(isEdited),
  }
}

/** Whether the server already has the same content. */
function isOurs({ answer: { theirs }, change: { payload } }: Settling): boolean {
  return payload !== null && theirs !== undefined && 'entity' in theirs && isSameContent(payload, theirs.entity)
}

const isEdited = ({ row, change }: Settling): boolean => row !== undefined && row.idemKey !== change.idemKey

/** Records that the server has these changes. Later edits are queued as changes of the new revision. */
async function accept({ store, marks }: ItemWrite, accepted: readonly Settling[]): Promise<void> {
  const unchanged = []
  const acknowledged = []
  for (const settling of accepted) {
    const { answer, change, row, item } = settling
    const { revision, theirs } = answer
    if (row && !isEdited(settling)) acknowledged.push(row.seq)
    if (!item) {
      // The item was deleted since. The deletion must refer to the new revision, or the server would refuse it as a
      // conflict and restore the item.
      if (row && isEdited(settling)) await store.outbox.rebase(row.seq, revision)
      continue
    }
    const taken = theirs && 'entity' in theirs ? theirs.entity : change.payload
    const version = { ...item }
    if (taken?.seq !== undefined) version.seq = Math.max(item.seq ?? 0, taken.seq)
    if (taken?.updatedBy !== undefined) version.updatedBy = taken.updatedBy
    await marks.raise(version)
    if (isEdited(settling)) await queueOn(store, [version], revision)
    else unchanged.push({ entity: version, options: { fromSync: { revision } } })
  }
  await store.outbox.ack(acknowledged)
  await store.putItems(unchanged)
  // If an older version from the server was quarantined, this change has replaced it.
  await clearQuarantine(
    store,
    accepted.map(({ answer }) => answer.itemId),
  )
}

/**
 * Another device was first, and its version wins. If a person wrote our version, it is kept as a copy. A deletion loses
 * against an edit of such an item, and is repeated on top of an edit of any other.
 */
async function resolveConflict(
  write: ItemWrite,
  vaults: ReadonlyMap<string, Vault>,
  { answer: { itemId, revision, theirs }, change, row, item }: Settling,
  report: SyncReport,
): Promise<Outcome> {
  const { context, store, marks } = write
  if (theirs && 'failure' in theirs) {
    await quarantine(store, [theirs], context.clock(), report)
    if (row) await store.outbox.fail(row.seq, theirs.failure.code)
    return 'kept'
  }
  if (row) await store.outbox.ack([row.seq])
  if (item && theirs && isOutdated(context, item, await marks.of(itemId), theirs.entity)) {
    const failure = new VelmarchError(SYNC_ROLLBACK, 'The server sent an older version of this item')
    await quarantine(store, [{ wire: theirs.wire, failure }], context.clock(), report)
    await queueOn(store, [item], revision)
    return 'queued'
  }
  // The current version: the item may have been edited or deleted since it was sent.
  const ours = row?.op === 'delete' ? undefined : (item ?? change.payload ?? undefined)
  if (!ours && !theirs) return 'settled'
  if (item && !theirs && (await keptItems(store)).includes(itemId)) {
    // Others have marked the item as deleted, and accept it only with a number above all that they have seen.
    await marks.remove(itemId)
    await queueOn(store, [item], revision)
    return 'queued'
  }

  report.conflicts++
  const isCopied = ours && isCopiedInConflict(ours) && !(theirs && isSameWriting(ours, theirs.entity))
  if (isCopied) {
    // Includes the secrets that are stored separately under the item's id.
    const whole = await mergeLocalCredentials(store, ours)
    await store.putItem(makeConflictCopy(whole, newId(), context.clock()))
  }
  if (!theirs) {
    if (isCopied) await deleteFromSync(write, [{ id: itemId, revision }])
    else if (item) await planDeletion(store, item, revision)
    return isCopied ? 'queued' : 'settled'
  }
  // The server has lost the deletion of this version or a later one.
  const isDeletedAlready = isOutdated(context, undefined, await marks.of(itemId), theirs.entity)
  await putFromServer(write, vaults, [{ entity: theirs.entity, revision }])
  if (!ours && (isDeletedAlready || !isCopiedInConflict(theirs.entity))) {
    await store.deleteItem(itemId)
    return 'queued'
  }
  if (ours?.type === 'synced_settings' && theirs.entity.type === 'synced_settings') {
    const merged = mergeSyncedSettings(ours, theirs.entity)
    if (!isSameContent(merged, theirs.entity)) {
      await store.putItem({ ...merged, updatedAt: context.clock() })
      return 'queued'
    }
  }
  return isCopied ? 'queued' : 'settled'
}

/** No copy is kept of such an item, so its deletion follows the usual rules: a person decides if there are many. */
async function planDeletion(store: Store, item: StoredRecord, revision: number): Promise<void> {
  const { id, vaultId, type } = item
  // Keeps the old revision: if the person keeps the item, its push must conflict with the deletion, to get a number
  // above it.
  await store.putItem(item, { fromSync: { revision: item.revision } })
  await planDeletions(store, [...(await plannedDeletions(store)), { id, vaultId, type, revision }])
}
