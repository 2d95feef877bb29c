import type { TeamTrustView } from '#core-model/account/team-views'

export function WaitingForKey(_props: { view: TeamTrustView | undefined; vaultId: string }) {
  return null
}
