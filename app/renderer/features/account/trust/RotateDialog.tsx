/*
 * Renders nothing and never calls onClose.
 */
import type { TeamView } from '#contract/api/teams'

export function RotateDialog(_props: {
  team: TeamView
  vault: { id: string; name: string }
  closesCurrent?: boolean
  onClose: () => void
}) {
  return null
}
