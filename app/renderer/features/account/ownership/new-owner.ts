import type { TeamView } from '#contract/api/teams'
import { queryClient, TEAMS_KEY } from '../../../state/queries.ts'
import { useTeamTrust } from '../teams/trust-queries.ts'
import { nameOf } from '../teams/member-name.ts'

export interface Candidate {
  value: string
  label: string
  isVerified: boolean
}

/** Members who could become the owner. Ownership goes to a member's key, so this device must know that key. */
export function useCandidates(team: TeamView): Candidate[] {
  const { data: views } = useTeamTrust()
  const trusted = views?.find(({ teamId }) => teamId === team.id)?.members ?? []
  return team.members
    .filter(({ userId }) => userId !== team.ownerId)
    .map(({ userId }) => ({
      value: userId,
      label: nameOf(team, userId),
      isVerified: trusted.some((member) => member.userId === userId && member.verified === 'yes'),
    }))
}

/** Shows that an offer was made or withdrawn before the teams are fetched again. */
export function showOffer({ id, pendingOwnerId }: Pick<TeamView, 'id' | 'pendingOwnerId'>): void {
  queryClient.setQueryData<TeamView[]>(TEAMS_KEY, (teams) =>
    teams?.map((team) => (team.id === id ? { ...team, pendingOwnerId, pendingOwnerLeaves: false } : team)),
  )
}
