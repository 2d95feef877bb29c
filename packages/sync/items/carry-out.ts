/*
 * Carries out decisions about many records as one fixed sequence of batched writes to the store,
 * the marks, the outbox and the quarantine. The sequence comes from `carryOut`, not from the order
 * within a record's `steps`: each call picks the records that list its step. Content of ours that
 * needs a copy is saved first, because later steps may replace or delete it. Records are queued
 * for sending after the writes that may still change them.
 */
import type { SyncReport } from '#core-model/account/sync-records'
import { internalError, VelmarchError } from '#core-model/errors'
import { isSameWriting, makeConflictCopy } from '#core-model/records/conflicts'
import type { Entity, Vault } from '#core-model/records/entities'
import { recordName } from '#core-model/records/record-name'
import { typesThat } from '#core-model/records/record-types'
import type { ItemWire } from '#contract/api/sync'
import { claimId } from '#store/claim-ids'
import type { Store } from '#store/store'
import type { StoredRecord } from '#store/types'
import { withStoredSecrets } from './credentials.ts'
import type { Step } from './decisions.ts'
import { replanDeletions } from './held.ts'
import { deleteFromSync, type ItemWrite, putFromServer, queueOn } from './item-write.ts'
import { clearQuarantine, type ItemKey, quarantine, SYNC_ROLLBACK } from './quarantine.ts'
import type { Deletion } from './versions.ts'
import type { ServedItem } from './wire.ts'

const COPIED_TYPES = [...typesThat('isCopied')]

/** A record, what the server has of it, and what was decided, which implies the rest. */
export interface Decided extends ItemKey, Partial<ServedItem> {
  /**
   * Their order has no effect. A step can also be an object, which brings the merged entities to
   * store.
   */
  steps: readonly Step[]
  /** Of the server's version. */
  revision: number
  wire?: ItemWire | undefined
  /** Why the server's version cannot be used. Without this, it is refused because it is older than ours. */
  failure?: VelmarchError | undefined
  deletion?: Deletion | undefined
  /**
   * 'settle', 'plan deletion' and 'rebase' read this without a check, so a decision with one of
   * these steps must include it.
   */
  ours?: StoredRecord | undefined
}

/** Does what was decided about many records, step by step. */
export async function carryOut(
  write: ItemWrite,
  vaults: ReadonlyMap<string, Vault>,
  decided: readonly Decided[],
  report: SyncReport,
): Promise<void> {
  const { context, store, marks } = write
  const all = (step: Step) => decided.filter(({ steps }) => steps.includes(step))
  const at = (revision: number) => ({ fromSync: { revision } })

  report.conflicts += all('report conflict').length
  // Must stay ahead of the storing and deleting below, since `keepCopies` reads our version from
  // the store by its id.
  await keepCopies(write, all('copy ours'))
  const refused = all('refuse theirs').map(({ wire, failure = rollback() }) => ({ wire: wire!, failure }))
  await quarantine(context, store, refused, report)
  await clearQuarantine(store, all('clear quarantine'))
  const stored = all('store theirs')
  await putFromServer(
    write,
    vaults,
    stored.map(({ entity, origin, revision }) => ({ entity: entity!, origin, revision })),
  )
  for (const { id } of all('drop log content')) await context.dropLogContent(store, id)
  await deleteFromSync(write, all('delete'))
  // Keeps the revision that our record has already, whereas 'rebase' below gives our content the
  // server's: with ours at 4 and the server's at 6, this passes 4 and 'rebase' passes 6.
  await store.putItems(all('settle').map(({ ours }) => ({ entity: ours!, options: at(ours!.revision) })))
  const planned = all('plan deletion').map(({ id, vaultId, ours, revision, deletion, wire }) => ({
    id,
    vaultId,
    type: ours!.type,
    revision: Math.max(revision, ours!.revision),
    deletion,
    deletedBy: wire?.writtenBy,
  }))
  await replanDeletions(store, planned, new Set(stored.map(({ id }) => id)))
  for (const one of all('note deletion')) await marks.remove(one, one.deletion)
  await store.putItems(all('rebase').map(({ ours, revision }) => ({ entity: ours!, options: at(revision) })))
  const merged = decided.flatMap(({ steps }) => steps.flatMap((step) => (typeof step === 'object' ? step.merged : [])))
  await store.putItems(merged.map((entity) => ({ entity })))
  // Reads the records from the store again, because `ours` may be out of date after the steps
  // above.
  await queueOn(store, [...(await store.getItems(all('send').map(({ id }) => id))).values()])
  await store.deleteItems(all('delete theirs').map(({ id }) => ({ id })))
  const repeated = all('repeat deletion')
  await store.deleteItems(repeated.map(({ id, revision }) => ({ id, options: at(revision) })))
  await store.outbox.deleteAgain(repeated.map(({ id }) => id))
}

/** With the secrets that are stored separately under the ids of the items. */
async function keepCopies({ store, marks }: ItemWrite, items: readonly ItemKey[]): Promise<void> {
  if (items.length === 0) return
  // Listed once, before the loop, so copies made during this call are not among the candidates for
  // `hasEqual`.
  const others = Map.groupBy(await store.listItems({ type: COPIED_TYPES }), recordName)
  for (const { id } of items) {
    const whole = await store.getWhole(id)
    if (!whole) continue
    // The copy gets an id of its own, under which the separately stored secrets would not be
    // found, so they are put into the entity first.
    const made = makeConflictCopy(await withStoredSecrets(store, whole.entity), store.localIds.toOriginal(whole.entity))
    const copy = { ...made, id: await claimId(store, made) }
    // Another device may have made it already, and the person may have deleted it.
    if ((await store.getItem(copy.id)) || (await marks.of(copy))) continue
    if (!(await hasEqual(store, copy, others.get(recordName(copy))))) await store.putItem(copy)
  }
}

/** Whether somebody else has made the same edit, and there is a copy of it. */
async function hasEqual(store: Store, copy: Entity, others: readonly Entity[] = []): Promise<boolean> {
  // The other record takes the copy's id for the comparison, so that differing ids cannot make
  // equal edits look different. Without a record of the same name the list is empty, and the copy
  // is stored.
  for (const other of others)
    if (isSameWriting({ ...(await withStoredSecrets(store, other)), id: copy.id }, copy)) return true
  return false
}

/**
 * A function, so that each refused record without a `failure` gets an error of its own.
 */
const rollback = () => internalError(SYNC_ROLLBACK, 'The server sent an older version than this device holds')
