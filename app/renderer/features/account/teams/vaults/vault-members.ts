import { useQuery } from '@tanstack/react-query'
import { invoke } from '../../../../bridge.ts'
import { queryClient } from '../../../../state/queries.ts'
import { refreshTeams } from '../trust-queries.ts'

const membersKey = (vaultId: string) => ['teams', 'vaultMembers', vaultId]

/** Members with access to a team's vault, apart from the team's owner. */
export const useVaultMembers = (vaultId: string) =>
  useQuery({ queryKey: membersKey(vaultId), queryFn: () => invoke('teams.vaultMembers', { vaultId }) })

/** Call this after access has changed. Settles once the new list shows. */
export function refreshVaultMembers(vaultId: string): Promise<void> {
  refreshTeams()
  return queryClient.invalidateQueries({ queryKey: membersKey(vaultId) })
}
