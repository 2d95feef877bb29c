import type { TeamView } from '#contract/api/teams'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { Vault } from '#core-model/records/entities'

/** A team as the server lists it, with what this device knows about it. */
export interface TeamProps {
  team: TeamView
  /** The team's vaults. */
  vaults: readonly Vault[]
  /** The user id of this account. */
  meId: string | null
  /** Undefined for a team that this device has not checked yet. */
  view: TeamTrustView | undefined
}

export type MemberOfTeam = TeamView['members'][number]
