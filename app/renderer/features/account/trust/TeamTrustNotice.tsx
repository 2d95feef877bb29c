import type { TeamTrustView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'

export function TeamTrustNotice(_props: {
  team: TeamView
  view: TeamTrustView | undefined
  vaults: readonly { id: string; name: string }[]
}) {
  return null
}
