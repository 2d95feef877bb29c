import { DAY_MS } from '#core-model/expiry'
import type { PolicyKey } from '#core-model/policy/policy-catalogue'
import { compareSemver, isSemver } from '#core-model/semver'
import { classifyChange, defOf, effectiveItem, type PolicyState } from '#crypto/checker/classify'
import { eq } from '#crypto/checker/compare'
import { isPlainMember, isSigner } from '#crypto/checker/permissions'
import type { TeamStatement } from '#crypto/statements/codec'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { type OpenVault, openVault } from '../access.ts'
import { demandingTeams } from '../accounts/sign-on-demand.ts'
import type { ServerContext, Session } from '../handler.ts'
import { type RefusalCode, refuseClient } from '../refusal.ts'
import { versionOf } from '../version.ts'

/** If somebody other than the owner tightens one of these, members have a day to comply. */
const LATE_KEYS = ['auth.require2fa', 'auth.requirePasskey', 'auth.requireSso', 'apps.minVersion'] as const
type LateKey = (typeof LATE_KEYS)[number]
type LatePolicies = Partial<Record<LateKey, { until: number; before: PolicyState }>>

/** The current value of a signed policy. */
export function policyOf(context: ServerContext, head: TeamStatement | undefined, key: PolicyKey): PolicyState {
  if (head?.v !== 3) return { mode: 'unset' }
  return effectiveItem(
    head.policy.items.find((item) => item.key === key),
    context.now(),
  )
}

/** When a signer other than the owner tightens a policy, the previous value stays in force for a day. */
export function noteLatePolicies(
  context: ServerContext,
  teamId: string,
  prev: TeamStatementV3,
  next: TeamStatementV3,
  signerId: string,
): void {
  const changed = LATE_KEYS.filter((key) => !eq(policyOf(context, prev, key), policyOf(context, next, key)))
  if (changed.length === 0) return
  const late = readLate(context, teamId)
  for (const key of changed) {
    const after = policyOf(context, next, key)
    const before = inForce(context, late, prev, key)
    const change = classifyChange(defOf(next.catalogue, key), before, after)
    const isStricter = change === 'tightening' || change === 'added'
    if (isStricter && signerId !== next.ownerId) late[key] = { until: context.now() + DAY_MS, before }
    else delete late[key]
  }
  context.database.run('UPDATE teams SET late_policies = ? WHERE id = ?', JSON.stringify(late), teamId)
}

/**
 * Vaults that are closed to this session because a team's policy is not met, with the error code for each. Policies do
 * not apply to the owner.
 */
export function closedByPolicies(
  context: ServerContext,
  session: Session,
  vaults: readonly OpenVault[],
): Map<string, RefusalCode> {
  const byTeam = new Map<string, RefusalCode | undefined>()
  const closed = new Map<string, RefusalCode>()
  for (const { id, teamId, permission } of vaults) {
    if (teamId === null || permission === 'owner') continue
    if (!byTeam.has(teamId)) byTeam.set(teamId, unmetPolicy(context, session, teamId))
    const code = byTeam.get(teamId)
    if (code) closed.set(id, code)
  }
  return closed
}

/** Throws if a team's policy closes this vault to the session. */
export function assertPolicies(context: ServerContext, session: Session, vaultId: string): void {
  const vault = openVault(context, session.userId, vaultId)
  const code = vault && closedByPolicies(context, session, [vault]).get(vaultId)
  if (code) refuseClient(code, 'A policy of the team is not met', { vaultIds: [vaultId] })
}

/** The error code of a team's policy that closes its vaults to this session of a member. */
export function unmetPolicy(context: ServerContext, session: Session, teamId: string): RefusalCode | undefined {
  const { userId, deviceId, factor, hasSecondFactor } = session
  const late = readLate(context, teamId)
  const isSignOnLate = (late['auth.requireSso']?.until ?? 0) > context.now()
  if (!isSignOnLate && isSignOnUnmet(context, session, teamId)) return 'SSO_REQUIRED'
  const head = context.heads.of(teamId)
  if (head?.v !== 3) {
    const isAsked = context.database.get('SELECT 1 FROM teams WHERE id = ? AND require_2fa = 1', teamId)
    return isAsked && !hasSecondFactor ? 'TEAM_2FA_REQUIRED' : undefined
  }
  if (!LATE_KEYS.some((key) => head.policy.items.some((item) => item.key === key))) return undefined
  const valueOf = (key: LateKey) => inForce(context, late, head, key).value
  const [passkey, minVersion] = [valueOf('auth.requirePasskey'), valueOf('apps.minVersion')]

  const member = head.members.find((row) => row.userId === userId)
  const needsPasskey = passkey === 'everyone' || (passkey === 'signers' && member && !isPlainMember(member))
  if (needsPasskey && factor !== 'passkey') return 'TEAM_PASSKEY_REQUIRED'
  if (valueOf('auth.require2fa') === true && !hasSecondFactor) return 'TEAM_2FA_REQUIRED'
  if (!isSemver(minVersion)) return undefined
  const device = context.database.get<{ client: string | null }>(
    'SELECT app_version AS client FROM devices WHERE user_id = ? AND id = ?',
    userId,
    deviceId,
  )
  const version = versionOf(device?.client)
  return version === null || compareSemver(version, minVersion) < 0 ? 'APP_TOO_OLD' : undefined
}

/** Whether only signers may add hosts in this team, and this member is not one. */
export function mayNotAddHosts(context: ServerContext, userId: string, { teamId, permission }: OpenVault): boolean {
  if (teamId === null || permission === 'owner') return false
  const head = context.heads.of(teamId)
  if (policyOf(context, head, 'hosts.membersMayAdd').value !== false) return false
  return head?.v === 3 && !isSigner(head, userId)
}

function inForce(context: ServerContext, late: LatePolicies, head: TeamStatementV3, key: LateKey): PolicyState {
  const waiting = late[key]
  return waiting && waiting.until > context.now() ? waiting.before : policyOf(context, head, key)
}

function readLate({ database }: ServerContext, teamId: string): LatePolicies {
  const team = database.get<{ late: string }>('SELECT late_policies AS late FROM teams WHERE id = ?', teamId)
  return team ? JSON.parse(team.late) : {}
}

/** Another team's provider may be one that the member has set up. */
const isSignOnUnmet = (context: ServerContext, { userId, provider }: Session, teamId: string): boolean =>
  provider !== teamId && demandingTeams(context, userId).some((team) => team.teamId === teamId)
