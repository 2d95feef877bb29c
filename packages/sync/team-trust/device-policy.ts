import { decide, type GateDecision } from '#core-model/policy/policy'
import { type DevicePolicies, type DevicePolicyItem, ROWS } from '#core-model/policy/policy-catalogue'
import { effectiveItem, isPending, type PolicyState } from '#crypto/checker/classify'
import { indexBy } from '#crypto/checker/compare'
import { isSigner } from '#crypto/checker/permissions'
import { endOf } from './chain-state.ts'
import type { TrustState } from './state.ts'

interface AppliedState {
  key: string
  state: Exclude<PolicyState, { mode: 'unset' }>
  /** When a pending relaxation takes effect. */
  pendingUntil?: number
}

/**
 * A team's policy as it applies on this device now. A relaxation waits for the whole delay, even if its statement was
 * dated back, a later one omits the delay, or this device's clock is ahead for a while.
 */
export function devicePolicy(state: TrustState, teamId: string): AppliedState[] {
  const head = state.headV3(teamId)
  if (!head) return []
  const { moment } = state
  const { now: at } = moment
  const ends = state.record(teamId).firstSeen.map((seen) => ({ ...seen, end: endOf(seen, moment) }))
  const waiting = new Map(ends.filter(({ end }) => end > at).map((seen) => [seen.key, seen]))
  const items = indexBy(head.statement.policy.items, ({ key }) => key)
  return [...new Set([...items.keys(), ...waiting.keys()])].toSorted().flatMap((key): AppliedState[] => {
    const seen = waiting.get(key)
    if (seen) return [{ key, state: seen.prior, pendingUntil: seen.end }]
    const item = items.get(key)
    const inForce = effectiveItem(item, at)
    if (inForce.mode === 'unset') return []
    return [{ key, state: inForce, ...(isPending(item, at) && { pendingUntil: item.effectiveAt }) }]
  })
}

export function appliedPolicy(state: TrustState, teamId: string): DevicePolicyItem[] {
  const items = state.headV3(teamId)?.statement.policy.items ?? []
  return devicePolicy(state, teamId).map(({ key, state: { value, mode }, pendingUntil }) => {
    const reason = items.find((item) => item.key === key)?.reason
    return { key, value, mode, ...(reason !== undefined && { reason }), ...(pendingUntil && { pendingUntil }) }
  })
}

/** When the next pending relaxation takes effect. */
export function nextPolicyChange(state: TrustState): number | null {
  const ends = [...state.heads.keys()].flatMap((teamId) =>
    devicePolicy(state, teamId).flatMap(({ pendingUntil }) => pendingUntil ?? []),
  )
  return ends.length > 0 ? Math.min(...ends) : null
}

/** Whether this account may add hosts. If the team reserves that for signers, the server refuses hosts from others. */
export function mayAddHosts(state: TrustState, teamId: string): boolean {
  const { statement } = state.headV3(teamId) ?? {}
  if (!statement || isSigner(statement, state.userId)) return true
  return !appliedPolicy(state, teamId).some(({ key, value }) => key === 'hosts.membersMayAdd' && value === false)
}

/** Whether what is in the team's vaults may be copied to others. Not while its policy is unknown. */
export function mayCopyOut(state: TrustState, teamId: string): boolean {
  const isKept = appliedPolicy(state, teamId).some(({ key, value }) => key === 'items.copyOut' && value !== 'allowed')
  return knowsPolicy(state, teamId) && !isKept
}

/**
 * The policies of the teams that the person has accepted, without those that do not bind this account. If it is no
 * longer in a team, only the rules for the team's own data remain. Uses only data on this device, without any request.
 */
export async function policiesOfTeams(state: TrustState): Promise<DevicePolicies['teams']> {
  await state.load()
  return [...state.heads.values()].flatMap(({ statement: { v, teamId, name } }) => {
    const { accepted, isGone } = state.record(teamId)
    if (v !== 3 || !accepted) return []
    const isFree = mayAddHosts(state, teamId)
    const remaining = appliedPolicy(state, teamId).filter(({ key }) =>
      key === 'hosts.membersMayAdd' ? !isFree : !isGone || ROWS.get(key)?.scope !== 'device-gate',
    )
    return [{ teamId, teamName: name, items: remaining }]
  })
}

/**
 * Whether the team's policy is known. A team without statements has none, but one whose statement cannot be read may
 * have any.
 */
export function knowsPolicy(state: TrustState, teamId: string): boolean {
  const record = state.find(teamId)
  return state.heads.has(teamId) || (record !== undefined && !state.isDamaged(teamId) && record.legacyOwnerId !== null)
}

/** Whether this device meets each security requirement of the team's policy. */
export function deviceGates(state: TrustState, teamId: string): GateDecision['gates'] {
  const team = { teamId, teamName: null, items: appliedPolicy(state, teamId) }
  return decide({ teams: [team], personalOptIn: [] }, state.ports.deviceGate()).gates
}

/**
 * Whether the policy that the server enforces is out of date. This detects mistakes only: a malicious server would hide
 * it.
 */
export function differsOnServer(state: TrustState, teamId: string): boolean {
  const { statement } = state.headV3(teamId) ?? {}
  const team = state.teams.find(teamId)
  if (!statement || !team) return false
  const item = statement.policy.items.find(({ key }) => key === 'auth.require2fa')
  if (team.require2fa !== (effectiveItem(item, state.now).value === true)) return true
  return team.recordSessions !== undefined && team.recordSessions !== statement.recordSessions
}
