/*
 * Renders nothing and never calls onClose.
 */
import type { TeamView } from '#contract/api/teams'

export function RestoreAccessDialog(_props: { team: TeamView; onClose: () => void }) {
  return null
}
