import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { Id } from '#core-model/base'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { Entity } from '#core-model/records/entities'
import { textHash } from '#core-model/records/stamps'
import type { OutboxEntry } from '#store/side-tables'

/**
 * Identifies a version of an item: a number that increases with each push, and the time of the edit.
 */
const Stamp = z.tuple([z.int().min(0), z.number()])
export type Stamp = z.infer<typeof Stamp>

/** What devices tell each other about a version. Sent encrypted, within the item. */
export const Origin = z.object({
  /** The versions that the author had seen, newest first. */
  past: z.array(Stamp),
  /** Passwords stay on the author's device. Without this, a missing password means that there is none. */
  withheld: z.boolean().optional(),
  /**
   * The numbers of the versions that have changed the passwords, newest first, as far as the author has seen theirs:
   * whoever keeps passwords sends the item without. Authors with an earlier version of the application send none. Theirs are
   * negative here, and 0 stands for all from before the update.
   */
  passwordsSeen: z.array(z.int()).optional().catch(undefined),
  /**
   * Stands for the login of a host that stays on the author's device, without revealing it: only an equal login has the
   * same texts.
   */
  kept: z.record(z.string(), z.string().nullable()).optional().catch(undefined),
})
export type Origin = z.infer<typeof Origin>

/** With what a host or a group logs in, apart from its secrets. */
export type Login = Pick<ConfigOverrides, 'identityId' | 'keyId'>

export function loginOf(entity: Entity | undefined): Login | undefined {
  if (!entity || !('config' in entity)) return undefined
  const { identityId, keyId } = entity.config
  return { ...(identityId !== undefined && { identityId }), ...(keyId !== undefined && { keyId }) }
}

/** `past` is missing if an older version of the application wrote it. */
export type Version = Readonly<Pick<Entity, 'updatedAt' | 'seq'>> & {
  past?: readonly Stamp[] | undefined
  login?: Login | undefined
  kept?: Origin['kept']
  /** Missing if they are not part of it. */
  passwords?: Mark['passwords']
  passwordsSeen?: Mark['passwordsSeen']
  /** This version is a deletion. */
  deleted?: true | undefined
}

/** A deletion that says what its author had seen. Sent encrypted too. Older clients and servers drop it. */
export const Deletion = z.object({
  deleted: z.literal(true),
  updatedAt: z.number(),
  seq: z.int().optional(),
  past: z.array(Stamp),
  /** The id under which the record goes on in another vault. */
  movedTo: Id.optional().catch(undefined),
  /** Missing if an older version of the application wrote it. */
  movedToVaultId: Id.optional().catch(undefined),
})
export type Deletion = z.infer<typeof Deletion>

/** The newest version of an item that this device has received or sent, so that no server can restore an older one. */
export interface Mark {
  at: number
  seq?: number
  past?: readonly Stamp[]
  /** The item was deleted, by this version or after it. */
  deleted?: true
  /** The versions that were deleted before this one, of which the deletion had not heard, took their place. */
  gone?: readonly Stamp[]
  /** Other vaults may have an item with the same id. */
  vaultId?: string
  /**
   * While credentials are not synced, each device has its own login for a host. This is the one that the others know, or
   * of a deleted host, the one that it had here.
   */
  login?: Login | undefined
  kept?: Origin['kept']
  /** The newest passwords of the others that this device has seen, as hashes by name. */
  passwords?: Readonly<Record<string, string>> | undefined
  /** See `Origin`. */
  passwordsSeen?: readonly number[] | undefined
}

/**
 * What a served version is to a device that has seen another one.
 *
 * - `newer`: its author had seen ours.
 * - `same`: it is ours.
 * - `older`: we have replaced or deleted it. The server has lost ours, or pretends to.
 * - `forked`: neither author had seen the other's version, since one of them was lost. Both must survive.
 */
export type Relation = 'newer' | 'same' | 'older' | 'forked'
/**
 * A `twin` has the stamp of ours, but other content: two devices have written at the same moment, and chosen the same
 * number.
 */
export type Comparison = Relation | 'twin'

/**
 * A device that was away for more edits of an item than this counts as seen by their authors. Each takes about 20 bytes,
 * and only settings are edited that often.
 */
const PAST_MAX = 100
/**
 * The largest step between two numbers. If the clocks of two devices are behind, both date their edits right after the
 * version that they have edited, so that only the number tells them apart.
 */
const STEP_MAX = 0x1000
/**
 * A higher number is invalid, and would stop the sync. A teammate's device may have sent this one: the times and the past
 * still tell later versions apart.
 */
const HIGHEST = Number.MAX_SAFE_INTEGER
/** Added after a deletion, because other devices may have written versions that this device never saw. */
const UNSEEN_NUMBERS = 1000 * STEP_MAX

/**
 * The only place that decides which of two versions is newer. `served` is undefined for a deletion that does not say
 * what its author had seen. `isLost`: the server had lost our version.
 */
export function relationOf(
  mark: Mark | undefined,
  served: Version | undefined,
  { isNumberedInOrder = true, isLost = false } = {},
): Relation {
  if (!mark) return 'newer'
  if (!served)
    // Whoever deletes an item has seen it, but if it was edited, perhaps only an older version.
    return isLost && mark.past && mark.past.length > 0 ? 'forked' : 'newer'
  const [ours, theirs] = [stampOf({ updatedAt: mark.at, seq: mark.seq }), stampOf(served)]
  if (isSame(ours, theirs)) return mark.deleted === served.deleted ? 'same' : mark.deleted ? 'older' : 'newer'
  const isReplaced = mark.past?.some((stamp) => isSame(stamp, theirs))
  // Of two deletions that knew nothing of each other, the author may have seen only one.
  if (isReplaced && mark.deleted) return 'older'
  if (served.past?.some((stamp) => isSame(stamp, ours))) return 'newer'
  if (isReplaced) return 'older'
  if (!mark.past || !served.past) return isNumberedInOrder ? relationByNumber(mark, served) : 'newer'
  // Neither knows the other, unless that was too long ago.
  if (ours[0] < oldestOf(served.past, theirs)) return 'newer'
  return theirs[0] < oldestOf(mark.past, ours) ? 'older' : 'forked'
}

/**
 * What the passwords that somebody has sent are to those that this device has seen. They give way only to those of
 * somebody who had seen them.
 */
export function relationOfPasswords(mark: Mark | undefined, version: Partial<Version>): Relation {
  const [ours = [], theirs] = [mark?.passwordsSeen, version.passwordsSeen]
  const [newest = 0] = ours
  if (theirs && (theirs.length === 0 || ours.indexOf(theirs[0]!) > 0)) return 'older'
  if (isDeepStrictEqual(version.passwords, mark?.passwords)) return 'same'
  // Earlier versions of the application may have seen ours, and do not say it.
  const isUnclear = !theirs || newest <= 0 || theirs.some((number) => number < 0 && !ours.includes(number))
  return isUnclear || theirs.includes(newest) ? 'newer' : 'forked'
}

/** Whether this is the version that the mark stands for, and not a later edit. */
export const isMarked = ({ seq, updatedAt }: Version, mark: Mark | undefined): boolean =>
  mark !== undefined && seq === mark.seq && updatedAt === mark.at

/** Whether a person had deleted this version, and a device that has not heard of that sends it again. */
export const isGone = (version: Version, mark: Mark | undefined): boolean =>
  mark?.gone?.some((stamp) => isSame(stamp, stampOf(version))) === true

/** Whether the author had seen the earlier version, or it is the same. */
export function isBasedOn(version: Version, earlier: Version): boolean {
  return [stampOf(version), ...(version.past ?? [])].some((stamp) => isSame(stamp, stampOf(earlier)))
}

/**
 * The stamp and the past of the version to send. An unchanged item that is sent again keeps its stamp, as it could
 * otherwise replace a newer version on another device. `changeId` is the same when a change is repeated.
 */
export function nextVersion(
  { updatedAt, seq }: Version,
  mark: Mark | undefined,
  changeId: string,
): Version & { seq: number } {
  if (!mark) return { updatedAt, seq: Math.min((seq ?? 0) + 1, HIGHEST), past: [] }
  if (!mark.deleted && seq !== undefined && seq === mark.seq && updatedAt === mark.at)
    return { updatedAt, seq, past: mark.past }
  const past = pastWith(mark)
  const highest = Math.max(seq ?? 0, ...past.map(([number]) => number))
  const step = 1 + (parseInt(textHash(changeId).slice(0, 8), 16) % STEP_MAX)
  const next = highest + step + (mark.deleted ? UNSEEN_NUMBERS : 0)
  return { updatedAt, seq: Math.min(next, HIGHEST), past }
}

/**
 * The deletion to send. It keeps the number of what was deleted, since older versions of the application compare it.
 * Without a mark, what this device has deleted either came from such a version, or no server has ever had it. Only the
 * first may delete what others have.
 */
export function nextDeletion(
  { createdAt: deletedAt, baseRevision }: Pick<OutboxEntry, 'createdAt' | 'baseRevision'>,
  mark: Mark | undefined,
  place: Pick<Deletion, 'movedTo' | 'movedToVaultId'> = {},
): Deletion | undefined {
  if (!mark) return baseRevision > 0 ? undefined : { deleted: true, updatedAt: deletedAt, past: [], ...place }
  const { at, seq, past } = mark
  if (!mark.deleted)
    return { deleted: true, updatedAt: Math.max(deletedAt, at + 1), seq, past: pastWith(mark), ...place }
  return past && { deleted: true, updatedAt: at, seq, past: [...past], ...place }
}

/** The mark after a version was stored. */
export function markOf(version: Version, vaultId?: string, before?: Mark): Mark {
  const { updatedAt: at, seq, past, deleted, login, kept } = version
  let { passwords, passwordsSeen }: Partial<Version> = before ?? { passwordsSeen: login && [] }
  const relation = relationOfPasswords(before, version)
  if (version.passwords && relation !== 'older') {
    passwords = version.passwords
    const changes = version.passwordsSeen ?? ((relation === 'same' && passwordsSeen) || [-(seq ?? 0)])
    passwordsSeen = [...new Set([...changes, ...(passwordsSeen ?? [])])].slice(0, PAST_MAX)
  }
  // What this device has merged or kept in a copy must not return as a new version.
  const isUnaware = before !== undefined && ['forked', 'older'].includes(relationOf(before, version))
  const seen = past && joinPasts(past, isUnaware ? pastWith(before) : (before?.past ?? []))
  const gone = before?.deleted && isUnaware && !deleted ? pastWith(before) : before?.gone
  return {
    at,
    ...(seq !== undefined && { seq }),
    ...(seen && { past: seen }),
    ...(deleted && { deleted }),
    ...(gone && { gone }),
    ...(vaultId && { vaultId }),
    ...(login && { login }),
    ...(kept && { kept }),
    ...(passwords && { passwords }),
    ...(passwordsSeen && { passwordsSeen }),
  }
}

/** The mark of somebody who has also sent this version, and does not know whether it has arrived. */
export function withSent(known: Mark | undefined, sent: Version, vaultId?: string): Mark {
  if (known && isMarked(sent, known)) return known
  if (!known || (known.seq ?? 0) < (sent.seq ?? 0))
    return markOf({ ...sent, past: known ? pastWith(known) : [] }, vaultId, known)
  return { ...known, past: joinPasts(known.past ?? [], [stampOf(sent)]) }
}

const pastWith = ({ at, seq = 0, past = [] }: Mark): Stamp[] => [[seq, at] as Stamp, ...past].slice(0, PAST_MAX)
const joinPasts = (one: readonly Stamp[], other: readonly Stamp[]): Stamp[] =>
  [...one, ...other.filter((stamp) => !one.some((known) => isSame(known, stamp)))]
    .toSorted(([a], [b]) => b - a)
    .slice(0, PAST_MAX)
const stampOf = ({ seq = 0, updatedAt }: Version): Stamp => [seq, updatedAt]
const isSame = ([seq, at]: Stamp, [otherSeq, otherAt]: Stamp): boolean => seq === otherSeq && at === otherAt
const oldestOf = (past: readonly Stamp[], own: Stamp): number => Math.min(own[0], ...past.map(([seq]) => seq))

/** For versions of an application that did not send the past. */
function relationByNumber({ at, seq, deleted }: Mark, served: Version): Relation {
  const [ours, theirs] =
    served.seq === undefined ? [at, served.updatedAt] : seq === undefined ? [0, 1] : [seq, served.seq]
  if (theirs !== ours) return theirs < ours ? 'older' : 'newer'
  return deleted ? 'older' : served.seq === undefined ? 'same' : 'forked'
}
