/*
 * A component that accepts its props and renders nothing.
 */
import type { TeamView } from '#contract/api/teams'

export function DeleteTeamDialog(_props: { team: TeamView; vaultIds: readonly string[]; onClose: () => void }) {
  return null
}
