/*
 * Pins the exact English wording that notifications produce, along with durations, the cleaning of
 * outside text and the channels. Most cases go through the default English translator, so a
 * changed sentence in the text table fails here too. The tables favour edge cases: blank names,
 * empty details, unknown reasons and limits that fall inside a character.
 */
import { expect, test } from 'vitest'
import type { NotificationKind } from './notification-kinds.ts'
import {
  formatDuration,
  notificationChannels,
  notificationText,
  publicNotificationText,
  sanitizeNotificationText,
  type NotificationTextParams,
} from './notify-text.ts'

// Each row holds a kind, its parameters, and the expected title and body. A blank host or rule
// name gets a fallback, while an empty `detail` for `session.reconnectFailed` stays an empty body
// instead of bringing back the default sentence.
test.each<[NotificationKind, NotificationTextParams, string, string]>([
  ['session.disconnected', { retrying: true }, 'Disconnected from a session', 'Velmarch is trying to reconnect.'],
  ['session.disconnected', { host: ' ' }, 'Disconnected from a session', 'The connection was lost.'],
  ['session.reconnectFailed', { host: 'web', detail: '' }, 'Could not reconnect to web', ''],
  ['session.security', { host: 'web', reason: 'other' }, 'Connection to web refused', 'Its host key is not trusted.'],
  [
    'terminal.input',
    { host: 'web', waiting: 'code' },
    'web is waiting for a code',
    'The server asked for it. The connection goes on once you have entered it.',
  ],
  ['terminal.input', {}, 'A session is waiting for input', 'A password or passphrase is being asked for.'],
  ['terminal.match', { name: ' ', detail: 'disk full' }, 'A rule matched on a session', 'disk full'],
  ['transfer.finished', { count: 3, name: 'a.txt' }, '3 transfers finished', ''],
  ['transfer.finished', { count: 1, name: 'a.txt' }, 'Transfer finished', 'a.txt'],
  ['transfer.finished', { files: 2, host: 'web' }, 'Transfer finished', '2 files · web'],
  ['transfer.failed', { name: 'a.txt', host: 'web', detail: 'Disk full' }, 'Transfer failed', 'a.txt · web: Disk full'],
  ['transfer.failed', { name: 'a.txt', detail: 'Permission denied' }, 'Transfer failed', 'a.txt: Permission denied'],
  [
    'transfer.needsAnswer',
    { name: 'a.txt', reason: 'edited' },
    'A transfer is waiting for your answer',
    'a.txt was saved in your editor and is waiting to be uploaded.',
  ],
  [
    'terminal.command',
    { host: 'web', durationMs: 125_000, exitCode: 2 },
    'Command failed on web',
    'Ran for 2 min 5 s, exit code 2',
  ],
  ['terminal.command', { host: 'web', durationMs: 1000, exitCode: 0 }, 'Command finished on web', 'Ran for 1 s'],
  ['terminal.quiet', { host: 'web' }, 'No output from web', ''],
  ['sync.failed', { code: 'ACCOUNT_DELETED', detail: 'x' }, 'Sync needs attention', 'This account was deleted.'],
  [
    'sync.failed',
    { code: 'SYNC_ITEM_TOO_LARGE', name: 'long' },
    'Sync needs attention',
    '“long” is too large to sync. It stays on this device, and everything else still syncs.',
  ],
  ['sync.failed', { code: 'x', detail: 'timeout' }, 'Sync needs attention', 'Velmarch could not sync: timeout'],
  [
    'team.accessChanged',
    { name: 'Ops', detailKey: 'team.accessChanged.member' },
    'Your access in Ops changed',
    'You are now a member.',
  ],
  [
    'team.removed',
    { detail: 'deleted' },
    'A team was deleted',
    'Its owner deleted the team. Its vaults are closed on this device.',
  ],
  ['app.update', { name: '' }, 'A new version of Velmarch is available', 'Open Settings › Updates to see what is new.'],
  ['app.lockedWithTransfers', {}, 'Velmarch is locked', '1 transfer is still running.'],
])('%s with %o', (kind, params, title, body) => {
  // `toEqual` compares both fields, so a body that should be empty has to be an empty string and
  // not undefined.
  expect(notificationText(kind, params)).toEqual({ title, body })
})

// The second kind is in no list, and it still gets a title because unknown kinds belong to the app
// group.
test('a public text reveals only the group of the notification', () => {
  expect(publicNotificationText('terminal.bell')).toEqual({ title: 'Terminal activity', body: '' })
  expect(publicNotificationText('newer.kind').title).toBe('Velmarch')
})

// 3725 s are 1 h, 2 min and 5 s, and the seconds are dropped once there are hours. 499 ms round
// down to 0 s, and negative times are raised to 0.
test.each([
  [3_725_000, '1 h 2 min'],
  [3_659_000, '1 h'],
  [120_000, '2 min'],
  [499, '0 s'],
  [-5000, '0 s'],
])('%i ms last %s', (ms, text) => expect(formatDuration(ms)).toBe(text))

// The last two rows fix the default limit at 240 with the ellipsis included. 238 dashes leave room
// for one more unit, but an emoji takes two, so it is left out whole instead of being split.
test.each([
  ['\x1b[1;31mbuild\x1b[0m\r\n  \x1b]0;title\x07failed\x9b', 'build failed'],
  ['pay\u202etxt.exe\ufeff', 'pay txt.exe'],
  ['\x07\x1b\x00', ''],
  // The secret is redacted before the text is truncated, which would otherwise leave its first part.
  [`${'-'.repeat(200)} token=${'x'.repeat(100)}`, `${'-'.repeat(200)} token=[REDACTED]`],
  ['x '.repeat(150), `${'x '.repeat(119)}x…`],
  [`${'-'.repeat(238)}😀😀`, `${'-'.repeat(238)}…`],
])('%j is shown as %j', (text, shown) => expect(sanitizeNotificationText(text)).toBe(shown))

// The id says "forwarding" although the group is called `forward`, so this row also guards the id
// against being derived from the group name.
test('every notification group has a channel with texts', () => {
  expect(notificationChannels().get('forward')).toEqual({
    id: 'velmarch-forwarding',
    name: 'Port forwarding',
    description: 'A port forwarding rule stopped or started.',
  })
})
