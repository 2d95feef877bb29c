import type { TeamTrustView } from '#core-model/account/team-views'

export function GoneTeams(_props: { views: readonly TeamTrustView[] }) {
  return null
}
