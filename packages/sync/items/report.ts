/*
 * Creates sync reports and adds them up: mergeReport changes its first argument, sums the counts
 * and takes over the error codes that are not there yet.
 */
import type { SyncReport } from '#core-model/account/sync-records'

export const emptyReport = (): SyncReport => ({ pulled: 0, pushed: 0, conflicts: 0, quarantined: 0, errors: [] })

/** Adds a code once, in the order in which they occurred. */
export function addError(report: SyncReport, code: string): void {
  if (!report.errors.includes(code)) report.errors.push(code)
}

export function mergeReport(into: SyncReport, from: SyncReport): void {
  for (const count of ['pulled', 'pushed', 'conflicts', 'quarantined'] as const) into[count] += from[count]
  for (const code of from.errors) addError(into, code)
}
