import type { TeamView } from '#contract/api/teams'

export function TransferOwnership(_props: { team: TeamView }) {
  return null
}
