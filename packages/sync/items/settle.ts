import type { SyncReport } from '#core-model/account/sync-records'
import { isSameContent } from '#core-model/records/conflicts'
import type { Entity, Vault } from '#core-model/records/entities'
import type { SyncPushResult } from '#contract/api/sync'
import { isPersonalKind } from '#services/vaults/vault-rules'
import type { OutboxEntry } from '#store/side-tables'
import type { StoredRecord } from '#store/types'
import { carryOut, type Decided } from './carry-out.ts'
import type { EngineContext } from './context.ts'
import {
  hasWithheldEdit,
  lacksSharedPasswords,
  notedVersion,
  withLocalCredentials,
  withPasswordsOf,
} from './credentials.ts'
import { type Conflict, decideConflict, editOf, isSending } from './decisions.ts'
import { heldDeletions } from './held.ts'
import { isTwin, type ItemWrite, putFromServer, queueOn, relationTo } from './item-write.ts'
import { KeyAges } from './key-age.ts'
import { settingsAtSignOut } from './kept-vaults.ts'
import { clearQuarantine, quarantine } from './quarantine.ts'
import { type Deletion, isBasedOn, isMarked } from './versions.ts'
import { type Served, type ServedItem, SYNC_WITHHELD, versionOf } from './wire.ts'

/** A change as it was sent to the server. */
export interface SentChange {
  vaultId: string
  /** The key of its outbox row when it was first sent. A different key means that the item was edited since. */
  idemKey: string
  /**
   * The time and the content of the edit that was sent first, which the server has stored if the change was sent again.
   * The content is known until the application is restarted.
   */
  at?: number | undefined
  first?: Entity | undefined
  /** Null for a deletion. */
  payload: ServedItem | null
  deletion?: Deletion | undefined
  /** Tells the server to forget the content of an item that stays on this device. */
  isWithdrawal?: boolean | undefined
  /** The version that both sides have edited, if it is not the last synced one. */
  base?: Entity | undefined
}

/** The server's result for a change. After a conflict, `served` is what it has instead. */
export interface Answer {
  itemId: string
  revision: number
  isConflict: boolean
  served: Served | undefined
  /** Whether this device has the key of `served`. */
  hasKey: boolean
}

/** A change with a result, and the current state of its item and outbox row. */
interface Settling {
  answer: Answer
  change: SentChange
  row: OutboxEntry | undefined
  item: StoredRecord | undefined
}

export async function readAnswers(context: EngineContext, results: readonly SyncPushResult[]): Promise<Answer[]> {
  const ages = new KeyAges(context)
  const answers = []
  for (const { id, status, revision, server } of results)
    answers.push({
      itemId: id,
      revision: Number(revision),
      isConflict: status === 'conflict',
      served: server && (await ages.open(server)),
      hasKey: server !== undefined && (await context.session.ring(server.vaultId)).has(server.keyVersion),
    })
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
  const settling: Settling[] = []
  for (const answer of answers) {
    const change = sent.get(answer.itemId)
    if (change)
      settling.push({ answer, change, row: rows.get(answer.itemId), item: await store.getItem(answer.itemId) })
  }
  report.pushed += settling.filter(({ answer }) => !answer.isConflict).length
  const { accepted = [], withdrawn = [], unreadable = [], refused = [] } = Object.groupBy(settling, outcomeOf)
  await accept(write, accepted)
  let hasQueued = accepted.some(isEdited)
  for (const one of withdrawn) hasQueued = (await settleWithdrawal(write, vaults, one)) || hasQueued
  await keepWaiting(write, unreadable, report)
  const decided = await resolveConflicts(write, vaults, refused, report)
  return {
    settled: settling.length - unreadable.length,
    hasQueued: hasQueued || decided.some(({ steps }) => isSending(steps)),
  }
}

function outcomeOf({ answer, change }: Settling): 'accepted' | 'withdrawn' | 'unreadable' | 'refused' {
  const { isConflict, served, hasKey } = answer
  if (change.isWithdrawal) return 'withdrawn'
  if (!isConflict) return 'accepted'
  if (served && 'failure' in served) {
    const { code } = served.failure
    // Whoever may edit a vault can spoil its items, and others must be able to replace or delete them. But what only
    // fails the schema may come from a newer version, so edits are not sent over it.
    const isSpoilt = hasKey && (change.payload === null || code !== 'SYNC_INVALID_ITEM')
    return code === SYNC_WITHHELD || isSpoilt ? 'refused' : 'unreadable'
  }
  // The server already has the same content.
  const theirs = entityOf(answer)
  return change.payload && theirs && isSameContent(change.payload.entity, theirs.entity) ? 'accepted' : 'refused'
}

const entityOf = ({ served }: Answer): ServedItem | undefined => (served && 'entity' in served ? served : undefined)

const isEdited = ({ row, change }: Settling): boolean => row !== undefined && row.idemKey !== change.idemKey

/** Records that the server has these changes. Later edits are queued as changes of the new revision. */
async function accept({ store, marks }: ItemWrite, accepted: readonly Settling[]): Promise<void> {
  const unchanged = []
  const acknowledged = []
  for (const settling of accepted) {
    const { answer, change, row, item } = settling
    const { revision, itemId: id } = answer
    const theirs = entityOf(answer)
    const taken = theirs ?? change.payload
    const key = { id, vaultId: change.vaultId }
    if (taken) await marks.note(key, { ...notedVersion(taken), ...(!theirs && change.at && { updatedAt: change.at }) })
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
      const known = theirs ? taken?.entity : change.first
      await store.putItem(known ?? version, { fromSync: { revision } })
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

/** If another device was first, its edit is taken before the server forgets it. Returns whether a change is waiting. */
async function settleWithdrawal(
  write: ItemWrite,
  vaults: ReadonlyMap<string, Vault>,
  settling: Settling,
): Promise<boolean> {
  const { context, store, marks } = write
  const { answer, row, item } = settling
  const { itemId: id, revision } = answer
  const isWanted = !item && context.syncCredentials()
  const newer = entityOf(answer)
  if (newer && (item ? !hasWithheldEdit(item, await marks.of(item)) : isWanted))
    await putFromServer(write, vaults, [{ ...newer, revision }])
  else if (item) await store.putItem(item, { fromSync: { revision } })
  else await store.deleteItems([{ id, options: { fromSync: { revision } } }])
  if (!row) return false
  if (isEdited(settling) || (newer && !isWanted)) {
    await store.outbox.rebase(row.seq, revision)
    return true
  }
  await store.outbox.ack([row.seq])
  return false
}

/** These changes stay in the queue, since nobody can tell what they clash with. */
async function keepWaiting(
  { context, store }: ItemWrite,
  unreadable: readonly Settling[],
  report: SyncReport,
): Promise<void> {
  for (const { answer, row } of unreadable) {
    if (!answer.served || !('failure' in answer.served)) continue
    await quarantine(context, store, [answer.served], report)
    if (row) await store.outbox.fail(row.seq, answer.served.failure.code)
  }
}

/** Another device was first with these. */
async function resolveConflicts(
  write: ItemWrite,
  vaults: ReadonlyMap<string, Vault>,
  refused: readonly Settling[],
  report: SyncReport,
): Promise<Decided[]> {
  if (refused.length === 0) return []
  const { store } = write
  const isHolding = (await heldDeletions(store)).length > 0
  const decided: Decided[] = []
  for (const settling of refused) {
    const { answer, change, item: ours } = settling
    const { itemId: id, revision, served } = answer
    const conflict = await readConflict(write, settling, isHolding)
    const steps = decideConflict(conflict)
    const theirs = steps.includes('store theirs') ? entityOf(answer) : undefined
    const isMerged = steps.some((step) => typeof step === 'object')
    // Our edit may have been the password, so this is no repetition of theirs.
    if (theirs && !isMerged && (await lacksSharedPasswords(write, theirs)))
      steps.push(editOf(theirs.entity, conflict.theirs!, conflict.now))
    decided.push({ ...served, id, vaultId: change.vaultId, revision, ours, steps })
  }
  await store.outbox.ack(refused.flatMap(({ row }) => row?.seq ?? []))
  await carryOut(write, vaults, decided, report)
  return decided
}

async function readConflict(
  write: ItemWrite,
  { answer, change, row }: Settling,
  isHolding: boolean,
): Promise<Conflict> {
  const { context, store, marks } = write
  const { itemId: id, served } = answer
  const theirs = entityOf(answer)
  const deletion = served && 'deletion' in served ? served.deletion : undefined
  const version = theirs ? versionOf(theirs) : deletion
  const mark = await marks.of({ id, vaultId: change.vaultId })
  const relation = await relationTo(write, mark, theirs ?? { deletion })
  const withLocal = theirs && (await withLocalCredentials(write, theirs))
  const whole = await wholeBeside(write, id, withLocal)
  const ours = whole?.entity
  // If this profile was restored from an older copy, it had sent the same edit before.
  const sent = row?.idemKey === change.idemKey && change.payload ? change.payload : undefined
  const isSentBefore = sent && version && isBasedOn(version, versionOf(sent)) && !(theirs && isTwin(theirs, sent))
  const isSeen = isSentBefore || (ours !== undefined && isMarked(ours, mark))
  const lastSynced = relation === 'newer' ? whole?.base : ours && (await settingsAtSignOut(store, ours))
  return {
    ours,
    theirs: withLocal,
    relation,
    isSeen: isSeen && version !== undefined && relation === 'newer',
    base: change.base ?? lastSynced,
    isUnreadable: served !== undefined && 'failure' in served,
    isKept: mark?.deleted === true,
    isHolding,
    isNumberedInOrder: context.isNumberedInOrder,
    now: context.clock(),
  }
}

/** Which passwords a device has that keeps its own was decided for `theirs`. They are no edits of either side. */
async function wholeBeside({ context, store }: ItemWrite, id: string, theirs: Entity | undefined) {
  const whole = await store.getWhole(id)
  const vault = theirs && (await store.listVaults()).find(({ id: vaultId }) => vaultId === theirs.vaultId)
  if (!whole || !vault || context.syncCredentials() || !isPersonalKind(vault)) return whole
  return { entity: withPasswordsOf(theirs, whole.entity), base: whole.base && withPasswordsOf(theirs, whole.base) }
}
