import { skipToken, useQuery } from '@tanstack/react-query'
import type { InvokeInput } from '#contract/ipc/invoke'
import { invoke } from '../../../bridge.ts'
import { queryClient, queryKeys, TEAMS_KEY } from '../../../state/queries.ts'
import { explained } from './refusals.ts'

const TEAM_TRUST_KEY = ['teams', 'trust'] as const

/** How this device trusts each team. Read anew wherever it is about to be shown. */
export const useTeamTrust = () =>
  useQuery({ queryKey: TEAM_TRUST_KEY, queryFn: () => invoke('teams.trust'), refetchOnMount: 'always' })

/** What the owner of a team is asked to sign; nothing is read for anybody else. */
export const useProposals = (teamId: string, isOwner: boolean) =>
  useQuery({
    queryKey: ['teams', 'proposals', teamId],
    queryFn: isOwner ? () => explained(invoke('teams.proposals', { teamId })) : skipToken,
    refetchOnMount: 'always',
  })

/** The number that teammates compare with the one they are shown for this account. */
export const useMySafetyNumber = () =>
  useQuery({ queryKey: ['account', 'safetyNumber'], queryFn: () => invoke('account.safetyNumber') })

/**
 * After any change to a team, its members or its vaults. Reports and proposals stay as they are: they take many
 * requests, and their tabs know when to read them again.
 */
export function refreshTeams(): void {
  for (const queryKey of [TEAM_TRUST_KEY, TEAMS_KEY, queryKeys.vaults]) void queryClient.invalidateQueries({ queryKey })
}

/** `newOwnerKey`: the fingerprint that the person has just compared, where the owner's key has changed. */
export async function acceptTeam(team: InvokeInput<'teams.acceptTeam'>, newOwnerKey?: string): Promise<void> {
  const { teamId } = team
  if (newOwnerKey !== undefined) await invoke('teams.acceptOwnerKey', { teamId, fingerprint: newOwnerKey })
  await invoke('teams.acceptTeam', team)
}
