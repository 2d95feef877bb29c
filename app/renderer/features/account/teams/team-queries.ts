import { queryOptions, skipToken, useQuery } from '@tanstack/react-query'
import type { InvokeInput } from '#contract/ipc/invoke'
import type { TeamTrustView } from '#core-model/account/team-views'
import { invoke } from '../../../bridge.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { queryClient, queryKeys, TEAMS_KEY, useAccountStatus } from '../../../state/queries.ts'

const TEAM_TRUST_KEY = ['teams', 'trust'] as const

/** The trust state of each team on this device. Fetched again whenever a component mounts. */
export const useTeamTrust = () =>
  useQuery({ queryKey: TEAM_TRUST_KEY, queryFn: () => invoke('teams.trust'), refetchOnMount: 'always' })

/** Proposals that wait for the owner of a team. Fetches nothing for anybody else. */
export const useProposals = (teamId: string, isOwner: boolean) =>
  useQuery({
    queryKey: ['teams', 'proposals', teamId],
    queryFn: isOwner ? () => invoke('teams.proposals', { teamId }) : skipToken,
    refetchOnMount: 'always',
  })

/** How members sign in through an identity provider of the team. Only the owner may ask. */
export const samlQuery = (teamId: string) =>
  queryOptions({ queryKey: ['teams', 'saml', teamId], queryFn: () => invoke('teams.saml.get', { teamId }) })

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

/** The epoch of the signed team state on this device; null if there is none, undefined while loading. */
export function useSignedEpoch(teamId: string): number | null | undefined {
  const { data } = useTeamTrust()
  return data && (data.find((view) => view.teamId === teamId)?.epoch ?? null)
}

/**
 * Reads the team's current signed state. Roles and governance are replaced as a whole, so a list based on older data
 * would undo what another device has signed since.
 */
export async function readTeamState(teamId: string): Promise<TeamTrustView> {
  const view = (await invoke('teams.trust')).find((team) => team.teamId === teamId)
  if (!view) throw new Error(i18n.t('errors:NOT_FOUND_record'))
  return view
}

/** Whether the account's server can send mail. Older servers do not say, and count as able to. */
export const useServerMail = (): boolean => useAccountStatus().data?.user?.canVerifyEmail !== false
