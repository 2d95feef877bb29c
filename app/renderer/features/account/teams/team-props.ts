import type { TeamView } from '#contract/api/teams'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { Vault } from '#core-model/records/entities'

/** A team as the server lists it, with what this device knows of it. */
export interface TeamProps {
  team: TeamView
  /** The team's own. */
  vaults: readonly Vault[]
  /** This account. */
  meId: string | null
  /** None for a team that this device has not looked at yet. */
  view: TeamTrustView | undefined
}

export type MemberOfTeam = TeamView['members'][number]
