import { z } from 'zod'
import type { Entity } from '#core-model/records/entities'

/**
 * Identifies a version of an item: a number that increases with each push, and the time of the edit. Two devices may
 * use the same number, if the server has lost the first version or if they share a folder.
 */
const Stamp = z.tuple([z.int().min(0), z.number()])
export type Stamp = z.infer<typeof Stamp>

/** What devices tell each other about a version. Sent encrypted, within the item. */
export const Origin = z.object({
  /** The versions that the author had seen, newest first. */
  past: z.array(Stamp),
  /** Passwords stay on the author's device. Without this, a missing password means that there is none. */
  withheld: z.boolean().optional(),
})
export type Origin = z.infer<typeof Origin>

/** `past` is missing if an older version of the application wrote it. */
export type Version = Readonly<Pick<Entity, 'updatedAt' | 'seq'>> & { past?: readonly Stamp[] | undefined }

/** The newest version of an item that this device has received or sent, so that no server can restore an older one. */
export interface Mark {
  at: number
  seq?: number
  past?: readonly Stamp[]
  /** The item was deleted after this version. */
  deleted?: true
  /** Other vaults may have an item with the same id. */
  vaultId?: string
}

/** The server has lost all changes whose revisions are between these. */
export interface Loss {
  after: number
  before: number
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

/** Enough for the edits between two backups of a server. Each takes about 20 bytes per item. */
const PAST_MAX = 16
/** Added after a deletion, because other devices may have written versions that this device never saw. */
const UNSEEN_VERSIONS = 1000

/**
 * The only place that decides which of two versions is newer. `served` is null for a deletion, which does not say what
 * its author had seen. `revision` is the server's number of our version, and `losses` are what the server has lost.
 */
export function relationOf(
  mark: Mark | undefined,
  served: Version | null,
  { isNumberedInOrder = true, revision = 0, losses = [] as readonly Loss[] } = {},
): Relation {
  if (!mark) return 'newer'
  if (served === null) {
    const isLost = losses.some(({ after, before }) => revision > after && revision < before)
    // Whoever deletes an item has seen it, but if it was edited, perhaps only an older version.
    return isLost && mark.past && mark.past.length > 0 ? 'forked' : 'newer'
  }
  const [ours, theirs] = [stampOf({ updatedAt: mark.at, seq: mark.seq }), stampOf(served)]
  if (isSame(ours, theirs)) return mark.deleted ? 'older' : 'same'
  if (served.past?.some((stamp) => isSame(stamp, ours))) return 'newer'
  if (mark.past?.some((stamp) => isSame(stamp, theirs))) return 'older'
  if (!mark.past || !served.past) return isNumberedInOrder ? relationByNumber(mark, served) : 'newer'
  // Neither knows the other, unless that was too long ago.
  if (ours[0] < oldestOf(served.past, theirs)) return 'newer'
  return theirs[0] < oldestOf(mark.past, ours) ? 'older' : 'forked'
}

/**
 * The stamp and the past of the version to send. An unchanged item that is sent again keeps its stamp, as it could
 * otherwise replace a newer version on another device.
 */
export function nextVersion({ updatedAt, seq }: Version, mark: Mark | undefined): Version & { seq: number } {
  if (!mark) return { updatedAt, seq: (seq ?? 0) + 1, past: [] }
  if (!mark.deleted && seq !== undefined && seq === mark.seq && updatedAt === mark.at)
    return { updatedAt, seq, past: mark.past }
  const past = pastWith(mark)
  const highest = Math.max(seq ?? 0, ...past.map(([number]) => number))
  return { updatedAt, seq: highest + (mark.deleted ? UNSEEN_VERSIONS : 1), past }
}

/** The mark after a version was stored. */
export function markOf(version: Version, vaultId?: string, before?: Mark): Mark {
  const { updatedAt: at, seq, past } = version
  // What this device has merged or kept in a copy must not return as a new version.
  const isFork = before !== undefined && relationOf(before, version) === 'forked'
  const seen = isFork && past ? [...past, ...pastWith(before)].slice(0, PAST_MAX) : past
  return { at, ...(seq !== undefined && { seq }), ...(seen && { past: seen }), ...(vaultId && { vaultId }) }
}

const pastWith = ({ at, seq = 0, past = [] }: Mark): Stamp[] => [[seq, at] as Stamp, ...past].slice(0, PAST_MAX)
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
