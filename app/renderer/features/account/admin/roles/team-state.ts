import type { TeamTrustView } from '#core-model/account/team-views'
import { VelmarchError } from '#core-model/errors'
import { invoke } from '../../../../bridge.ts'

/**
 * Reads the team's current signed state. Roles and governance are replaced as a whole, so a list based on older data
 * would undo what another device has signed since.
 */
export async function readTeamState(teamId: string): Promise<TeamTrustView> {
  const view = (await invoke('teams.trust')).find((team) => team.teamId === teamId)
  if (!view) throw new VelmarchError('NOT_FOUND', 'The team is not on this device')
  return view
}
