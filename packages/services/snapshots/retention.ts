import type { SnapshotView } from '#contract/ipc/views/data'

export const MAX_TOTAL_BYTES = 200 * 1024 * 1024
const KEEP_NEWEST_AUTOMATIC = 10
const KEEP_DAYS = 7
const KEEP_UPDATES = 3

type Summary = Pick<SnapshotView, 'createdAt' | 'reason' | 'size'>

/**
 * Never removes snapshots that a person created, or the newest of the others, however large they are. Those later than
 * `now` count as recent: a clock that is ahead must not remove them.
 */
export function snapshotsToPrune<Snapshot extends Summary>(all: Snapshot[], now: number, maxBytes: number): Snapshot[] {
  const automatic = all.filter(({ reason }) => reason !== 'manual').sort((a, b) => b.createdAt - a.createdAt)
  const firstDay = new Date(now)
  firstDay.setHours(0, 0, 0, 0)
  // Uses the calendar, because not every day has 24 hours.
  firstDay.setDate(firstDay.getDate() - KEEP_DAYS + 1)
  const recent = automatic.filter(({ createdAt }) => createdAt >= firstDay.getTime())
  const newestOfDay = new Set(
    Map.groupBy(recent, ({ createdAt }) => localDay(createdAt))
      .values()
      .map(([newest]) => newest!),
  )
  const kept = new Set([
    ...automatic.slice(0, KEEP_NEWEST_AUTOMATIC),
    ...newestOfDay,
    ...automatic.filter(({ reason }) => reason === 'update').slice(0, KEEP_UPDATES),
  ])
  let total = all.reduce((sum, each) => (each.reason === 'manual' || kept.has(each) ? sum + each.size : sum), 0)
  // A day without any snapshot is worse than a day with one.
  const oldestFirst = automatic.slice(1).reverse()
  const surplus = oldestFirst.filter((snapshot) => !newestOfDay.has(snapshot))
  for (const snapshot of [...surplus, ...oldestFirst])
    if (total > maxBytes && kept.delete(snapshot)) total -= snapshot.size
  return automatic.filter((snapshot) => !kept.has(snapshot))
}

export function localDay(time: number): string {
  return new Date(time).toDateString()
}
