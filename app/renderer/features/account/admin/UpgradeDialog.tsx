/*
 * Renders nothing: it accepts a team and a close callback and returns null.
 */
import type { TeamView } from '#contract/api/teams'

export function UpgradeDialog(_props: { team: TeamView; onClose: () => void }) {
  return null
}
