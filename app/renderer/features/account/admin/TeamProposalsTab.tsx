/*
 * Renders nothing, whichever team it is given.
 */
import type { TeamView } from '#contract/api/teams'

export function TeamProposalsTab(_props: { team: TeamView }) {
  return null
}
