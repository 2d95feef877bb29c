/*
 * Checks when sync states become notifications, and how the names of rejected records are spread
 * over several of them. Both tests look at the parameters or texts produced, without a store.
 */
import { expect, test } from 'vitest'
import type { SyncState } from '#core-model/account/sync-records'
import { NOTIFICATION_BODY_MAX } from '#core-model/notifications/notification-kinds'
import { notificationText } from '#core-model/notifications/notify-text'
import { rejectedEdits, syncReporter } from './sync.ts'

test('each sync error is reported once until sync works again, and an item that is too large is reported once', () => {
  const told: unknown[] = []
  const report = syncReporter(
    ({ params }) => {
      told.push(params)
      return null
    },
    () => {},
  )
  // `syncing` does not forget the last error, so the second `INTERNAL` is skipped. `idle` does, so
  // the last one is told again, while `long` stays remembered.
  const states: Omit<SyncState, 'pending'>[] = [
    { status: 'error', error: 'INTERNAL' },
    { status: 'syncing' },
    { status: 'error', error: 'INTERNAL' },
    { status: 'idle', tooLarge: 'long' },
    { status: 'syncing', tooLarge: 'long' },
    { status: 'idle', tooLarge: 'long' },
    { status: 'error', error: 'INTERNAL' },
  ]
  for (const state of states) report({ ...state, pending: 1 })
  expect(told).toEqual([{ code: 'INTERNAL' }, { code: 'SYNC_ITEM_TOO_LARGE', name: 'long' }, { code: 'INTERNAL' }])
})

test('every record that could not be sent is named, however many there are', () => {
  // The names have 17 or 18 characters and are joined while line plus name stay under 120, which
  // gives five notifications of six names.
  const names = Array.from({ length: 30 }, (_, index) => `database server ${index}`)
  const news = rejectedEdits({ vaultName: 'Servers', names, areKept: true })
  const bodies = news.map(({ kind, params }) => notificationText(kind, params).body)
  expect(Math.max(...bodies.map((body) => body.length))).toBeLessThan(NOTIFICATION_BODY_MAX)
  expect(names.filter((name) => !bodies.some((body) => body.includes(name)))).toEqual([])
})
