import type { SyncReport } from '#core-model/account/sync-records'
import { VelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { Entity, Vault } from '#core-model/records/entities'
import { isHistoryType } from '#core-model/records/history'
import type { ItemWire, SyncPushResult } from '#contract/api/sync'
import { claimId } from '#store/claim-ids'
import type { OutboxEntry } from '#store/side-tables'
import type { Store } from '#store/store'
import type { StoredRecord } from '#store/types'
import { toVelmarchError } from '../client/errors.ts'
import { isCopiedInConflict, isSameContent, isSameWriting, makeConflictCopy } from './conflicts.ts'
import type { EngineContext } from './context.ts'
import { hasWithheldEdit, withLocalCredentials, withStoredSecrets } from './credentials.ts'
import { keptItems, planDeletions, plannedDeletions } from './held.ts'
import { deleteFromSync, type ItemWrite, putFromServer, queueOn } from './item-write.ts'
import { settingsAtSignOut } from './kept-vaults.ts'
import { mergeEdits } from './merge.ts'
import { clearQuarantine, quarantine, SYNC_ROLLBACK } from './quarantine.ts'
import { type Deletion, isBasedOn, type Mark, relationOf } from './versions.ts'
import { decodeDeletion, decodeWire, type ServedItem, SYNC_WITHHELD, versionOf } from './wire.ts'

/** A change as it was sent to the server. */
export interface SentChange {
  vaultId: string
  /** The key of its outbox row when it was first sent. A different key means that the item was edited since. */
  idemKey: string
  /** The time of the edit that was sent first, which the server has stored if the change was sent again. */
  at?: number | undefined
  /** Null for a deletion. */
  payload: ServedItem | null
  deletion?: Deletion | undefined
  /** Tells the server to forget the content of an item that stays on this device. */
  isWithdrawal?: boolean | undefined
  /** The version that both sides have edited, if it is not the last synced one. */
  base?: Entity | undefined
}

/** The server's result for a change. In a conflict, `theirs` is the server's version; undefined if it was deleted. */
export interface Answer {
  itemId: string
  revision: number
  isConflict: boolean
  theirs?: (ServedItem & { wire: ItemWire }) | { wire: ItemWire; failure: VelmarchError } | undefined
  deletion?: Deletion | undefined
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
    if (server?.deleted) answer.deletion = await decodeDeletion(context, server)
    else if (server)
      answer.theirs = await decodeWire(context, server).then(
        (served) => ({ wire: server, ...served }),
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
    if (change.isWithdrawal) outcomes.push(await settleWithdrawal(write, vaults, settling))
    else if (!answer.isConflict || isOurs(settling)) accepted.push(settling)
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
  return payload !== null && theirs !== undefined && 'entity' in theirs && isSameContent(payload.entity, theirs.entity)
}

const isEdited = ({ row, change }: Settling): boolean => row !== undefined && row.idemKey !== change.idemKey

/** Records that the server has these changes. Later edits are queued as changes of the new revision. */
async function accept({ store, marks }: ItemWrite, accepted: readonly Settling[]): Promise<void> {
  const unchanged = []
  const acknowledged = []
  for (const settling of accepted) {
    const { answer, change, row, item } = settling
    const { revision, theirs, itemId: id } = answer
    const taken = theirs && 'entity' in theirs ? theirs : change.payload
    const key = { id, vaultId: change.vaultId }
    if (taken) await marks.note(key, { ...versionOf(taken), ...(!theirs && change.at && { updatedAt: change.at }) })
    else await marks.remove(key, change.deletion)
    if (row && !isEdited(settling)) acknowledged.push(row.seq)
    if (!item) {
      // The next change must refer to the new revision, whether it is a deletion or the item is restored. The server
      // would refuse it as a conflict otherwise.
      await store.deleteItems([{ id, options: { fromSync: { revision } } }])
      if (row && isEdited(settling)) await store.outbox.rebase(row.seq, revision)
      continue
    }
    const { seq = item.seq, updatedBy = item.updatedBy } = taken?.entity ?? {}
    const version = { ...item, seq, updatedBy }
    if (!isEdited(settling)) unchanged.push({ entity: version, options: { fromSync: { revision } } })
    else {
      // Stores what the server has, so that the later edit can be merged with those of others.
      const isKnown = taken && (theirs || taken.entity.updatedAt === change.at)
      await store.putItem(isKnown ? taken.entity : version, { fromSync: { revision } })
      // Two edits within a millisecond are still two versions.
      const updatedAt = Math.max(item.updatedAt, (change.at ?? 0) + 1)
      await queueOn(store, [{ ...version, updatedAt }])
    }
  }
  await store.outbox.ack(acknowledged)
  await store.putItems(unchanged)
  // If an older version from the server was quarantined, this change has replaced it.
  await clearQuarantine(
    store,
    accepted.map(({ answer, change }) => ({ id: answer.itemId, vaultId: change.vaultId })),
  )
}

/** If another device was first, its edit is taken before the server forgets it. */
async function settleWithdrawal(
  write: ItemWrite,
  vaults: ReadonlyMap<string, Vault>,
  settling: Settling,
): Promise<Outcome> {
  const { context, store, marks } = write
  const { answer, row, item } = settling
  const { itemId: id, revision, theirs } = answer
  const isWanted = !item && context.syncCredentials()
  const newer = theirs && 'entity' in theirs ? theirs : undefined
  if (newer && (item ? !hasWithheldEdit(item, await marks.of(item)) : isWanted))
    await putFromServer(write, vaults, [{ ...newer, revision }])
  else if (item) await store.putItem(item, { fromSync: { revision } })
  else await store.deleteItems([{ id, options: { fromSync: { revision } } }])
  if (!row) return 'settled'
  if (isEdited(settling) || (newer && !isWanted)) {
    await store.outbox.rebase(row.seq, revision)
    return 'queued'
  }
  await store.outbox.ack([row.seq])
  return 'settled'
}

/**
 * Another device was first. What only one side has changed is merged; otherwise its version wins, and if a person wrote
 * ours, it is kept as a copy. A deletion loses against an edit of such an item, and is repeated on top of an edit of any
 * other.
 */
async function resolveConflict(
  write: ItemWrite,
  vaults: ReadonlyMap<string, Vault>,
  { answer: { itemId, revision, theirs, deletion }, change, row, item }: Settling,
  report: SyncReport,
): Promise<Outcome> {
  const { context, store, marks } = write
  const key = { id: itemId, vaultId: change.vaultId }
  if (theirs && 'failure' in theirs) {
    if (theirs.failure.code === SYNC_WITHHELD) {
      if (item && !item.localOnly) await queueOn(store, [item], revision)
      else if (row) await store.outbox.rebase(row.seq, revision)
      return 'queued'
    }
    await quarantine(context, store, [theirs], report)
    if (row) await store.outbox.fail(row.seq, theirs.failure.code)
    return 'kept'
  }
  const whole = await store.getWhole(itemId)
  if (row) await store.outbox.ack([row.seq])
  // Two people have run the same command, or one has cleared the history. Neither has to hear of it.
  const type = theirs?.entity.type ?? item?.type
  if (type && isHistoryType(type)) {
    if (theirs) await putFromServer(write, vaults, [{ ...theirs, revision }])
    else await deleteFromSync(write, [{ ...key, revision, deletion }])
    if (!item || !theirs || isSameCommand(item, theirs.entity)) return 'settled'
    // In a full list, new entries take the place of old ones. Both devices have chosen the same one.
    await store.putItem({ ...item, id: newId(), seq: undefined })
    return 'queued'
  }
  const mark = await marks.of(key)
  const version = theirs ? versionOf(theirs) : deletion
  const relation = relationOf(mark, version, context)
  if (item && (relation === 'older' || relation === 'same')) {
    if (theirs && relation === 'older' && context.isNumberedInOrder) {
      const failure = new VelmarchError(SYNC_ROLLBACK, 'The server sent an older version of this item')
      await quarantine(context, store, [{ wire: theirs.wire, failure }], report)
    }
    await queueOn(store, [item], revision)
    return 'queued'
  }
  // The current version: the item may have been edited or deleted since it was sent.
  const ours = row?.op === 'delete' ? undefined : (whole?.entity ?? change.payload?.entity)
  if (!ours && !theirs) {
    await deleteFromSync(write, [{ ...key, revision, deletion }])
    if (relation === 'newer' || relation === 'same') return 'settled'
    // Other devices may still hold the version that only this deletion has seen.
    await store.outbox.deleteAgain([itemId])
    return 'queued'
  }
  if (item && !theirs && (await keptItems(store)).includes(itemId)) {
    // Others have marked the item as deleted, and accept it only with a number above all that they have seen.
    await marks.remove(key, deletion)
    await queueOn(store, [item], revision)
    return 'queued'
  }

  // This profile was restored from an older copy, and had sent the same edit before.
  const isRepeated =
    version && change.payload && row?.idemKey === change.idemKey && isBasedOn(version, versionOf(change.payload))
  if (ours && theirs) {
    const known = await withLocalCredentials(store, theirs)
    const lastSynced = isRepeated || isUnedited(ours, mark) ? ours : whole?.base
    const base = change.base ?? (relation === 'newer' ? lastSynced : await settingsAtSignOut(store, ours))
    const merged = mergeEdits(base, ours, known)
    if (merged) {
      await putFromServer(write, vaults, [{ ...theirs, revision }])
      if (isSameContent({ ...merged, updatedAt: 0 }, { ...known, updatedAt: 0 })) return 'settled'
      await store.putItem({ ...merged, updatedAt: Math.max(context.clock(), known.updatedAt + 1) })
      return 'queued'
    }
  }
  // Whoever has deleted it had seen this version.
  if (item && deletion && relation === 'newer' && (isRepeated || isUnedited(item, mark))) {
    await planDeletion(store, item, revision, deletion)
    return 'settled'
  }
  report.conflicts++
  const isCopied = ours && isCopiedInConflict(ours) && !(theirs && isSameWriting(ours, theirs.entity))
  if (isCopied) {
    // Includes the secrets that are stored separately under the item's id.
    const made = makeConflictCopy(await withStoredSecrets(store, ours), store.localIds.toOriginal(ours))
    const copy = { ...made, id: await claimId(store, made) }
    // Another device may have made it already, and the person may have deleted it.
    if (!(await store.getItem(copy.id)) && !(await marks.of(copy))) await store.putItem(copy)
  }
  if (!theirs) {
    if (isCopied) await deleteFromSync(write, [{ ...key, revision, deletion }])
    else if (item) await planDeletion(store, item, revision, deletion)
    return isCopied ? 'queued' : 'settled'
  }
  await putFromServer(write, vaults, [{ ...theirs, revision }])
  // The server has lost the deletion of this version or a later one.
  const isDeletedAlready = relation === 'older' || relation === 'same'
  if (!ours && (isDeletedAlready || !isCopiedInConflict(theirs.entity))) {
    await store.deleteItem(itemId)
    return 'queued'
  }
  const kept = !ours && relation === 'forked' && (await store.getItem(itemId))
  // Others must learn that the version which was deleted is gone. It may still be in a folder.
  if (kept) await queueOn(store, [kept])
  return isCopied || kept ? 'queued' : 'settled'
}

const isSameCommand = (one: Entity, other: Entity): boolean =>
  one.type === 'command_history' && other.type === 'command_history' && one.command === other.command

/** Whether the item only waits to be sent again. */
const isUnedited = ({ seq, updatedAt }: Entity, mark: Mark | undefined): boolean =>
  mark !== undefined && seq === mark.seq && updatedAt === mark.at

/** No copy is kept of such an item, so its deletion follows the usual rules: a person decides if there are many. */
async function planDeletion(
  store: Store,
  item: StoredRecord,
  revision: number,
  deletion: Deletion | undefined,
): Promise<void> {
  const { id, vaultId, type } = item
  // Keeps the old revision: if the person keeps the item, its push must conflict with the deletion, to get a number
  // above it.
  await store.putItem(item, { fromSync: { revision: item.revision } })
  const planned = { id, vaultId, type, revision: Math.max(revision, item.revision), deletion }
  await planDeletions(store, [...(await plannedDeletions(store)), planned])
}
