/*
 * Checks which patterns are refused and why, and that close relatives of the refused shapes still
 * compile.
 */
import { expect, test } from 'vitest'
import { compileSafeRegex } from './safe-regex.ts'

// The limit lies between 16 and 17 repetitions: `(a+){16}` passes, `(a+){17}` does not. `(a|A)+`
// is ambiguous because the beginnings are compared in lower case.
test.each([
  ['', 'empty'],
  ['   ', 'empty'],
  ['a'.repeat(201), 'too-long'],
  ['(a', 'invalid'],
  ...['(a+)+', '(a*)*', '(?:x+y)*', '((ab)*c)+', '(a+){17}', '(a{1,17})+', '(?<name>a+){2,}'].map((source) => [
    source,
    'nested-repeat',
  ]),
  ...['(a|ab)*', '(a|A)+', String.raw`(x|\d)+`, '(.|b)*', '([ab]|c)+', '((a)|a)+?'].map((source) => [
    source,
    'ambiguous-repeat',
  ]),
  ...['(a|b)+', '(ab|cd)*', '(a+){16}', '(a{1,16})+', '(a|a){2,16}', '(a|)*', 'a+b+', String.raw`\w+\s\w+`].map(
    (source) => [source, null],
  ),
  // Neither classes nor escapes contain groups.
  ['[(a+)]+', null],
  [String.raw`\(a+\)+`, null],
])('%j is refused as %s', (source, problem) => {
  const result = compileSafeRegex(source!)
  expect(result.ok ? null : result.problem).toBe(problem)
})
