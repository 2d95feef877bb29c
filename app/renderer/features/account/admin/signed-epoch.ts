import { useTeamTrust } from '../teams/trust-queries.ts'

/** Which signed state of the team this device holds, null for none; nothing until that is known. */
export function useSignedEpoch(teamId: string): number | null | undefined {
  const { data } = useTeamTrust()
  return data && (data.find((view) => view.teamId === teamId)?.epoch ?? null)
}
