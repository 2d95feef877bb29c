import type { TeamStatement } from '../statements/codec.ts'
import { byVersion } from '../statements/shared-rows.ts'
import {
  isPurged,
  type DeletionRecord,
  type KeyHistory,
  type TeamStatementV3,
  type Tombstone,
} from '../statements/statement-v3.ts'
import { FUTURE_MAX_MS, isDatedBefore, KNOWN_AUTHZ, ownerSigned } from './check.ts'
import { catalogue } from './classify.ts'
import { eq, keyOf } from './compare.ts'
import { entriesOf, keepsCommits } from './key-history.ts'
import { checkShape } from './shape.ts'
import { PURGE_AFTER_MS } from './vaults.ts'

// A statement that the owner signed can replace all statements between it and the device's head: either as a newer
// anchor, or because it supersedes refused ones. It is compared with the head, because the device does not know the
// statements in between.

/** What the device knows about the chain in addition to its head. */
export interface LinkContext {
  /** The fingerprint of the owner's keys that verified the statement. */
  presentedFp: string
  ownerSignerRev: number
  /** The vaults whose deletion this device has seen. */
  seenDeleted: ReadonlyMap<string, KeyHistory>
  now: number
}

export const OWNER_CHANGED = 'it names another owner'
export const OWNER_KEY_CHANGED = "it is not signed with the owner's key this device knows"

export function ownerLinkRefusal(head: TeamStatement, c: TeamStatementV3, context: LinkContext): string | null {
  const { presentedFp, ownerSignerRev, now } = context
  const isLower = head.v === 3 && (c.authz < head.authz || c.catalogue < head.catalogue)
  const reasons: [boolean, string][] = [
    [c.teamId !== head.teamId, 'it is for another team'],
    [!ownerSigned(c), 'it is not signed by the owner'],
    [c.ownerId !== head.ownerId, OWNER_CHANGED],
    [keyOf(head, head.ownerId) !== presentedFp, OWNER_KEY_CHANGED],
    [keyOf(c, c.ownerId) !== presentedFp, "it does not list its signer's key as the owner"],
    [c.epoch <= head.epoch, 'it is not newer than this device’s head'],
    [c.signerRev < ownerSignerRev, 'its signerRev is below the owner’s highest'],
    [!KNOWN_AUTHZ.includes(c.authz) || !catalogue(c.catalogue), 'unknown version'],
    [isLower, 'a lower authz or catalogue'],
    [c.issuedAt > now + FUTURE_MAX_MS, 'it is dated more than 24 h ahead'],
    [isDatedBefore(c, head), 'it is dated before this device’s head'],
  ]
  return reasons.find(([fails]) => fails)?.[1] ?? checkShape(c)?.message ?? null
}

/** Checks a newer statement of the owner that the server offers to skip to. */
export function jumpRefusal(head: TeamStatement, anchor: TeamStatementV3, context: LinkContext): string | null {
  return ownerLinkRefusal(head, anchor, context) ?? vaultSetRefusal(head, anchor, true, context.seenDeleted)
}

/** Returns "split" if this device cannot determine whether it has verified the superseded statement. */
export function supersedesRefusal(
  head: TeamStatement,
  c: TeamStatementV3,
  hashes: ReadonlyMap<number, string>,
  context: LinkContext,
): string | null {
  if (!c.supersedes) return 'it supersedes nothing'
  const { epoch, hash } = c.supersedes
  if (epoch > head.epoch) return 'it supersedes a statement after this device’s head'
  const verified = hashes.get(epoch)
  if (verified === undefined) return 'split'
  if (verified !== hash) return 'it supersedes another statement than this device verified'
  return ownerLinkRefusal(head, c, context) ?? vaultSetRefusal(head, c, false, context.seenDeleted)
}

/** Checks that the statement keeps the key history of every vault in the head. */
function vaultSetRefusal(
  head: TeamStatement,
  c: TeamStatementV3,
  isJump: boolean,
  seenDeleted: ReadonlyMap<string, KeyHistory>,
): string | null {
  const entries = entriesOf(c)
  for (const [vaultId, before] of entriesOf(head)) {
    const after = entries.get(vaultId)
    if (!after) {
      // Before version 3, purged vaults left no tombstone.
      const mayBeGone = head.v !== 3 && isJump && c.issuedAt >= head.issuedAt + PURGE_AFTER_MS
      if (!mayBeGone) return `vault ${vaultId} is left out`
    } else if (isPurged(before)) {
      if (!eq(before, after)) return `purged vault ${vaultId} changes`
    } else if (isPurged(after)) {
      if (!mayBePurged(head, c, before, after)) return `vault ${vaultId} is purged before it could be`
    } else if (head.v === 3) {
      const change = historyChange(before, after)
      if (change) return `vault ${vaultId} ${change}`
    }
  }
  const restored = c.vaults.find((vault) => {
    const seen = seenDeleted.get(vault.vaultId)
    return seen && !keepsCommits(seen, vault)
  })
  return restored ? `restored vault ${restored.vaultId} has other commitments than this device recorded` : null
}

function mayBePurged(
  head: TeamStatement,
  c: TeamStatementV3,
  before: KeyHistory | DeletionRecord,
  { epoch, signedBy, purgedAt }: Tombstone,
): boolean {
  if (purgedAt > c.issuedAt) return false
  const isOfHead = 'purgeAfter' in before && before.epoch === epoch && before.signedBy === signedBy
  if (isOfHead && purgedAt >= before.purgeAfter) return true
  return epoch > head.epoch && purgedAt >= head.issuedAt + PURGE_AFTER_MS
}

function historyChange(before: KeyHistory, after: KeyHistory): string | null {
  if (!keepsCommits(before, after)) return 'has other commitments'
  if (after.keyVersion < before.keyVersion) return 'lowers keyVersion'
  if (after.legacyThrough < before.legacyThrough) return 'lowers legacyThrough'
  const known = new Set(before.keyCommits.map(byVersion))
  const isLate = ({ k }: { k: number }): boolean => !known.has(k) && k <= before.keyVersion && k > before.legacyThrough
  return after.keyCommits.some(isLate) ? 'adds a commitment for an existing version' : null
}
