/*
 * Renders nothing, whatever teams and views it is given.
 */
import type { TeamTrustView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'

export function PendingTrust(_props: { teams: readonly TeamView[]; views: readonly TeamTrustView[] }) {
  return null
}
