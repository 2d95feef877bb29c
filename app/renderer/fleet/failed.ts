import { i18n } from '../i18n/i18n.ts'

/** What still reads as one sentence. The rows have them all. */
const MOST_NAMED = 5

/** Names the hosts, since their rows may be further down. Empty if none failed. */
export function failedText(hosts: readonly { label: string; status: string }[]): string {
  const failed = hosts.filter(({ status }) => status === 'failed')
  if (failed.length === 0) return ''
  const names = failed.slice(0, MOST_NAMED).map(({ label }) => label)
  if (failed.length > MOST_NAMED) names.push('…')
  return `${i18n.t('snippets:fleetRun.status.failed')}: ${failed.length} (${names.join(', ')})`
}
