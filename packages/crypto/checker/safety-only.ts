/*
 * Decides whether a change to a team statement only makes it safer. changes compares the two
 * statements part by part and yields a verdict for each difference, and vaultChanges does the same
 * within one vault. isSafetyOnly reads the verdicts lazily and stops at the first false, so the
 * code after a false verdict may rely on the earlier checks having passed. Two equal statements
 * yield nothing and do not count as safer.
 */
import { byUser, byVault } from '../statements/shared-rows.ts'
import type { TeamStatementV3, Vault } from '../statements/statement-v3.ts'
import { defOf, itemChange, itemPairs } from './classify.ts'
import { eq, indexBy, isLive, isNarrower } from './compare.ts'
import { isPlainMember } from './permissions.ts'

/** Only the owner may rotate the key of a vault with this many commitments. */
export const NON_OWNER_COMMIT_MAX = 50

/** The fields that only the owner may change, in the order in which they are checked. */
export const OWNER_FIELDS = [
  'name',
  'ownerId',
  'transferTo',
  'formerOwners',
  'roles',
  'governance',
  'recordSessions',
  'closedVersions',
] as const
const UNTOUCHED = [...OWNER_FIELDS, 'deletedVaults', 'authz', 'catalogue'] as const

/**
 * Whether the only changes are removals, narrower access, rotations and stricter policies, with at least one of them.
 */
export function isSafetyOnly(prev: TeamStatementV3, next: TeamStatementV3): boolean {
  let isSafer = false
  for (const isSafe of changes(prev, next)) {
    if (!isSafe) return false
    isSafer = true
  }
  return isSafer
}

/** Yields for each change whether it improves safety. */
function* changes(prev: TeamStatementV3, next: TeamStatementV3): Generator<boolean> {
  if (next.checkpoint || next.supersedes || UNTOUCHED.some((field) => !eq(prev[field], next[field]))) yield false
  const members = indexBy(next.members, byUser)
  const removed = indexBy(next.removed, byUser)
  const gone = new Set<string>()
  for (const member of prev.members) {
    const after = members.get(member.userId)
    if (after && eq(member, after)) continue
    // A changed member also enters here, but its verdict is false and ends the check. In later
    // steps gone therefore holds only plain members that were removed.
    gone.add(member.userId)
    yield !after && isPlainMember(member) && removed.get(member.userId)?.fp === member.fp
  }
  // The members outside gone are unchanged, so a surplus row is a newcomer. If one of three
  // members left, more than two rows are too many.
  if (next.members.length > prev.members.length - gone.size) yield false
  const removedBefore = indexBy(prev.removed, byUser)
  // A new or altered tombstone is accepted only for a member removed in this change.
  if (next.removed.some(({ userId, fp }) => removedBefore.get(userId)?.fp !== fp && !gone.has(userId))) yield false
  if (prev.removed.some(({ userId }) => !removed.has(userId))) yield false

  if (next.vaults.length !== prev.vaults.length) yield false
  const vaults = indexBy(next.vaults, byVault)
  for (const vault of prev.vaults) {
    const after = vaults.get(vault.vaultId)
    if (after) yield* vaultChanges(vault, after, gone, next.issuedAt)
    else yield false
  }
  for (const { key, before, after } of itemPairs(prev, next)) {
    const row = defOf(next.catalogue, key)
    const kind = itemChange(row, before, after, next.issuedAt)
    if (kind === 'same') continue
    // A stricter apps.minVersion does not count, although it is a tightening.
    const isSafer = kind === 'cancel' || kind === 'cleanup' || (kind === 'tightening' && key !== 'apps.minVersion')
    yield isSafer && row !== undefined && row.changedBy !== 'owner'
  }
}

function* vaultChanges(prev: Vault, next: Vault, gone: Set<string>, at: number): Generator<boolean> {
  if (next.logging !== prev.logging || next.legacyThrough !== prev.legacyThrough) yield false
  const isRotated = next.keyVersion === prev.keyVersion + 1
  const commits = prev.keyCommits.length
  // A vault with 49 commitments may still gain the fiftieth, but one with 50 may not rotate here.
  if (isRotated) yield commits < NON_OWNER_COMMIT_MAX && next.keyCommits.length === commits + 1
  else if (next.keyVersion !== prev.keyVersion || !eq(prev.keyCommits, next.keyCommits)) yield false

  // A row that left with its member, or that had expired when the key rotated, adds no verdict,
  // because the removal or the rotation has already given one.
  const access = indexBy(next.access, byUser)
  for (const row of prev.access) {
    const after = access.get(row.userId)
    if (after) {
      if (!eq(row, after)) yield isNarrower(after, row)
    } else if (!gone.has(row.userId) && (!isRotated || isLive(row, at))) yield true
  }
  const before = indexBy(prev.access, byUser)
  if (next.access.some(({ userId }) => !before.has(userId))) yield false
}
