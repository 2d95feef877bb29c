import type { Permission } from '#core-model/account/team-permissions'
import { byUser, byVault, type Access } from '../statements/shared-rows.ts'
import type { DeletedVault, Member, TeamStatementV3, Vault } from '../statements/statement-v3.ts'
import { indexBy, isLive } from './compare.ts'
import { permsOf, signersOf } from './permissions.ts'
import { refuse } from './refusal.ts'

/** Information of the caller that is not in the two statements. */
export interface CheckContext {
  side?: 'server' | 'device'
  /** The caller's current time. If omitted, the statement may be dated in the future. */
  now?: number
  /** The fingerprint of the keys that verified the signature. May only be omitted for the owner. */
  signerFp?: string
  /** The highest `signerRev` in the owner's statements of this chain. */
  ownerSignerRev?: number
  seenDeleted?: ReadonlySet<string>
  /** The sizes of the canonical bodies. If omitted, sizes are not checked. */
  bytes?: { prev: number; next: number }
  /** The highest application version that other accounts of the team have reported. */
  maxReportedVersion?: string
}

/** A change from one statement to the next, with indexes for all rules. */
export interface Change {
  prev: TeamStatementV3
  next: TeamStatementV3
  signerId: string
  context: CheckContext
  /**
   * The statement's own date. Expiry times and pending relaxations are compared with this and not with a clock, so that
   * every device gets the same result.
   */
  at: number
  /** Whether the member to whom the owner offered the team signs as its new owner. */
  isTakeOver: boolean
  /**
   * Whether the signer is the owner or takes over the team. All others are delegated signers, who have to follow more
   * rules.
   */
  isOwnerish: boolean
  before: Index
  after: Index
  /** The members that the later statement no longer lists. */
  gone: Map<string, Member>
  /** Everybody who may sign according to the earlier statement. */
  signers: Set<string>
  /** The signer's permissions according to the earlier statement. */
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

export function requirePermission({ perms }: Change, permission: Permission, path: string, rule: string): void {
  if (!perms.includes(permission)) refuse(rule, path, `The signer does not hold ${permission}`)
}

/** The signer's access to a vault in the earlier statement, unless it has expired. */
export function ownAccess({ signerId, at }: Change, vault: Vault): Access | undefined {
  return vault.access.find((row) => row.userId === signerId && isLive(row, at))
}

export function editAccess(change: Change, vault: Vault): boolean {
  return ownAccess(change, vault)?.permission === 'edit'
}

function indexOf(statement: TeamStatementV3): Index {
  return {
    members: indexBy(statement.members, byUser),
    vaults: indexBy(statement.vaults, byVault),
    deletedVaults: indexBy(statement.deletedVaults, byVault),
  }
}
