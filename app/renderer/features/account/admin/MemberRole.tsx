import type { TeamTrustView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'

export function MemberRole(_props: { team: TeamView; view: TeamTrustView | undefined; userId: string }) {
  return null
}
