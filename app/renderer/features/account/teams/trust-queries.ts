import { skipToken, useQuery } from '@tanstack/react-query'
import type { InvokeInput } from '#contract/ipc/invoke'
import { invoke } from '../../../bridge.ts'
import { queryClient, queryKeys, TEAMS_KEY } from '../../../state/queries.ts'
import { explained } from './refusals.ts'

const TEAM_TRUST_KEY = ['teams', 'trust'] as const

/** The trust state of each team on this device. Fetched again whenever a component mounts. */
export const useTeamTrust = () =>
  useQuery({ queryKey: TEAM_TRUST_KEY, queryFn: () => invoke('teams.trust'), refetchOnMount: 'always' })

/** Proposals that wait for the owner of a team. Fetches nothing for anybody else. */
export const useProposals = (teamId: string, isOwner: boolean) =>
  useQuery({
    queryKey: ['teams', 'proposals', teamId],
    queryFn: isOwner ? () => explained(invoke('teams.proposals', { teamId })) : skipToken,
    refetchOnMount: 'always',
  })

/** This account's safety number, which teammates compare with the one that they see. */
export const useMySafetyNumber = () =>
  useQuery({ queryKey: ['account', 'safetyNumber'], queryFn: () => invoke('account.safetyNumber') })

/**
 * Call this after any change to a team, its members or its vaults. Reports and proposals are left out: they take many
 * requests, and their tabs refresh them when needed.
 */
export function refreshTeams(): void {
  for (const queryKey of [TEAM_TRUST_KEY, TEAMS_KEY, queryKeys.vaults]) void queryClient.invalidateQueries({ queryKey })
}

/** `newOwnerKey` is the fingerprint that the person has just compared, if the owner's key has changed. */
export async function acceptTeam(team: InvokeInput<'teams.acceptTeam'>, newOwnerKey?: string): Promise<void> {
  const { teamId } = team
  if (newOwnerKey !== undefined) await invoke('teams.acceptOwnerKey', { teamId, fingerprint: newOwnerKey })
  await invoke('teams.acceptTeam', team)
}
