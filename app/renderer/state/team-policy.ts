import { useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import { NO_POLICIES } from '#core-model/policy/policy-catalogue'
import { invoke } from '../bridge.ts'
import { policyQuestions } from './policy-blocks.ts'
import { useTeams } from './queries.ts'
import { useVaults } from './entities.ts'

/** Tells in advance what a team will refuse. If the main process does not check it again, wait for `loaded`. */
export function useTeamPolicy() {
  const { data: policies } = useQuery({
    queryKey: ['teams', 'policy', 'device'],
    queryFn: () => invoke('policy.device'),
  })
  const { data: vaults } = useVaults()
  const { data: teams } = useTeams()
  return useMemo(
    () => ({
      // Without the vaults, no team would be found, and everything would seem allowed.
      loaded: policies !== undefined && vaults !== undefined,
      ...policyQuestions(policies ?? NO_POLICIES, vaults ?? [], teams ?? []),
    }),
    [policies, vaults, teams],
  )
}
