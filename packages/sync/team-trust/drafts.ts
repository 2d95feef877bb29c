import { MINUTE_MS } from '#core-model/expiry'
import { errorWithText } from '#core-model/error-text'
import { internalError } from '#core-model/errors'
import { classifyChange, defOf, effectiveItem, isPending, targetOf } from '#crypto/checker/classify'
import { keyHistory } from '#crypto/checker/key-history'
import { deletionOf } from '#crypto/checker/vaults'
import type { KeyRing } from '#crypto/envelope'
import type { TeamStatement } from '#crypto/statements/codec'
import { isPurged, type PolicyItem, type TeamStatementV3 } from '#crypto/statements/statement-v3'
import { vaultKeyCommitment } from '#crypto/statements/vault-key-commitment'
import type { TeamRecord } from './records.ts'

// The edits that signed team changes consist of. Each changes the draft of the next statement in place, in the draft's
// version, such that the checker of every device accepts it.

export function signMemberIn(draft: TeamStatement, userId: string, fp: string): void {
  const listed = draft.members.find((member) => member.userId === userId)
  if (listed && listed.fp !== fp) {
    const details = { userId, pinned: listed.fp, presented: fp }
    throw internalError('MEMBER_KEY_CHANGED', `Public keys of user ${userId} changed`, details)
  }
  if (listed) return
  if (draft.v === 3) draft.members.push({ userId, fp, role: 'member', confirmedBy: draft.signedBy })
  else draft.members.push({ userId, fp, role: 'member' })
}

export function draftRemoveMembers(draft: TeamStatement, userIds: readonly string[]): void {
  const isDropped = ({ userId }: { userId: string }) => userIds.includes(userId)
  if (draft.v === 3) {
    const gone = draft.members.filter(isDropped).map(({ userId, fp }) => ({ userId, fp }))
    const isGone = new Set(gone.map(({ userId }) => userId))
    draft.removed = [...draft.removed.filter(({ userId }) => !isGone.has(userId)), ...gone]
    draft.members = draft.members.filter((member) => !isDropped(member))
  } else draft.members = draft.members.filter((member) => !isDropped(member))
  for (const vault of draft.vaults) vault.access = vault.access.filter((row) => !isDropped(row))
  if (draft.transferTo && isDropped(draft.transferTo)) draft.transferTo = null
}

/** `ring` has all versions of the vault's key on this device. The statement cannot commit to a missing one. */
export function draftVault(draft: TeamStatement, vaultId: string, ring: KeyRing, logging: boolean): void {
  if (ring.size === 0 || draft.vaults.some((vault) => vault.vaultId === vaultId)) return
  const keyVersion = Math.max(...ring.keys())
  if (draft.v !== 3) {
    draft.vaults.push({ vaultId, keyVersion, access: [], logging })
    return
  }
  let legacyThrough = keyVersion
  while (legacyThrough > 0 && ring.has(legacyThrough)) legacyThrough--
  const keyCommits = [...ring]
    .filter(([k]) => k > legacyThrough)
    .toSorted(([a], [b]) => a - b)
    .map(([k, key]) => ({ k, c: vaultKeyCommitment(vaultId, k, key) }))
  const { signedBy, ownerId } = draft
  // A signer other than the owner starts with access for themselves only, and cannot turn on logging.
  const rights =
    signedBy === ownerId
      ? { access: [], logging }
      : { access: [{ userId: signedBy, permission: 'edit' as const }], logging: false }
  draft.vaults.push({ vaultId, keyVersion, legacyThrough, keyCommits, ...rights })
}

export function draftDeleteVault(draft: TeamStatement, vaultId: string): void {
  if (draft.v === 3) {
    const vault = draft.vaults.find((row) => row.vaultId === vaultId)
    if (vault) draft.deletedVaults.push(deletionOf(vault, draft.epoch, draft.signedBy, draft.issuedAt))
    draft.vaults = draft.vaults.filter((row) => row !== vault)
  } else draft.vaults = draft.vaults.filter((row) => row.vaultId !== vaultId)
}

/** Ends an offer of ownership, and the access that came only with it. */
export function draftNoOffer(draft: TeamStatement, offered: TeamRecord['offered']): void {
  draft.transferTo = null
  for (const vault of draft.vaults)
    vault.access = vault.access.filter(
      ({ userId, permission, expiresAt }) =>
        permission !== 'view' || expiresAt !== undefined || !offered[userId]?.includes(vault.vaultId),
    )
}

/** Nobody's previous access is restored. */
export function draftRestoreVault(draft: TeamStatement, vaultId: string): void {
  if (draft.v !== 3) throw internalError('VALIDATION', 'Only a v3 team restores a deleted vault')
  const entry = draft.deletedVaults.find((row) => row.vaultId === vaultId)
  if (!entry) throw internalError('NOT_FOUND', 'The vault is not in the signed list of deleted vaults')
  if (isPurged(entry)) throw errorWithText('TEAM_VAULT_DELETED')
  draft.deletedVaults = draft.deletedVaults.filter((row) => row !== entry)
  draft.vaults.push({ ...keyHistory(entry), logging: entry.logging, access: [] })
}

/**
 * `base` is the draft before the change. A `target` of null removes the policy. A relaxation by somebody other than the
 * owner takes effect after the team's delay, which later changes never shorten.
 */
export function draftPolicyItem(
  draft: TeamStatementV3,
  base: TeamStatementV3,
  key: string,
  target: Pick<PolicyItem, 'value' | 'mode' | 'reason'> | null,
): void {
  const { issuedAt: at, signedBy, ownerId, catalogue } = draft
  const before = base.policy.items.find((item) => item.key === key)
  let next: PolicyItem | undefined = target ? { key, ...target } : undefined
  if (signedBy !== ownerId) {
    const delayMs = base.governance.relaxDelayMinutes * MINUTE_MS
    const from = effectiveItem(before, at)
    const isRelaxation = classifyChange(defOf(catalogue, key), from, targetOf(next)) === 'relaxation'
    const pendingEnd = isPending(before, at) ? before.effectiveAt : undefined
    if (isRelaxation && from.mode !== 'unset' && (delayMs > 0 || pendingEnd !== undefined)) {
      const effectiveAt = Math.max(at + delayMs, pendingEnd ?? 0)
      next = { ...(next ?? { key, mode: 'unset' }), prior: from, effectiveAt }
    }
  }
  draft.policy.items = [...draft.policy.items.filter((item) => item.key !== key), ...(next ? [next] : [])]
}
