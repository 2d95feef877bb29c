/*
 * Renders nothing, whatever team and view it is given.
 */
import type { TeamTrustView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'

export function DeletedVaults(_props: { team: TeamView; view: TeamTrustView }) {
  return null
}
