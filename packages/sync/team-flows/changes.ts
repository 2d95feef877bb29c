import { errorWithText } from '#core-model/error-text'
import type { TeamGovernanceView, TeamRoleView, VaultAccess } from '#core-model/account/team-views'
import { internalError, isVelmarchError } from '#core-model/errors'
import { accessLiveAt } from '#core-model/expiry'
import type { AppliedPolicyMode, PolicyValue } from '#core-model/policy/policy-catalogue'
import type { VaultMemberView } from '#contract/api/vaults'
import { isSigningRole } from '#core-model/account/team-permissions'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { keyChanged, memberKeys } from '../team-trust/checked-keys.ts'
import { draftDeleteVault, draftPolicyItem, draftRemoveMembers, signMemberIn } from '../team-trust/drafts.ts'
import { dropRestorable } from '../team-trust/notes.ts'
import { amend, currentStatement } from '../team-trust/signing.ts'
import type { TrustState } from '../team-trust/state.ts'

// Each function signs one change of a team. Only then is the server asked to carry it out.

const notUpgraded = () => internalError('VALIDATION', 'This team has not been upgraded yet')

export const vaultNotSigned = () =>
  internalError('TEAM_VAULT_NOT_SIGNED', "This vault is not in the team's signed member list")

/** For changes that exist only in version 3 of the statements. */
const amendV3 = (state: TrustState, teamId: string, edit: (draft: TeamStatementV3) => void): Promise<void> =>
  amend(state, teamId, (draft) => {
    if (draft.v !== 3) throw notUpgraded()
    edit(draft)
  })

async function currentV3(state: TrustState, teamId: string): Promise<TeamStatementV3> {
  const statement = await currentStatement(state, teamId)
  if (statement?.v !== 3) throw notUpgraded()
  return statement
}

/** Null for a vault that does not belong to a team. */
export async function teamOfVault({ ports: { store, api } }: TrustState, vaultId: string): Promise<string | null> {
  const isWanted = ({ id }: { id: string }) => id === vaultId
  const vault = (await store.listVaults()).find(isWanted) ?? (await api['vaults.list']()).find(isWanted)
  return vault?.kind === 'team' ? vault.teamId : null
}

/** Adds the expiry times that the team has signed, whatever the server says. */
export async function withSignedEnds(
  state: TrustState,
  vaultId: string,
  members: VaultMemberView[],
): Promise<VaultMemberView[]> {
  await state.load()
  const teamId = await teamOfVault(state, vaultId)
  const statement = teamId === null ? undefined : state.heads.get(teamId)?.statement
  const access = statement?.vaults.find((vault) => vault.vaultId === vaultId)?.access ?? []
  const signed = new Map(access.map(({ userId, expiresAt }) => [userId, expiresAt ?? null]))
  return members.map((member) => {
    const expiresAt = signed.get(member.userId)
    return expiresAt === undefined ? member : { ...member, expiresAt }
  })
}

export interface Access {
  userId: string
  permission: VaultAccess
  fp: string
  /** "keep" leaves the expiry time as it is. */
  expiresAt: number | 'keep' | null
}

/** Returns the signed expiry time. Undefined if the server keeps no statements. */
export async function signAccess(
  state: TrustState,
  teamId: string,
  vaultId: string,
  { userId, permission, fp, expiresAt: wanted }: Access,
): Promise<{ expiresAt: number | null } | undefined> {
  const { now } = state
  let signed: { expiresAt: number | null } | undefined
  await amend(state, teamId, (draft) => {
    signMemberIn(draft, userId, fp)
    const vault = draft.vaults.find((row) => row.vaultId === vaultId)
    if (!vault) throw vaultNotSigned()
    // The owner can open every vault, and has no access row.
    if (userId === draft.ownerId) {
      signed = { expiresAt: wanted === 'keep' ? null : wanted }
      return
    }
    const before = vault.access.find((row) => row.userId === userId)
    const expiresAt = wanted === 'keep' ? keptEnd(before, now) : wanted
    signed = { expiresAt }
    const row = { userId, permission, ...(expiresAt !== null && { expiresAt }) }
    vault.access = [...vault.access.filter((other) => other !== before), row]
  })
  return signed
}

/** Changing the permission must not renew an access that has expired. */
export function keptEnd(access: { expiresAt?: number | null | undefined } | undefined, now: number): number | null {
  if (access && accessLiveAt(access.expiresAt, now)) return access.expiresAt ?? null
  throw errorWithText('VALIDATION_accessEnded')
}

export async function signRevoke(state: TrustState, vaultId: string, userId: string): Promise<void> {
  const teamId = await teamOfVault(state, vaultId)
  if (teamId === null) return
  await amend(state, teamId, ({ vaults }) => {
    const vault = vaults.find((row) => row.vaultId === vaultId)
    if (vault) vault.access = vault.access.filter((row) => row.userId !== userId)
  })
  await dropRestorable(state, teamId, userId, vaultId)
}

export async function signRemoveMember(state: TrustState, teamId: string, userId: string): Promise<void> {
  await amend(state, teamId, (draft) => draftRemoveMembers(draft, [userId]))
  await dropRestorable(state, teamId, userId)
}

/**
 * Whoever left by themselves is still signed, with access that they would have again as soon as they join. `email` is
 * the address that is invited. Who came and left between two refreshes has no name here, and may be meant, unless the
 * server was restored from a backup and has lost them.
 */
export async function signFormerMemberOut(state: TrustState, teamId: string, email: string): Promise<void> {
  await state.load()
  const team = state.teams.find(teamId)
  const statement = state.heads.get(teamId)?.statement
  if (!team || !statement) return
  const { names } = state.record(teamId)
  const address = email.trim().toLowerCase()
  for (const { userId } of statement.members) {
    if (userId === statement.ownerId || team.members.some((listed) => listed.userId === userId)) continue
    const name = names[userId]?.toLowerCase()
    const mayBeMeant = name === undefined ? await hasAccount(state, userId) : isNameOf(address, name)
    if (!mayBeMeant) continue
    await signRemoveMember(state, teamId, userId).catch((error: unknown) => {
      const isRefused = isVelmarchError(error, 'FORBIDDEN') || isVelmarchError(error, 'TEAM_CHANGE_NOT_ALLOWED')
      throw isRefused ? errorWithText('CONFLICT_formerMember') : error
    })
  }
}

const isNameOf = (address: string, name: string): boolean => name === address || name.endsWith(` (${address})`)

const hasAccount = ({ keys }: TrustState, userId: string): Promise<boolean> =>
  keys.fresh(userId).then(
    () => true,
    (error: unknown) => {
      if (isVelmarchError(error, 'NOT_FOUND')) return false
      throw error
    },
  )

export async function signVaultLogging(state: TrustState, vaultId: string, logging: boolean): Promise<void> {
  const teamId = await teamOfVault(state, vaultId)
  if (teamId === null) return
  await amend(state, teamId, ({ vaults }) => {
    const vault = vaults.find((row) => row.vaultId === vaultId)
    if (vault) vault.logging = logging
  })
}

export async function signVaultRemoved(state: TrustState, vaultId: string): Promise<void> {
  const teamId = await teamOfVault(state, vaultId)
  if (teamId === null) return
  const vault = (await state.ports.store.listVaults()).find(({ id }) => id === vaultId)
  await amend(state, teamId, (draft) => draftDeleteVault(draft, vaultId))
  if (vault)
    await state.update(teamId, ({ deletedNames }) => ({ deletedNames: { ...deletedNames, [vaultId]: vault.name } }))
}

/** `wanted` is the fingerprint that the person has seen, or somebody has asked for. No other one may be signed. */
export async function confirmTeamMember(
  state: TrustState,
  teamId: string,
  userId: string,
  wanted?: string,
): Promise<void> {
  const { fp, keys } = await memberKeys(state, teamId, userId)
  if (wanted !== undefined && wanted !== fp) throw internalError('MEMBER_KEY_CHANGED', 'The member has another key now')
  await amend(state, teamId, (draft) => signMemberIn(draft, userId, fp))
  await state.pinKeys(userId, keys)
}

/** `roleId` is one of the team's custom roles. */
export async function signMemberRole(
  state: TrustState,
  teamId: string,
  userId: string,
  role: 'admin' | 'member',
  roleId?: string,
): Promise<void> {
  const { members, ownerId, roles } = await currentV3(state, teamId)
  const listed = members.find((member) => member.userId === userId)
  if (!listed || userId === ownerId) throw internalError('VALIDATION', 'Not a member of the team')
  const { fp } = listed
  const isSigning = role === 'admin' || roles.some((known) => known.roleId === roleId && isSigningRole(known))
  if (isSigning && (await state.verifiedKeys())[userId] !== fp) {
    const message = "Compare the member's safety number and mark it verified before giving them a signing role"
    throw notVerified(message, userId)
  }
  await amendV3(state, teamId, (draft) => {
    const member = draft.members.find((row) => row.userId === userId)
    if (member?.fp !== fp) throw keyChanged({ userId })
    member.role = role
    if (roleId === undefined) delete member.roleId
    else member.roleId = roleId
  })
}

/** Replaces all custom roles of the team. Members with a role that no longer exists lose it. */
export async function signRoles(state: TrustState, teamId: string, roles: readonly TeamRoleView[]): Promise<void> {
  const { members, roles: before } = await currentV3(state, teamId)
  const verified = await state.verifiedKeys()
  const signedBefore = new Set(before.filter(isSigningRole).map(({ roleId }) => roleId))
  const signing = new Set(roles.filter((role) => isSigningRole(role) && !signedBefore.has(role.roleId)).map(idOf))
  const unverified = members.find(
    ({ userId, fp, roleId }) => roleId !== undefined && signing.has(roleId) && verified[userId] !== fp,
  )
  if (unverified) throw notVerified('Every holder of a role that can sign must be verified first', unverified.userId)
  const known = new Set(roles.map(idOf))
  await amendV3(state, teamId, (draft) => {
    draft.roles = roles.map(({ roleId, name, perms }) => ({ roleId, name, perms: [...perms] }))
    for (const member of draft.members)
      if (member.roleId !== undefined && !known.has(member.roleId)) delete member.roleId
  })
}

export const signGovernance = (state: TrustState, teamId: string, governance: TeamGovernanceView): Promise<void> =>
  amendV3(state, teamId, (draft) => {
    draft.governance = { ...governance }
  })

export interface PolicyTarget {
  value: PolicyValue
  mode: AppliedPolicyMode
  reason?: string | undefined
}

/** Null removes the policy. */
export const signPolicyItem = (
  state: TrustState,
  teamId: string,
  key: string,
  target: PolicyTarget | null,
): Promise<void> => amendV3(state, teamId, (draft) => setPolicyItem(draft, key, target))

export interface TeamSettings {
  name?: string | undefined
  recordSessions?: boolean | undefined
  require2fa?: boolean | undefined
}

/** From version 3 on, both requirements are policies. Before, only the server stores that of a second factor. */
export async function signSettings(
  state: TrustState,
  teamId: string,
  { name, recordSessions, require2fa }: TeamSettings,
): Promise<void> {
  await amend(state, teamId, (draft) => {
    if (name !== undefined) draft.name = name
    if (draft.v === 3) {
      if (recordSessions !== undefined) setPolicyItem(draft, 'recording.required', required(recordSessions))
      if (require2fa !== undefined) setPolicyItem(draft, 'auth.require2fa', required(require2fa))
    } else if (recordSessions !== undefined) draft.recordSessions = recordSessions
  })
}

const required = (isOn: boolean): PolicyTarget | null => (isOn ? { value: true, mode: 'locked' } : null)

function setPolicyItem(draft: TeamStatementV3, key: string, target: PolicyTarget | null): void {
  const item = target && { value: target.value, mode: target.mode, ...(target.reason && { reason: target.reason }) }
  draftPolicyItem(draft, draft, key, item)
  // Devices use this older field to decide about recording, so both must have the same value.
  if (key === 'recording.required') draft.recordSessions = target?.value === true
}

/** Cancels a relaxation that has not taken effect yet. `reason` replaces the policy's own. */
export const cancelRelaxation = (
  state: TrustState,
  teamId: string,
  key: string,
  reason?: string | null,
): Promise<void> =>
  amendV3(state, teamId, ({ policy }) => {
    const item = policy.items.find((row) => row.key === key)
    if (!item?.prior) throw internalError('VALIDATION', 'Nothing is pending for this policy')
    const kept = reason === undefined ? item.reason : reason
    policy.items = [
      ...policy.items.filter((row) => row !== item),
      { key, value: item.prior.value, mode: item.prior.mode, ...(kept && { reason: kept }) },
    ]
  })

/**
 * Restores the value that a signer other than the owner has relaxed, whether or not the relaxation has taken effect.
 */
export async function revertRelaxation(state: TrustState, teamId: string, key: string): Promise<void> {
  await state.load()
  const relaxation = state.record(teamId).relaxedBy[key]
  if (!relaxation) throw internalError('VALIDATION', 'No relaxation of this policy to revert')
  const { from, fromReason: reason } = relaxation
  const item = state.headV3(teamId)?.statement.policy.items.find((row) => row.key === key)
  if (item?.prior) await cancelRelaxation(state, teamId, key, reason ?? null)
  else await signPolicyItem(state, teamId, key, from.mode === 'unset' ? null : { ...from, reason })
}

const idOf = ({ roleId }: { roleId: string }): string => roleId

export const notVerified = (message: string, userId: string) =>
  internalError('MEMBER_NOT_VERIFIED', message, { userId })
