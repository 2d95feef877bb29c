import { VelmarchError } from '#core-model/errors'
import type { AccountPort } from '#services/account'

/** Each of them signs what it changes on this device first. */
const TEAM_OPERATIONS = [
  'teams.transfer.accept',
  'acceptMemberKey',
  'restoreAccessCandidates',
  'restoreTeamAccess',
  'signTeamVaultIn',
  'teamUpgradePreflight',
  'upgradeTeam',
  'checkpointTeam',
  'supersedeTeam',
] as const satisfies (keyof AccountPort)[]
export type TeamOperation = (typeof TEAM_OPERATIONS)[number]

const refusals = TEAM_OPERATIONS.map((name) => [
  name,
  async () => {
    throw new VelmarchError('NOT_AVAILABLE', 'This build has no teams')
  },
])
export const teamOperations: Pick<AccountPort, TeamOperation> = Object.fromEntries(refusals)
