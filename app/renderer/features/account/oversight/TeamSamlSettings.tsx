import type { TeamView } from '#contract/api/teams'

export function TeamSamlSettings(_props: { team: TeamView }) {
  return null
}
