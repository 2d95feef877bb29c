/*
 * Checks the macro parser line by line: which lines become steps, which code each refused line
 * gets, and at which line number. Rules that span several lines, for secrets and for the number of
 * steps, have their own tests.
 */
import { expect, test } from 'vitest'
import { parseMacro, waitRegex } from './macro.ts'

/**
 * The fields shared by the expected wait steps, with the timeout that applies when none is
 * written.
 */
const wait = { op: 'wait', regex: false, ignoreCase: false, timeoutS: 30 }

// Includes values exactly at a limit, such as 4096 characters and 3600 seconds. Spaces after the
// first one behind `send` belong to the text.
test.each([
  ['send', { op: 'send', text: '' }],
  ['  send   ls -l ', { op: 'send', text: '  ls -l ' }],
  ['send secretly', { op: 'send', text: 'secretly' }],
  [`send ${'x'.repeat(4096)}`, { op: 'send', text: 'x'.repeat(4096) }],
  ['wait for "a \\"b\\" \\\\" 3600s', { ...wait, pattern: 'a "b" \\', timeoutS: 3600 }],
  ['wait for /[#$] $/ 10s', { ...wait, pattern: '[#$] $', regex: true, timeoutS: 10 }],
  ['wait for /a/b/i  ', { ...wait, pattern: 'a/b', regex: true, ignoreCase: true }],
  ['pause 0ms', { op: 'pause', ms: 0 }],
  ['pause 10 s', { op: 'pause', ms: 10_000 }],
])('%j is a step', (line, step) => {
  expect(parseMacro(`\n# first\r\n${line}\r\n`)).toEqual({ steps: [{ line: 3, ...step }], problems: [] })
})

// Six digits as in `100000s` do not fit the syntax at all, while `3601s` is read and then found to
// be out of range.
test.each([
  ['', 'no-steps'],
  ['  \n# nothing', 'no-steps'],
  ['send secret', 'secret-syntax'],
  ['send secret Key "a"', 'secret-syntax'],
  ['send secret key " "', 'secret-syntax'],
  ['send secret key "a"', 'secret-not-after-wait'],
  [`send ${'x'.repeat(4097)}`, 'send-too-long'],
  ['wait  for "a"', 'wait-syntax'],
  ['waiting', 'wait-syntax'],
  ['wait for /x/ i', 'wait-syntax'],
  ['wait for "a" 100000s', 'wait-syntax'],
  ['wait for "a" 0s', 'wait-timeout'],
  ['wait for "a" 3601s', 'wait-timeout'],
  ['wait for "{{a}}"', 'wait-variable'],
  ['wait for ""', 'wait-pattern', 'empty'],
  ['wait for /a{256}/', 'wait-pattern', 'too-complex'],
  ['pause 601s', 'pause-syntax'],
  ['pause 1.5s', 'pause-syntax'],
  ['Send x', 'unknown-step'],
])('%j is refused as %s', (script, code, regex?: string) => {
  expect(parseMacro(script).problems).toEqual([{ line: 1, code, ...(regex && { regex }) }])
})

test('a secret must follow a wait; invalid lines between them are ignored', () => {
  // The line `nonsense` is reported but adds no step, so the wait is still the last step when the
  // secret is read.
  const { steps, problems } = parseMacro('wait for "$ "\n# note\nnonsense\nsend secret identity "a \\"b\\""')
  expect(steps[1]).toEqual({ op: 'secret', line: 4, kind: 'identity', name: 'a "b"' })
  expect(problems).toEqual([{ line: 3, code: 'unknown-step' }])
  // The `$` is matched literally here, not as the end of a line.
  expect(steps[0]?.op === 'wait' && waitRegex(steps[0]).matcher().feed('x$ ')).toBe(3)
})

test('the first step above the limit is reported', () => {
  const { steps, problems } = parseMacro(`\n${'send a\n'.repeat(201)}`)
  expect([steps.length, problems]).toEqual([201, [{ line: 202, code: 'too-many-steps' }]])
})
