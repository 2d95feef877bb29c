/*
 * Checks the rules that decide whether a notification is shown: which kinds are on, when quiet
 * hours apply, and which names count as valid. The functions are pure, so each case passes plain
 * values and compares the result, with no setup or shared state.
 */
import { expect, test } from 'vitest'
import { NOTIFICATION_KINDS, isNotificationKind, notificationGroupOf } from './notification-kinds.ts'
import {
  defaultNotificationAction,
  formatMinuteOfDay,
  inQuietHours,
  kindEnabled,
  normalizeTriggers,
} from './notifications.ts'

test('while notifications are off, only the most important ones are shown', () => {
  const kinds = Object.keys(NOTIFICATION_KINDS).filter(isNotificationKind)
  // Both choices go against the expected result: an explicit true cannot bring back a kind while
  // everything is off, and an explicit false cannot hide an "always" kind.
  const chosen = { 'transfer.failed': true, 'session.security': false }
  expect(kinds.filter((kind) => kindEnabled({ enabled: false, kinds: chosen }, kind))).toEqual([
    'session.security',
    'sync.rejected',
    'account.passkeyAdded',
    'app.notice',
    'app.asRoot',
    'app.test',
  ])
})

test.each([
  ['session.reconnected', {}, false],
  ['session.reconnected', { 'session.reconnected': true }, true],
  ['sync.failed', { 'sync.failed': false }, false],
  // Terminal kinds depend on the triggers of their session.
  ['terminal.bell', { 'terminal.bell': false }, true],
] as const)('%s with the choices %o is on: %s', (kind, kinds, isOn) => {
  expect(kindEnabled({ enabled: true, kinds }, kind)).toBe(isOn)
})

test.each([
  [1320, 420, [0, 419, 1320, 1439], [420, 1319]],
  [60, 120, [60, 119], [59, 120]],
  [600, 600, [], [0, 600]],
])('quiet hours from %i to %i', (from, to, quiet, loud) => {
  const isQuiet = (minute: number) => inQuietHours({ enabled: true, from, to }, minute)
  // For 600 to 600 the quiet list is empty and `every` passes by itself, so that row is decided by
  // the loud minutes.
  expect(quiet.every(isQuiet)).toBe(true)
  expect(loud.some(isQuiet)).toBe(false)
})

test('minutes outside the day wrap around', () => {
  // 425.6 is rounded to 426, which is 7 hours and 6 minutes.
  expect([-1, 0, 425.6, 1440].map(formatMinuteOfDay)).toEqual(['23:59', '00:00', '07:06', '00:00'])
})

test('unknown and inherited names are not valid kinds, triggers or actions', () => {
  expect(isNotificationKind('toString')).toBe(false)
  expect(notificationGroupOf('newer.kind')).toBe('app')
  expect(normalizeTriggers(['remote', 'bell', 'smell', 'bell'])).toEqual(['bell', 'remote'])
  expect(defaultNotificationAction({ actions: ['dismiss', 'newer', 'open-session'] })).toBe('open-session')
  expect(defaultNotificationAction({ actions: ['dismiss'] })).toBeNull()
})
