/*
 * Runs LocalEcho through scripted keys, output and delays under fake timers, and compares the text
 * last given to its view. No terminal takes part: the view is a stub whose canGuess answer stays
 * the same for a whole run. The tables cover when a guess appears, when it is withdrawn, and how
 * measured echo times decide in mode "auto".
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { LocalEcho } from './local-echo.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * A step is keys after ">", output after "<", or a delay in milliseconds. Returns the prediction that is shown at the
 * end.
 */
function drawnAfter(mode: 'auto' | 'always', steps: (string | number)[], canGuess = true): string {
  // Stays empty if show is not called, so an empty result means never drawn or taken back.
  let drawn = ''
  const echo = new LocalEcho({ canGuess: () => canGuess, show: (text) => (drawn = text) })
  echo.setMode(mode)
  for (const step of steps) {
    if (typeof step === 'number') vi.advanceTimersByTime(step)
    else if (step.startsWith('<')) echo.output(step.slice(1))
    else for (const key of step.slice(1)) echo.input(key)
  }
  return drawn
}

/**
 * Leads to the state in which keys are drawn: a prompt, then one key with a matching echo.
 */
const ECHOING = ['<$ ', '>a', '<a']

test.each<[string, (string | number)[], string]>([
  ['nothing before the host has echoed a key', ['<$ ', '>abc'], ''],
  ['the keys after the first echo', ['<$ ', '>abc', '<\x1b[1ma'], 'bc'],
  ['what is not yet echoed', [...ECHOING, '>bcd', '<bc'], 'd'],
  ['at most 64', [...ECHOING, `>${'x'.repeat(65)}`], 'x'.repeat(64)],
  ['nothing after Backspace', [...ECHOING, '>b\x7f'], ''],
  ['nothing after another echo', [...ECHOING, '>l', '<L', '>a', '<a', '>b'], ''],
  ['again after Enter and a new line', [...ECHOING, '>l', '<L', '>\r', '<\r\n', ...ECHOING, '>b'], 'b'],
  ['nothing that is typed ahead of a prompt', [...ECHOING, '>b\r', '<b', '>secret'], ''],
  ['nothing at a prompt that came unasked', [...ECHOING, '<Code? ', '>secret'], ''],
  ['nothing at a password prompt that echoes a mask', ['<Password: ', '>*', '<*', '>secret'], ''],
  ['a guess for a second', [...ECHOING, '>b', 999], 'b'],
  ['nothing once an echo has stayed away', [...ECHOING, '>b', 1000, ...ECHOING, '>c'], ''],
])('draws %s', (_, steps, drawn) => expect(drawnAfter('always', steps)).toBe(drawn))

test('draws nothing inside a line or in a full-screen program', () => {
  expect(drawnAfter('always', [...ECHOING, '>b'], false)).toBe('')
})

// The threshold is 100 ms, so 80 draws nothing and 150 does. At 2500 the wait for "a" has already
// ended after 2000 ms, and later keys are ignored until a line feed.
test.each([
  [80, ''],
  [150, 'c'],
  [2500, ''],
])('in mode "auto" with echoes after %i ms, it draws %j', (ms, drawn) => {
  expect(drawnAfter('auto', ['>a', ms, '<a', '>b', ms, '<b', '>c'])).toBe(drawn)
})

test.each([
  [60, ''],
  [300, 'ghij'],
])('in mode "auto" it measures the line and not the typist: a key each 90 ms, echoed after %i ms', (rtt, drawn) => {
  const steps = Array.from('abcdefghij', (key, at) => [
    { at: at * 90, step: `>${key}` },
    { at: at * 90 + rtt, step: `<${key}` },
  ])
  // The left operand is read before the assignment, so each step gets the time since the previous
  // one.
  let now = 0
  // Cut at 810 ms, when "j" is typed. With echoes after 300 ms, that of "f" came at 750 and that
  // of "g" is due at 840, which leaves "ghij".
  const typing = steps
    .flat()
    .filter(({ at }) => at <= 9 * 90)
    .toSorted((a, b) => a.at - b.at)
    .flatMap(({ at, step }) => [-now + (now = at), step])
  expect(drawnAfter('auto', ['<$ ', ...typing])).toBe(drawn)
})
