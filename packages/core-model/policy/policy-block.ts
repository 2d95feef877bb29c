import { effectiveFor } from './policy.ts'
import type { AppliedPolicyMode, DevicePolicies, PolicyKey, PolicyValue } from './policy-catalogue.ts'

/** The rule of a team that stands in the way. One that it only suggests does so as well. */
export interface PolicyBlock {
  teamId: string
  teamName: string | null
  key: PolicyKey
  mode?: AppliedPolicyMode
  reason?: string
  /** Its policy cannot be read on this device, which counts as a refusal. There is then no mode and no reason. */
  unavailable?: true
}

/** What one team sets a key to, and the block should that forbid something. Fails when its policy cannot be read. */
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
