import type { VelmarchError } from '#core-model/errors'
import { isCopiedInConflict, isSameContent, isSameWriting } from '#core-model/records/conflicts'
import { mergeEdits } from '#core-model/records/merge'
import type { Entity } from '#core-model/records/entities'
import { isHistoryType } from '#core-model/records/history'
import type { StoredRecord } from '#store/types'
import { SYNC_ROLLBACK } from './quarantine.ts'
import type { Comparison } from './versions.ts'
import { SYNC_WITHHELD } from './wire.ts'

// What becomes of a record that another device has changed. These functions decide; `carryOut` does it.

/** Carried out in this order. A record without any step stays as it is. */
export type Step =
  /** The person learns that two versions clashed. */
  | 'report conflict'
  /** Ours goes on as a record of its own. */
  | 'copy ours'
  /** Theirs is put into quarantine. */
  | 'refuse theirs'
  /** What is in quarantine of it is outdated. */
  | 'clear quarantine'
  | 'store theirs'
  /** The stored content of a log belongs to an earlier recording. */
  | 'drop log content'
  | 'delete'
  /** Ours no longer waits to be sent. */
  | 'settle'
  /** It is deleted by the usual rules: a person decides if there are many. */
  | 'plan deletion'
  /** Ours is to follow the deletion, and not to clash with whoever keeps the record too. */
  | 'note deletion'
  /** Ours is a change of the server's version from now on, so that the server accepts it. */
  | 'rebase'
  | Merged
  /** What this device has after the steps above is sent. */
  | 'send'
  /** Theirs is deleted again, after the steps above. */
  | 'delete theirs'
  /** The deletion that was made here is sent again. */
  | 'repeat deletion'

/** The edits of both sides, which are sent. */
interface Merged {
  merged: Entity
}

/** Whether there is something to push afterwards. */
export const isSending = (steps: readonly Step[]): boolean =>
  steps.some((step) => typeof step === 'object' || SENDING.has(step))

const SENDING: ReadonlySet<Step> = new Set(['copy ours', 'send', 'delete theirs', 'repeat deletion'])

/** A change that the server has delivered. */
export interface Delivery {
  /** The record on this device. */
  ours: StoredRecord | undefined
  theirs: { entity: Entity } | { deletion: unknown } | { failure: VelmarchError }
  /** What theirs is to the newest version that this device has seen. Undefined if it cannot be read. */
  relation: Comparison | undefined
  /** Theirs had been deleted before ours took its place. */
  isGone: boolean
  /** Ours waits to be sent, or has an edit that must not be. */
  isEdited: boolean
  /** This device may write to the vault, and add a record like this one. */
  mayWrite: boolean
  mayAdd: boolean
  isPersonal: boolean
  isNumberedInOrder: boolean
  now: number
}

/**
 * Nearly always, theirs follows ours and is stored. The exceptions are servers and folders that have lost something:
 * whoever still has it sends it again, and the answer to that push is then the conflict that `decideConflict` resolves.
 */
export function decideDelivery(delivery: Delivery): Step[] {
  const { ours, theirs, relation, isGone, isEdited, mayWrite, mayAdd, isPersonal, isNumberedInOrder, now } = delivery
  // Its push meets theirs.
  if (isEdited) return []
  if ('failure' in theirs) {
    // Otherwise devices that have never seen ours would take theirs.
    if (theirs.failure.code === SYNC_ROLLBACK && ours && mayWrite) return ['refuse theirs', 'rebase', 'send']
    if (theirs.failure.code !== SYNC_WITHHELD) return ['refuse theirs']
    // The server no longer has the item. Whoever goes on syncing it sends it again.
    if (!ours) return ['clear quarantine']
    return ours.localOnly ? ['clear quarantine', 'rebase'] : ['clear quarantine', 'rebase', 'send']
  }
  if ('deletion' in theirs) {
    if (!ours) return ['delete']
    const isOutdated = relation === 'older' || relation === 'forked'
    if (!isOutdated || ours.localOnly || !mayWrite) return ['plan deletion']
    return mayAdd ? ['send'] : []
  }
  // Nobody deletes settings: another record has taken them over, perhaps in the folder that the vault was in.
  const isTakenOver = !ours && theirs.entity.type === 'synced_settings'
  if (relation === 'older' && !isTakenOver) {
    // Files of a shared folder may return by themselves. A server's only excuse is a deletion that it never heard of,
    // because the person's vault was in a folder at that time.
    const isExcused = !isNumberedInOrder || (!ours && isPersonal)
    if (!isExcused) return ['refuse theirs']
    return ours ? ['send'] : ['repeat deletion']
  }
  // Whoever sends it again has kept ours in a copy.
  if (relation === 'newer' && isGone && mayWrite && isCopiedInConflict(theirs.entity))
    return ['store theirs', 'delete theirs']
  if (relation === 'forked' && ours && mayWrite && !isSameWriting(ours, theirs.entity)) return ['send']
  if (relation === 'twin' && ours && mayWrite)
    return isHistoryType(ours.type)
      ? decideHistory(ours, theirs.entity)
      : mergeOrCopy(ours, theirs.entity, undefined, now)
  const isRecordedAgain =
    ours?.type === 'session_log' && theirs.entity.type === 'session_log' && ours.endedAt !== theirs.entity.endedAt
  return isRecordedAgain ? ['store theirs', 'drop log content'] : ['store theirs']
}

/** A change of this device that the server has refused, because another device was first. */
export interface Conflict {
  /** The record as it is now, since it may have been edited again. Undefined if it was deleted here. */
  ours: Entity | undefined
  /** With the passwords that only this device has. Undefined if the record was deleted there. */
  theirs: Entity | undefined
  /** What theirs is to the newest version that this device has seen. */
  relation: Comparison
  /** Whoever wrote or deleted theirs had seen ours. */
  isSeen: boolean
  /** The last version that both sides had. */
  base: Entity | undefined
  /** There is nothing to merge with: theirs stays on the device of its author, or somebody has spoilt it. */
  isUnreadable: boolean
  /** The person has kept or restored ours after an earlier deletion. */
  isKept: boolean
  /** The person has been asked about deletions, and has not answered. Until then, none is carried out. */
  isHolding: boolean
  isNumberedInOrder: boolean
  now: number
}

/**
 * Two devices have changed the same record, and this one came second. What follows depends on what each of them has
 * done, and on whether one of them had seen the other's version. Usually neither had, since both started from `base`.
 *
 * Both have edited it. What only one side has changed is taken from that side, field by field. If both have changed the
 * same field, theirs stays under the record's id, because others have it already, and ours goes on as a copy. Only
 * people's work is copied: of a tag or a key, theirs wins.
 *
 * Edited here, deleted there. Our edit outlives the deletion as a copy, unless its author had seen that edit, or only
 * the device has noted something. What is never copied is deleted, but by the rules for deletions, so that a person is
 * asked if there are many. Whoever keeps or restores a record, or has edited it when they are asked about deletions, has
 * it back under its own id.
 *
 * Deleted here, edited there. The edit wins, and the record returns. Only of records that are never copied, the deletion
 * is repeated.
 *
 * Deleted on both sides. Nothing is left to decide.
 *
 * All this changes if the server has lost something, since it was restored from a backup, or if a folder has. Then
 * theirs may be older than what we have seen ("older"), or written by somebody who will never see that ("forked"). A
 * version that was replaced once must not return: ours, or our deletion, is sent on top of it. Of two forked versions
 * neither may vanish, so they clash as above, but without a common base; and a deletion that has not seen theirs is told
 * to the others again, since they may still have what was deleted.
 */
export function decideConflict(conflict: Conflict): Step[] {
  const { ours, theirs, relation, isSeen, base, isUnreadable, isNumberedInOrder, now } = conflict
  if (isUnreadable) return ours ? ['rebase', 'send'] : ['repeat deletion']
  if (isHistoryType(theirs?.type ?? ours?.type ?? '')) return decideHistory(ours, theirs)

  const isReplaced = relation === 'older' || relation === 'same'
  if (ours && isReplaced) {
    // Versions of a server follow each other, so an older one is an attempt to bring it back.
    const isRollback = theirs && relation === 'older' && isNumberedInOrder
    return isRollback ? ['refuse theirs', 'rebase', 'send'] : ['rebase', 'send']
  }
  if (ours && theirs) return mergeOrCopy(ours, theirs, isSeen ? ours : base, now)
  if (ours) {
    const isEdited = !isSeen && !(base && isSameWriting(ours, base))
    if (conflict.isKept || (conflict.isHolding && isEdited)) return ['note deletion', 'rebase', 'send']
    if (!isEdited) return ['settle', 'plan deletion']
    return isCopiedInConflict(ours)
      ? ['report conflict', 'copy ours', 'delete']
      : ['report conflict', 'settle', 'plan deletion']
  }
  if (theirs) {
    if (isReplaced || !isCopiedInConflict(theirs)) return ['report conflict', 'store theirs', 'delete theirs']
    // Others must learn that the version which was deleted is gone. It may still be in a folder.
    return relation === 'forked' ? ['report conflict', 'store theirs', 'send'] : ['report conflict', 'store theirs']
  }
  // Other devices may still hold the version that only our deletion has seen.
  return relation === 'older' || relation === 'forked' ? ['delete', 'repeat deletion'] : ['delete']
}

function mergeOrCopy(ours: Entity, theirs: Entity, base: Entity | undefined, now: number): Step[] {
  const merged = mergeEdits(base, ours, theirs)
  if (merged) {
    const isTheirs = isSameContent({ ...merged, updatedAt: 0 }, { ...theirs, updatedAt: 0 })
    return isTheirs ? ['store theirs'] : ['store theirs', editOf(theirs, merged, now)]
  }
  const isCopied = isCopiedInConflict(ours) && !isSameWriting(ours, theirs)
  return isCopied ? ['report conflict', 'copy ours', 'store theirs'] : ['report conflict', 'store theirs']
}

/** Replaces theirs by a new version. */
export const editOf = (theirs: Entity, merged: Entity, now: number): Merged => ({
  merged: { ...merged, updatedAt: Math.max(now, theirs.updatedAt + 1) },
})

/** Two people have run the same command, or one has cleared the history. Neither has to hear of it. */
function decideHistory(ours: Entity | undefined, theirs: Entity | undefined): Step[] {
  if (!theirs) return ['delete']
  const isSameCommand =
    ours?.type === 'command_history' && theirs.type === 'command_history' && ours.command === theirs.command
  // In a full list, new entries take the place of old ones. Both devices have chosen the same one.
  return ours && !isSameCommand ? ['copy ours', 'store theirs'] : ['store theirs']
}
