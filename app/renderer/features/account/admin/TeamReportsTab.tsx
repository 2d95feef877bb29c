import type { TeamView } from '#contract/api/teams'

export function TeamReportsTab(_props: { team: TeamView }) {
  return null
}
