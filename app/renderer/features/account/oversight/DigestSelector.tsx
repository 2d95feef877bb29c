import type { TeamView } from '#contract/api/teams'

export function DigestSelector(_props: { team: TeamView }) {
  return null
}
