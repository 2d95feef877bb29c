import type { TeamTrustView } from '#core-model/account/team-views'
import { VelmarchError } from '#core-model/errors'
import { invoke } from '../../../../bridge.ts'

/**
 * The team as it is signed now. Roles and governance are replaced as a whole, and a list made from what the window last
 * read would take back what another device has signed since.
 */
export async function readTeamState(teamId: string): Promise<TeamTrustView> {
  const view = (await invoke('teams.trust')).find((team) => team.teamId === teamId)
  if (!view) throw new VelmarchError('NOT_FOUND', 'The team is not on this device')
  return view
}
