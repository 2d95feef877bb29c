import { useTeamTrust } from '../teams/trust-queries.ts'

/** The epoch of the signed team state on this device; null if there is none, undefined while loading. */
export function useSignedEpoch(teamId: string): number | null | undefined {
  const { data } = useTeamTrust()
  return data && (data.find((view) => view.teamId === teamId)?.epoch ?? null)
}
