/*
 * Checks the English sentences for macro problems and failures, including the limits they mention,
 * the choice of a more specific text by reason, and the result undefined for unknown codes.
 */
import { expect, test } from 'vitest'
import { MACRO_TEXT, macroFailureText, macroProblemText, type TranslateMacroText } from './macro-text.ts'

/**
 * Fills the `{{name}}` placeholders from the English table. A missing parameter becomes an empty
 * string.
 */
const translate: TranslateMacroText = (key, parameters = {}) =>
  MACRO_TEXT[key].replace(/\{\{(\w+)\}\}/g, (_, name: string) => String(parameters[name] ?? ''))

// An `invalid` pattern has no entry of its own and reads like one without a reason. The code
// `constructor` must not find an inherited property.
test.each([
  [{ code: 'pause-syntax', line: 3 }, 'Line 3: write pause 500ms or pause 2s (at most 10 minutes)'],
  [{ code: 'wait-pattern', line: 1, regex: 'too-long' }, 'Line 1: the pattern is too long (at most 256 characters)'],
  [{ code: 'wait-pattern', line: 1, regex: 'invalid' }, 'Line 1: the pattern is not valid'],
  [{ code: 'wait-pattern', line: 1 }, 'Line 1: the pattern is not valid'],
  [{ code: 'constructor', line: 1 }, undefined],
])('the problem %j reads %j', (problem, text) => expect(macroProblemText(problem, translate)).toBe(text))

test.each([
  [{ code: 'secret-unavailable', line: 2, name: 'db' }, 'Line 2: nothing in this vault is called “db” (identity)'],
  [
    { code: 'secret-unavailable', line: 2, name: 'db', kind: 'host' as const, reason: 'ambiguous' },
    'Line 2: more than one host in this vault is called “db”',
  ],
  [{ code: 'invalid', problems: [{ line: 7 }] }, 'Line 7 cannot be run: open the macro and fix it'],
  [{ code: 'timeout' }, 'Line 0: “” did not appear within 0 s'],
  [{ code: 'other' }, undefined],
])('the failure %j reads %j', (failure, text) =>
  expect(macroFailureText(failure, translate, ({ message }) => message)).toBe(text),
)
