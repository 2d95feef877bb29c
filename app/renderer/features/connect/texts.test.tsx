/*
 * Checks the English texts of the connect screen against progress that is built by replaying
 * events on a plan. The plans are a direct way to web and one through the jump host gate, and
 * times are given relative to the start. Together the cases cover the headline, the stage list,
 * failures with their next steps, questions and durations.
 */
import { expect, test } from 'vitest'
import { type UntimedEvent, failing, planThrough, progressAfter, progressOf } from '../../../../test/window/connect.ts'
import { connectSummary, formatConnectText, formatConnectTime } from '../../format/connect.ts'
import '../../i18n/catalogues.ts'
import {
  alreadyUp,
  connectAsker,
  connectFailureView,
  connectHeadline,
  connectSlowHint,
  connectStageRows,
  passageText,
} from './texts.ts'

/**
 * Here web is hop 0. In GATE it is hop 1, behind gate at hop 0.
 */
const WEB = planThrough('web')
const GATE = planThrough('gate', 'web')
const step = (step: 'queue' | 'resolve' | 'wake' | 'dial' | 'auth', hop = 0, more = {}): UntimedEvent => ({
  type: 'step',
  hop,
  step,
  ...more,
})
/**
 * The message is empty, so only the kind can determine the texts.
 */
const LOST = { kind: 'CONNECTION_LOST', message: '' }

// The lines are lead, title and sub, in this order. Seconds appear in the sub only from 2000 ms
// on, and not while a question is open. A row without a hint expects none, as with the wake step,
// which gets no hint even after 9500 ms.
test.each<[UntimedEvent[], afterMs: number, lines: string[], hint?: string]>([
  [[], 1000, ['Step 1 of 4', 'Setting course…', 'Working on this device']],
  [[step('queue')], 9500, ['Step 1 of 4', 'Reaching web…', 'Waiting for your other logins to web · 9 s']],
  [[step('queue'), step('dial')], 0, ['Step 1 of 4', 'Reaching web…', 'Waiting for web']],
  [
    [step('resolve')],
    4500,
    ['Step 1 of 4', 'Looking up web.example…', 'Waiting for the name lookup · 4 s'],
    'slow.resolve',
  ],
  [[step('wake')], 9500, ['Step 1 of 4', 'Waking web up…', 'Waiting for web · 9 s']],
  [
    [step('auth', 0, { keyLabel: 'work' })],
    8500,
    ['Step 3 of 4', 'Logging in as ada with key work…', 'Waiting for web · 8 s'],
    'slow.auth',
  ],
  [
    [step('auth'), { type: 'wait', kind: 'pin', hop: 0, open: true }],
    9500,
    ['Step 3 of 4', 'Your security key needs its PIN', 'Waiting for you'],
  ],
  [[{ type: 'connected' }], 0, ['Step 4 of 4', 'Starting the shell…', 'Waiting for web']],
  [
    [{ type: 'ready' }, { type: 'retry', attempt: 2, maxAttempts: 5, retryAt: 0, error: LOST }],
    0,
    ['', 'The connection to web was lost', 'Attempt 2 of 5 · Trying again…'],
  ],
])('the headline after %j and %d ms', (events, afterMs, lines, hint) => {
  const progress = progressOf(WEB, ...events)
  // Counted from the start of this progress, so that the result does not depend on the clock.
  const now = progress.startedAt + afterMs
  // Object.values follows the order in which connectHeadline writes its properties, so reordering
  // them there would fail here.
  expect(Object.values(connectHeadline(progress, now))).toEqual(lines)
  expect(connectSlowHint(progress, now)?.key).toBe(hint)
})

test('while the boat still sails to a session that is up, nothing is in progress or waited for', () => {
  const sailing = alreadyUp(progressOf(WEB, step('auth')))
  expect(connectHeadline(sailing, 0, true)).toEqual({ lead: 'Step 4 of 4', title: 'Logged in as ada', sub: '' })
  // The login was active and is now done, while the shell stage was still pending and stays so.
  expect(connectStageRows(sailing).rows.map(({ status }) => status)).toEqual(['done', 'done', 'done', 'pending'])
})

// The hop tells who is blamed: gate at 0 and web at 1. FORWARDING_REFUSED is the exception, as hop
// 1 fails there because of gate.
test.each<[kind: string, hop: number, title: string, reason: RegExp, actions: string[]]>([
  [
    'CONNECTION_REFUSED',
    1,
    'Could not connect to web',
    /^web refused the connection on port 2222/,
    ['retry', 'edit-host'],
  ],
  ['DNS_FAILED', 0, 'Could not get past gate', /gate\.example could not be found/, ['retry', 'edit-jump']],
  ['FORWARDING_REFUSED', 1, 'Could not get past gate', /connections to web/, ['retry', 'edit-jump']],
  ['AUTH_FAILED', 1, 'Could not connect to web', /the login for ada/, ['retry', 'key-file', 'agent', 'credentials']],
  ['HOSTKEY_REVOKED', 1, 'Could not connect to web', /refused/, ['retry', 'known-hosts']],
  ['NOT_FOUND', 1, 'Could not connect to web', /no longer exists/, []],
  ['NEW_KIND', 1, 'Could not connect to web', /^The connection failed/, ['retry', 'edit-host']],
])('the texts and actions for the error %s at hop %d', (kind, hop, title, reason, actions) => {
  // The dial step makes the stage of that hop active first, so that the failure has a stage to
  // belong to.
  const view = connectFailureView(progressOf(GATE, step('dial', hop), failing(kind)))!
  expect([formatConnectText(view.title), view.actions]).toEqual([title, actions])
  expect(formatConnectText(view.reason!)).toMatch(reason)
})

// Without a plan there are no stages or names, so neither the failed step nor a separate reason is
// expected.
test('a host that was deleted before the connect has no name, so the reason is the title', () => {
  const begin = { type: 'begin', id: 's1', protocol: 'ssh', label: '', at: 0 } as const
  const { title, reason, at } = connectFailureView(progressAfter(undefined, begin, failing('NOT_FOUND')))!
  expect([formatConnectText(title), reason, at]).toEqual(['This host no longer exists.', undefined, undefined])
})

// A passphrase is needed by the application itself, so web must not appear to ask for it.
test.each([
  ['passphrase', 'Before going on to web'],
  ['password', 'web asks'],
] as const)('a question for the %s begins with "%s"', (kind, asks) => {
  const progress = progressOf(WEB, step('auth'), { type: 'wait', kind, hop: 0, open: true })
  expect(formatConnectText(connectAsker(progress)!.text)).toBe(asks)
})

test('only the current machine shows its steps', () => {
  const progress = progressOf(GATE, step('dial', 1))
  // An undefined handOff leaves the choice of the expanded machine to the current stage.
  const shown = (handOff?: number) =>
    connectStageRows({ ...progress, handOff }).rows.map(({ text, status }) => `${formatConnectText(text)} ${status}`)
  // Hop 0 is held open although web is already being dialled. Its last row is the finished login,
  // and web is a single active row.
  expect(shown(0).slice(2)).toEqual(['Logged in to gate as ada done', 'Then web active'])
  // Without a hand-off, gate collapses into one row and web shows its own stages.
  expect(shown().slice(0, 3)).toEqual([
    'Through gate done',
    'Reaching web… active',
    'Check the identity of web pending',
  ])
  // Two machines, of which the longest has four stages, need 2 - 1 + 4 = 5 rows. The count is of
  // machines here and not of stages.
  expect(connectStageRows(progress)).toMatchObject({ room: 5, count: { params: { n: 2, count: 2 } } })
  expect(passageText(progress)).toBe('The way to web: This device, reached; gate, reached; web, in progress.')
})

// From 0 to 21,300 ms, less the 20,000 ms that the question was open, leaves 1.3 s.
test('the time spent on an answer is not counted as connection time', () => {
  const wait = { type: 'wait', kind: 'password', hop: 0 } as const
  const begin = { type: 'begin', id: 's1', protocol: 'ssh', label: '', at: 0 } as const
  const progress = progressOf(
    planThrough('a', 'b', 'web'),
    begin,
    { ...wait, open: true, at: 1000 },
    { ...wait, open: false, at: 21_000 },
    { type: 'ready', at: 21_300 },
  )
  expect(formatConnectText(connectSummary(progress)!)).toBe('Connected through a, b in 1.3 s')
  expect(connectHeadline(progress, 0).title).toBe('Connected through a and b')
  // Even 40 ms is shown as 0.1 s. Tenths are dropped from 10 s on, and 59,600 ms rounds up to a
  // full minute.
  expect([40, 9940, 10_400, 59_600, 61_000].map(formatConnectTime)).toEqual([
    '0.1 s',
    '9.9 s',
    '10 s',
    '1 min',
    '1 min 1 s',
  ])
})
