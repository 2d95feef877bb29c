import type { Permission } from '#core-model/account/team-permissions'
import { byUser, byVault, type Access } from '../statements/shared-rows.ts'
import type { DeletedVault, Member, TeamStatementV3, Vault } from '../statements/statement-v3.ts'
import { indexBy, isLive } from './compare.ts'
import { permsOf, signersOf } from './permissions.ts'
import { refuse } from './refusal.ts'

/** What the caller knows beside the two statements. */
export interface CheckContext {
  side?: 'server' | 'device'
  /** The caller's clock; without it a statement may be dated in the future. */
  now?: number
  /** The fingerprint of the keys that the signature was verified with. Only the owner may go without. */
  signerFp?: string
  /** The highest `signerRev` of the owner's statements in this chain. */
  ownerSignerRev?: number
  seenDeleted?: ReadonlySet<string>
  /** The sizes of the canonical bodies; without them no size is judged. */
  bytes?: { prev: number; next: number }
  /** The highest application version that other accounts of the team reported. */
  maxReportedVersion?: string
}

/** One step of a team's chain, indexed once for all rules. */
export interface Change {
  prev: TeamStatementV3
  next: TeamStatementV3
  signerId: string
  context: CheckContext
  /** The statement's own date: expiry and pending relaxations are judged by it, never by a clock. */
  at: number
  /** The member whom the owner offered the team signs as its new owner. */
  isTakeOver: boolean
  /** The owner signs, or who takes over. Everyone else is a delegated signer, bound by more rules. */
  isOwnerish: boolean
  before: Index
  after: Index
  /** The members that the later statement no longer lists. */
  gone: Map<string, Member>
  /** Everyone whom the statement before lets sign. */
  signers: Set<string>
  /** The signer's permissions, which only the statement before can give. */
  perms: readonly Permission[]
}

interface Index {
  members: Map<string, Member>
  vaults: Map<string, Vault>
  deletedVaults: Map<string, DeletedVault>
}

export function describeChange(
  prev: TeamStatementV3,
  next: TeamStatementV3,
  signerId: string,
  context: CheckContext,
): Change {
  const isTakeOver = prev.transferTo?.userId === signerId && next.ownerId === signerId
  const before = indexOf(prev)
  const after = indexOf(next)
  const signer = before.members.get(signerId)
  return {
    prev,
    next,
    signerId,
    context,
    at: next.issuedAt,
    isTakeOver,
    isOwnerish: isTakeOver || prev.ownerId === signerId,
    before,
    after,
    gone: indexBy(
      prev.members.filter(({ userId }) => !after.members.has(userId)),
      byUser,
    ),
    signers: signersOf(prev),
    perms: signer ? permsOf(prev, signer) : [],
  }
}

export function perm({ perms }: Change, permission: Permission, path: string, rule: string): void {
  if (!perms.includes(permission)) refuse(rule, path, `The signer does not hold ${permission}`)
}

/** The signer's access to a vault of the statement before, unless it has ended. */
export function own({ signerId, at }: Change, vault: Vault): Access | undefined {
  return vault.access.find((row) => row.userId === signerId && isLive(row, at))
}

export function editAccess(change: Change, vault: Vault): boolean {
  return own(change, vault)?.permission === 'edit'
}

function indexOf(statement: TeamStatementV3): Index {
  return {
    members: indexBy(statement.members, byUser),
    vaults: indexBy(statement.vaults, byVault),
    deletedVaults: indexBy(statement.deletedVaults, byVault),
  }
}
