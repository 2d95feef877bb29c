/*
 * Turns the state of a fleet run into one line of text: a count of ended hosts while it runs, and
 * totals grouped by status afterwards.
 */
import type { TFunction } from 'i18next'
import type { FleetRunView } from '#contract/ipc/views/fleet'
import { failedText } from '../../../fleet/failed.ts'

export type RunHost = FleetRunView['hosts'][number]

const FINAL: ReadonlySet<RunHost['status']> = new Set(['done', 'failed', 'cancelled', 'unknown'])

/**
 * A host with status unknown counts as ended here, yet failedCount leaves it out.
 */
const endedCount = ({ hosts }: FleetRunView): number => hosts.filter(({ status }) => FINAL.has(status)).length

/** The number of hosts on which "Run again" runs. Where the end is unknown, it could be the second time. */
export const failedCount = ({ hosts }: FleetRunView): number =>
  hosts.filter(({ status }) => status === 'failed' || status === 'cancelled').length

export function progressText(t: TFunction<'snippets'>, run: FleetRunView): string {
  const count = run.hosts.length
  if (run.running) return t('fleetRun.running', { done: endedCount(run), count })
  // Groups keep the order of first appearance: done, failed, done gives done with 2 hosts, then
  // failed.
  const byStatus = Map.groupBy(run.hosts, ({ status }) => status)
  const results = Array.from(byStatus, ([status, hosts]) =>
    status === 'failed' ? failedText(hosts) : `${t(`fleetRun.status.${status}`)}: ${hosts.length}`,
  )
  return t('fleetRun.finished', { count, results: results.join(', ') })
}
