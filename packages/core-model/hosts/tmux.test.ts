/*
 * Checks how session names are derived from labels and which typed names are refused.
 */
import { expect, test } from 'vitest'
import { tmuxNameProblem, tmuxSessionNameFor } from './tmux.ts'

// NFKD splits "ü" into "u" and a combining mark, and the mark becomes the hyphen in "Zu-rich".
test.each([
  ['web-01 (prod)', 'web-01-prod'],
  ['Zürich', 'Zu-rich'],
  ['東京', 'velmarch'],
  ['a'.repeat(70), 'a'.repeat(64)],
  [`${'a'.repeat(63)} b`, 'a'.repeat(63)],
])('the session of %j is %j', (label, name) => expect(tmuxSessionNameFor(label)).toBe(name))

// An emoji counts once, though it takes two UTF-16 units.
test.each([
  [' ', 'pane', 'empty'],
  ['a\tb', 'window', 'control'],
  ['a.b', 'session', 'sessionChars'],
  ['a.b', 'window', null],
  ['😀'.repeat(128), 'pane', null],
  ['😀'.repeat(129), 'pane', 'tooLong'],
] as const)('the name %j of a %s: %s', (name, kind, problem) => expect(tmuxNameProblem(name, kind)).toBe(problem))
