import type { TeamView } from '#contract/api/teams'

export function AuditLog(_props: { team: TeamView }) {
  return null
}
