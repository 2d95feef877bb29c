import type { TeamView } from '#contract/api/teams'

export function AuditExportDialog(_props: { team: TeamView; onClose: () => void }) {
  return null
}
