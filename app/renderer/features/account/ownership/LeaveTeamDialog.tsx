import type { TeamView } from '#contract/api/teams'

export function LeaveTeamDialog(_props: {
  team: TeamView
  meId: string
  vaultIds: readonly string[]
  onClose: () => void
}) {
  return null
}
