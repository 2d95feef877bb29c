import type { TFunction } from 'i18next'
import type { FleetRunView } from '#contract/ipc/views/fleet'

export type RunHost = FleetRunView['hosts'][number]

const FINAL: ReadonlySet<RunHost['status']> = new Set(['done', 'failed', 'cancelled'])

const endedCount = ({ hosts }: FleetRunView): number => hosts.filter(({ status }) => FINAL.has(status)).length

/** The number of hosts that can be run again. */
export const failedCount = ({ hosts }: FleetRunView): number =>
  hosts.filter(({ status }) => status === 'failed' || status === 'cancelled').length

export function progressText(t: TFunction<'snippets'>, run: FleetRunView): string {
  const count = run.hosts.length
  if (run.running) return t('fleetRun.running', { done: endedCount(run), count })
  const failed = failedCount(run)
  return t('fleetRun.finished', { done: count - failed, failed, count })
}
