import { internalError } from '#core-model/errors'
import { isCryptoError } from '../provider.ts'
import { decodeAnyTeamStatement, encodeAnyTeamStatement, type TeamStatement } from '../statements/codec.ts'
import { byVault } from '../statements/shared-rows.ts'
import { isPurged, type DeletedVault, type TeamStatementV3 } from '../statements/statement-v3.ts'
import { isSafetyOnly } from './safety-only.ts'
import { tombstoneOf } from './vaults.ts'

/** The revision of this version's checker. An owner must never sign with a lower one than before. */
export const verifierRev = 1

/** Creates the draft of the next statement. Drafts never have version 1, which is outdated. */
export function nextDraft(base: TeamStatementV3, prevHash: string, now: number, signerId: string): TeamStatementV3
export function nextDraft(base: TeamStatement, prevHash: string, now: number, signerId: string): TeamStatement
export function nextDraft(base: TeamStatement, prevHash: string, now: number, signerId: string): TeamStatement {
  const draft = structuredClone(base)
  const chain = { epoch: base.epoch + 1, prev: prevHash, issuedAt: now }
  if (draft.v !== 3) return { ...draft, ...chain, v: 2 }
  const { checkpoint: _, supersedes: __, ...content } = draft
  return { ...content, ...chain, signedBy: signerId, signerRev: verifierRev }
}

/**
 * Replaces deletion records that are due by tombstones. Not done for safety changes by other signers than the owner,
 * because only pure safety changes fit into a full chain.
 */
export function autoPurge(prev: TeamStatementV3, draft: TeamStatementV3, isOwner: boolean): void {
  const known = new Set(prev.deletedVaults.map(byVault))
  const purged = draft.deletedVaults.map((entry): DeletedVault => {
    const isDue = !isPurged(entry) && entry.purgeAfter <= draft.issuedAt && known.has(entry.vaultId)
    return isDue ? tombstoneOf(entry, draft.issuedAt) : entry
  })
  const isAnyDue = purged.some((entry, i) => entry !== draft.deletedVaults[i])
  if (isAnyDue && (isOwner || !isSafetyOnly(prev, draft))) draft.deletedVaults = purged
}

/** Returns the body to sign, and the statement as everybody will parse it. */
export function canonicalDraft(draft: TeamStatement): { bytes: Uint8Array; next: TeamStatement } {
  try {
    const bytes = encodeAnyTeamStatement(draft)
    return { bytes, next: decodeAnyTeamStatement(bytes) }
  } catch (error) {
    if (!isCryptoError(error)) throw error
    const details = { rule: 'shape', path: 'body' }
    throw internalError('TEAM_CHANGE_NOT_ALLOWED', `This change can't be signed: ${error.message}`, details)
  }
}
