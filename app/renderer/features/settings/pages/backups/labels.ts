/*
 * Builds the texts that describe snapshots, so the list and the dialogs word them alike.
 */
import type { TFunction } from 'i18next'
import type { SnapshotCounts, SnapshotView } from '#contract/ipc/views/data'
import { DATE_AND_TIME, formatDate } from '../../../../format/dates.ts'

type T = TFunction<'settings'>

const KINDS = ['hosts', 'keys', 'snippets'] as const

/** How all texts refer to a snapshot. */
export const reasonAndTime = (t: T, { reason, appVersion, createdAt }: SnapshotView) => ({
  reason: t(`backups.reason.${reason}`, { version: appVersion }),
  when: formatDate(createdAt, DATE_AND_TIME),
})

/**
 * Keeps kinds with a count of 0, unlike `planDetail`.
 */
export const countsLabel = (t: T, counts: SnapshotCounts): string =>
  KINDS.map((kind) => t(`backups.${kind}`, { count: counts[kind] })).join(' · ')

/** Lists only the types with a count above 0. */
export function planDetail(t: T, counts: SnapshotCounts): string {
  // Whatever the three kinds do not cover: a total of 10 with 4 hosts, 1 key and 2 snippets leaves
  // 3 others.
  const all = { ...counts, others: counts.total - counts.hosts - counts.keys - counts.snippets }
  return [...KINDS, 'others' as const]
    .filter((kind) => all[kind] > 0)
    .map((kind) => t(`backups.${kind}`, { count: all[kind] }))
    .join(' · ')
}
