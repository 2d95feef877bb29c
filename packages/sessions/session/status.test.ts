/*
 * Replays output, keys and state changes against a StatusTracker and checks what it reports at the
 * end. Each scenario compares the status and the secret flag twice: as getters return them, and as
 * listeners last heard them. A separate test drives PromptWatch with fake timers.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { OSC_133_A, PromptWatch } from './prompt-watch.ts'
import { type SessionStatus, StatusTracker } from './status.ts'

afterEach(() => void vi.useRealTimers())

type Step = string | ((tracker: StatusTracker) => void)
const typed = (text: string) => (tracker: StatusTracker) => tracker.input('id', text)
const visible = (isVisible: boolean) => (tracker: StatusTracker) => tracker.setVisible('id', isVisible)
const echoOff: Step = (tracker) => tracker.setRemoteEcho('id', false)

// Status and secret flag can part: masks after "Password: " make the line "Password: ###", which
// no longer asks, so the status is idle, while the flag holds until a newline or an Enter.
test.each<[string, Step[], SessionStatus, isSecret: boolean]>([
  ['a prompt in colour and in two chunks', ['\x1b[1m[sudo] pass', 'word for me:\x1b[0m '], 'awaiting-input', true],
  ['a prompt after much output', [`${'x'.repeat(9000)}\r\nPassword: `], 'awaiting-input', true],
  ['masks after it', ['Password: ', typed('abc'), '###'], 'idle', true],
  ['Ctrl-C at it', ['Password: ', typed('\x03')], 'idle', false],
  ['a line after it', ['Password: ', '\r\ntimed out'], 'idle', false],
  ['a line drawn over it', ['Password: \r50 %'], 'idle', false],
  ['another language', ['Passwort: '], 'awaiting-input', true],
  ['no echo', [echoOff, '> '], 'awaiting-input', true],
  ['no echo, after Enter', [echoOff, typed('\r')], 'idle', false],
  ['output out of sight', [visible(false), 'text'], 'unread', false],
  ['and looked at', [visible(false), 'text', visible(true)], 'idle', false],
  ['an ended session', [(tracker) => tracker.setError('id', true), 'Password: '], 'error', false],
])('%s', (_, steps, status, isSecret) => {
  const tracker = new StatusTracker()
  // These are the values of a freshly tracked session, since `track` emits nothing and listeners
  // hear only changes.
  const told = { status: 'idle', isSecret: false }
  tracker.onChange((_id, next) => (told.status = next))
  tracker.onSecret((_id, next) => (told.isSecret = next))
  tracker.track('id')
  for (const step of steps) {
    if (typeof step === 'string') tracker.output('id', step)
    else step(tracker)
  }
  expect({ status: tracker.get('id'), isSecret: tracker.isAwaitingSecret('id') }).toEqual({ status, isSecret })
  expect(told).toEqual({ status, isSecret })
})

test('the first prompt is detected once, after a pause in the output or by its mark, even if that is split between chunks', () => {
  vi.useFakeTimers()
  const [onPause, onMark] = [vi.fn(), vi.fn()]
  const [paused, marked] = [new PromptWatch(500, onPause), new PromptWatch(500, onMark)]
  for (const chunk of [`text${OSC_133_A.slice(0, 6)}`, OSC_133_A.slice(6), OSC_133_A]) marked.output(chunk)
  expect(onMark).toHaveBeenCalledOnce()
  // The chunks come at 300, 600 and 900 ms. That spans more than the 500 ms wait, but no gap
  // reaches it, so each chunk must restart the wait.
  for (const chunk of ['one', 'two', 'three']) {
    vi.advanceTimersByTime(300)
    paused.output(chunk)
  }
  expect(onPause).not.toHaveBeenCalled()
  vi.advanceTimersByTime(500)
  expect([onPause.mock.calls.length, onMark.mock.calls.length]).toEqual([1, 1])
})
