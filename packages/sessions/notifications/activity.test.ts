/*
 * Drives the activity tracker of one session through fake terminal output, key presses and time,
 * and compares the texts of the notifications it sends. `watch` builds the tracker on real session
 * hooks with a `notify` that records texts, so limits that are passed on to the store are not
 * applied here. Much of the tracker's work happens once output has paused for 800 ms, so the tests
 * advance the clock after printing before they look at `told`.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { NotifyTrigger } from '#core-model/notifications/notifications'
import { notificationText } from '#core-model/notifications/notify-text'
import { defaultSettings, notificationPrefs } from '#core-model/settings/settings'
import { sessionHooks } from '../session/hooks.ts'
import { SessionActivity } from './activity.ts'
import { CompiledRules } from './rules.ts'

// The tracker uses both `performance.now` and timeouts, so they have to move together. Vitest runs
// the returned function after the test.
beforeEach(() => {
  vi.useFakeTimers()
  return () => void vi.useRealTimers()
})

/**
 * The second rule matches any line that is not empty, so a line with `error` in it yields two
 * notifications, and a line that leaks into the search shows up.
 */
const rules = [
  { id: 'r1', name: 'Errors', regex: 'error' },
  { id: 'r2', name: 'Everything', regex: '.+' },
]

/** A connected terminal, and the texts of what it told. */
function watch(...triggers: NotifyTrigger[]) {
  const hooks = sessionHooks()
  const told: string[] = []
  const settled: string[] = []
  const session = { id: 's', hostId: null, label: 'web', charset: 'UTF-8', line: { isFullScreen: false }, hooks }
  const prefs = { ...notificationPrefs(defaultSettings()), rules }
  const activity = new SessionActivity(session, {
    // Searches at once in this process: for each expression, a list with the first match in each
    // text, or null.
    prefs: () => prefs,
    rules: new CompiledRules(
      () => rules,
      (expressions, texts) => expressions.map((one) => texts.map((text) => one.exec(text)?.[0] ?? null)),
    ),
    // The title serves as the id, so `settled` can be compared with readable text.
    notify: ({ kind, params }) => {
      const { title, body } = notificationText(kind, params)
      told.push([title, body].filter(Boolean).join(': '))
      return { id: title, kind, title, body, severity: 'info', time: 0, source: {}, actions: [], read: false }
    },
    settle: (id) => void settled.push(id),
  })
  // Must come before the triggers: a running command is assumed only if `command` is turned on
  // while connected.
  activity.setConnected(true)
  activity.setTriggers(triggers)
  return {
    activity,
    session,
    heardHooks: () => Object.entries(hooks).flatMap(([name, { listenerCount }]) => (listenerCount > 0 ? name : [])),
    told,
    settled,
    type: (text: string) => hooks.input.emit(text),
    print: (text: string) => hooks.output.emit(Buffer.from(text)),
  }
}
const seconds = (count: number) => vi.advanceTimersByTime(count * 1000)

test.each([
  ['ends at a prompt after 15 s', 15, '$ ', ['Command finished on web: Ran for 15 s']],
  [
    'ends at a prompt of fish',
    15,
    `\x1b[2m⏎\x1b(B\x1b[m${' '.repeat(79)}\r⏎ \r\x1b[K\x1b[92mme\x1b(B\x1b[m@web ~> \x1b[K\r\x1b[10C`,
    ['Command finished on web: Ran for 15 s'],
  ],
  [
    'ends at a prompt as wide as the terminal',
    15,
    '\x1b[?2004hme@web:~$  \r',
    ['Command finished on web: Ran for 15 s'],
  ],
  ['ends after 8 s', 8, '$ ', []],
])('a command without marks %s', (_, duration, prompt, expected) => {
  const { told, type, print } = watch('command')
  print('$ ')
  // Typing before the pause drops the assumed command; otherwise the first prompt would be
  // reported as its end.
  type('make')
  seconds(20)
  type('\r')
  // The line that ends in `%` stands for a whole second, so it is checked as a possible prompt. If
  // it passed for one, the command would end after 2 s, too short to be told, and the expected
  // text would be missing.
  for (let second = 0; second < duration; second++) {
    print(second === 2 ? 'is it 50%' : 'working\r\n')
    seconds(1)
  }
  print(`\r\n${prompt}`)
  // Lets the idle check run. The duration stays at 15 s, because the command ends at the time of
  // the last output and not when the pause is noticed.
  seconds(1)
  expect(told).toEqual(expected)
})

test('a command that ran when it was asked for is told however soon it ends; the marks of a shell tell how', () => {
  const { told, print } = watch('command')
  seconds(3)
  print('done\r\n~ ❯ ')
  seconds(1)
  // No duration is given, since the start of an assumed command is unknown. That also exempts it
  // from the minimum length.
  expect(told).toEqual(['Command finished on web'])
  print('\x1b]133;C\x07')
  seconds(61)
  // `D;2` ends the command with exit code 2, 61 s after `C`. The `A` that follows finds no command
  // left to end.
  print('\x1b]133;D;2\x07\x1b]133;A\x07$ ')
  seconds(1)
  expect(told.slice(1)).toEqual(['Command failed on web: Ran for 1 min 1 s, exit code 2'])
})

test('output after silence is told, but not the echo of a key; a quiet session is told of once', () => {
  const { told, type, print, activity } = watch('silence', 'quiet')
  seconds(45)
  print('at last')
  seconds(40)
  // The `x` arrives right after the key, within `ECHO_MS`, so it is not told as new output, but it
  // does restart the silence and the quiet timer.
  type('x')
  print('x')
  expect(told.splice(0)).toEqual(['New output on web: After 45 s of silence.'])
  seconds(3600)
  expect(told.splice(0)).toEqual(['No output from web: Nothing for 5 min. It may be done, or stuck.'])
  // This output arms the quiet timer again; the disconnect clears it, so the next hour adds
  // nothing.
  print('x')
  activity.setConnected(false)
  seconds(3600)
  expect(told).toEqual(['New output on web: After 1 h of silence.'])
})

test('a command that died with its connection has not finished, and the next shell is read from its beginning', () => {
  const { told, type, print, activity } = watch('command', 'silence', 'match')
  type('less error.log\r')
  // Leaves the scanner on the alternate screen and inside an unfinished title sequence. If either
  // state survived `nextShell`, `Welcome` would not be found.
  print('\x1b[?1049h\x1b]0;unfinished')
  seconds(40)
  activity.setConnected(false)
  seconds(40)
  // Also restarts the silence, so the 80 s without output are not reported, and drops `less`, so
  // the new prompt does not end it.
  activity.nextShell()
  activity.setConnected(true)
  print('Welcome\r\n$ ')
  seconds(1)
  expect(told.splice(0)).toEqual(['Everything matched on web: Welcome'])
  type('make\r')
  for (let second = 0; second < 15; second++) {
    print('.')
    seconds(1)
  }
  print('\r\nan error\r\n$ ')
  seconds(1)
  expect(told).toContain('Errors matched on web: an error')
  expect(told).toContain('Command finished on web: Ran for 15 s')
})

test('triggers that are turned on again know whether a program has the whole screen', () => {
  const { told, session, print, activity } = watch('match')
  print('\x1b[?1049h')
  activity.setTriggers([])
  // Reading starts anew from `isFullScreen`, which is still false here, and not from the sequence
  // that was printed before. Hence both rules match.
  activity.setTriggers(['match'])
  print('error\r\n')
  seconds(1)
  expect(told.splice(0)).toHaveLength(2)
  activity.setTriggers([])
  session.line.isFullScreen = true
  activity.setTriggers(['match'])
  // Outlasts the 5 s rest of the rules, so the empty result below is due to the full screen and
  // not to the limit.
  seconds(9)
  print('error\r\n')
  seconds(1)
  expect(told).toEqual([])
})

test('a host that rings, asks and matches without end is told of now and then', () => {
  const { told, print } = watch('bell', 'remote', 'match', 'agent')
  const flood = '\x07error\r\n\x1b]9;Look!\x07Claude needs your approval\r\n'.repeat(500)
  // 100 chunks at 100 ms make 10 s. With a rest of 5 s, a bell is told at 0 and 5 s; with 3 s, a
  // remote notification at 0, 3, 6 and 9 s; with 10 s, an agent's question once.
  for (let chunk = 0; chunk < 100; chunk++) {
    print(flood)
    vi.advanceTimersByTime(100)
  }
  const counts = Object.entries(Object.groupBy(told, (text) => text.split(':')[0]!)).map(([title, all]) => [
    title,
    all!.length,
  ])
  expect(Object.fromEntries(counts)).toEqual({
    'Bell on web': 2,
    'Notification from web': 4,
    'A coding agent on web needs input': 1,
    'Errors matched on web': 2,
    'Everything matched on web': 2,
  })
})

test('a line is searched once, also when it waits unfinished; what is typed or drawn is not', () => {
  const { told, type, print } = watch('match', 'agent')
  // 20 s is longer than the rest of any trigger, so a missing text was never reported rather than
  // held back by a limit.
  const settle = () => {
    seconds(20)
    return told.splice(0)
  }
  print('$ ')
  type('cat error.log\r')
  print('cat error.log\r\n')
  expect(settle()).toEqual([])
  print('Do you want to proceed?')
  expect(settle()).toHaveLength(2)
  // The line break completes a line that was already checked while unfinished, so it is not
  // searched again.
  print('\r\n\x1b[?1049herror\r\n')
  expect(settle()).toEqual([])
  print('\x1b[?1049lan error\r\n')
  expect(settle()).toEqual(['Errors matched on web: an error', 'Everything matched on web: an error'])
})

test('neither a prompt for a secret nor the echo of its answer is in any notification', () => {
  const { told, print, activity } = watch('match', 'input')
  // The status tracker receives each chunk before the activity tracker.
  activity.setAskingSecret(true)
  print('Hello\r\nPIN of the card? ')
  // Longer than both the idle pause and the 5 s rest of a rule, so a leaked prompt or echo would
  // be told.
  seconds(6)
  print('47')
  seconds(6)
  activity.setAskingSecret(false)
  // The rest of the secret's line counts as typed and is skipped up to its line break; `Welcome`
  // is searched again.
  print('11\r\nWelcome\r\n')
  seconds(1)
  expect(told).toEqual([
    'web is waiting for input: A password or passphrase is being asked for.',
    'Everything matched on web: Hello',
    'Everything matched on web: Welcome',
  ])
})

test('the output is not read for a session that tells only of questions, which end with their answer, or of nothing', () => {
  const { heardHooks, told, settled, activity } = watch('input')
  expect(heardHooks()).toEqual([])
  activity.setAsking(true)
  // The second question falls within the 10 s rest and is not told, but the id of the first is
  // kept, so the answer settles it once.
  activity.setAskingSecret(true)
  expect([told.length, settled]).toEqual([1, []])
  activity.setAsking(false)
  activity.setAskingSecret(false)
  expect(settled).toEqual(['web is waiting for input'])
  activity.setTriggers(['bell'])
  expect(heardHooks()).toEqual(['output', 'input'])
  activity.setTriggers([])
  expect(heardHooks()).toEqual([])
})
