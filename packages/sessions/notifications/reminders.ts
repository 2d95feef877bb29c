/*
 * Builds the inputs for reminders about transfers and updates, while the callers decide when to
 * send them and the keys tell which ones are repeats.
 */
import type { NotificationInput } from './service.ts'

const UNFINISHED_MS = 3_600_000
const UPDATE_MS = 7 * 86_400_000

export function unfinishedTransfers(count: number): NotificationInput {
  return {
    kind: 'app.unfinishedTransfers',
    params: { count },
    actions: ['show-transfers'],
    dedupeKey: 'app.unfinished',
    dedupeMs: UNFINISHED_MS,
  }
}

export function lockedWithTransfers(count: number): NotificationInput {
  return { kind: 'app.lockedWithTransfers', params: { count }, actions: ['show-transfers'], dedupeKey: 'app.locked' }
}

/**
 * The version is part of the key, so 1.2 and 1.3 count as different reminders.
 */
export function updateAvailable(version: string): NotificationInput {
  return {
    kind: 'app.update',
    params: { name: version },
    actions: ['open-updates'],
    dedupeKey: `app.update:${version}`,
    dedupeMs: UPDATE_MS,
  }
}
