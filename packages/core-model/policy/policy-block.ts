import { effectiveFor } from './policy.ts'
import type { AppliedPolicyMode, DevicePolicies, PolicyKey, PolicyValue } from './policy-catalogue.ts'

/** A team's policy that forbids an operation. Suggested values count too. */
export interface PolicyBlock {
  teamId: string
  teamName: string | null
  key: PolicyKey
  mode?: AppliedPolicyMode
  reason?: string
  /**
   * The team's policy cannot be determined on this device, which counts as forbidding. There is then no mode and no
   * reason.
   */
  unavailable?: true
}

/**
 * Returns a team's value for a key, and the block to report if that forbids the operation. Throws if the policy cannot
 * be determined.
 */
export function teamValue(
  policies: DevicePolicies,
  teamId: string,
  key: PolicyKey,
): { value: PolicyValue; block: PolicyBlock } | undefined {
  const entry = effectiveFor(policies, { teams: [teamId], personal: false })[key]
  const chosen = entry?.locked ?? entry?.default
  if (!chosen) return undefined
  const { value, reason } = chosen
  const teamName = policies.teams.find((team) => team.teamId === teamId)?.teamName ?? null
  const mode = entry?.locked ? 'locked' : 'default'
  return { value, block: { teamId, teamName, key, mode, ...(reason && { reason }) } }
}
