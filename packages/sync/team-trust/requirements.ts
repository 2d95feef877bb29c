import { compareSemver, isSemver } from '#core-model/semver'
import type { PolicyKey } from '#core-model/policy/policy-catalogue'
import { effectiveItem, type PolicyState } from '#crypto/checker/classify'
import { isLive } from '#crypto/checker/compare'
import { isPlainMember } from '#crypto/checker/permissions'
import type { Member, TeamStatementV3 } from '#crypto/statements/statement-v3'
import type { TrustState } from './state.ts'

export type SignInRequirement = 'none' | 'totp' | 'passkey'

/** The value of a policy at this time. */
export function stateOf({ policy }: TeamStatementV3, key: PolicyKey, at: number): PolicyState {
  return effectiveItem(
    policy.items.find((item) => item.key === key),
    at,
  )
}

/** How a member has to sign in. There is no requirement for the owner. */
export function signInRequirement(statement: TeamStatementV3, member: Member, at: number): SignInRequirement {
  if (member.userId === statement.ownerId) return 'none'
  const { value: who } = stateOf(statement, 'auth.requirePasskey', at)
  if (who === 'everyone' || (who === 'signers' && !isPlainMember(member))) return 'passkey'
  return stateOf(statement, 'auth.require2fa', at).value === true ? 'totp' : 'none'
}

/**
 * The error code of a requirement that this account does not meet, which explains why the server withholds the team's
 * vaults.
 */
export function unmetRequirement(state: TrustState, teamId: string): string | undefined {
  const { userId, now, ports } = state
  const head = state.headV3(teamId)?.statement
  const own = head?.members.find((member) => member.userId === userId)
  const team = state.teams.find(teamId)
  const listed = team?.members.find((member) => member.userId === userId)
  // There is a second factor, but this device has signed in without it.
  if (team?.closedBy === 'TEAM_2FA_REQUIRED' && listed?.totpEnabled) return 'TEAM_2FA_UNCONFIRMED'
  if (team?.closedBy) return team.closedBy
  if (!head) return team?.require2fa && listed?.totpEnabled === false ? 'TEAM_2FA_REQUIRED' : undefined
  if (!own || own.role === 'owner') return undefined
  const { value: minimum } = stateOf(head, 'apps.minVersion', now)
  if (isSemver(minimum) && isSemver(ports.appVersion) && compareSemver(ports.appVersion, minimum) < 0)
    return 'APP_TOO_OLD'
  const required = signInRequirement(head, own, now)
  if (required === 'passkey') return 'TEAM_PASSKEY_REQUIRED'
  return required === 'totp' && !listed?.totpEnabled ? 'TEAM_2FA_REQUIRED' : undefined
}

interface AbsentVault {
  vaultId: string
  teamId: string
  /** The error code that says why. */
  code: string
}

/** Vaults that the teams have signed access to for this account, but that it does not have. */
export function absentVaults(state: TrustState, present: ReadonlySet<string>): AbsentVault[] {
  return [...state.heads].flatMap(([teamId, { statement }]) => {
    const record = state.find(teamId)
    if (!record?.accepted || record.isGone || record.leaving) return []
    return statement.vaults.flatMap(({ vaultId, access }) => {
      const own = present.has(vaultId) ? undefined : access.find(({ userId }) => userId === state.userId)
      if (!own) return []
      if (!isLive(own, state.now)) return [{ vaultId, teamId, code: 'TEAM_ACCESS_ENDED' }]
      return [{ vaultId, teamId, code: unmetRequirement(state, teamId) ?? 'TEAM_VAULT_WITHHELD' }]
    })
  })
}
