import { expect, test } from 'vitest'
import { tmuxNameProblem } from './tmux.ts'

test.each([
  [' ', 'pane', 'empty'],
  ['a\tb', 'window', 'control'],
  ['a.b', 'session', 'sessionChars'],
  ['a.b', 'window', null],
  ['😀'.repeat(128), 'pane', null],
  ['😀'.repeat(129), 'pane', 'tooLong'],
] as const)('the name %j of a %s: %s', (name, kind, problem) => expect(tmuxNameProblem(name, kind)).toBe(problem))
