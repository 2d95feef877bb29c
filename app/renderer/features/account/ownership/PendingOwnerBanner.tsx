import type { TeamView } from '#contract/api/teams'

export function PendingOwnerBanner(_props: { team: TeamView }) {
  return null
}
