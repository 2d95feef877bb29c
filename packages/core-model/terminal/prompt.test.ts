import { expect, test } from 'vitest'
import { asksForOwnPassword, isFirstPrompt, problemAtPrompt, type TypingProblem } from './prompt.ts'

test.each([
  ['ann@web:~$ ', true],
  ['~ λ ', true],
  ['switch1>', true],
  ['User:', false],
  ['login>', false],
  ['Press Enter to accept ', false],
  ['Loading profile...', false],
  ['', false],
])('a login has ended at %j: %s', (line, expected) => expect(isFirstPrompt(line)).toBe(expected))

test.each<[first: string, line: string, TypingProblem | undefined]>([
  ['ann@web:~$ ', 'ann@web:/srv/app$ ', undefined],
  ['ann@web:~$ ', '(venv) root@web:~# ', undefined],
  ['ann@web ~> ', 'ann@web /srv> ', undefined],
  ['ann@web:~$ ', 'ann@db:~$ ', 'elsewhere'],
  ['$ ', 'ann@db:~$ ', 'elsewhere'],
  ['ann@web:~$ ', '/ # ', 'program'],
  ['ann@web:~$ ', '>>> ', 'program'],
  ['> ', '>>> ', 'program'],
  ['$ ', 'mysql> ', 'program'],
  ['$ ', '# ', undefined],
  ['~ λ ', '/srv λ ', undefined],
  ['ann@web:~$ ', '', 'program'],
  ['ann@web:~$ ', 'Mail to ann@web? ', 'program'],
])('in a session that began at %j, the line %j is: %s', (first, line, problem) =>
  expect(problemAtPrompt(line, first)).toBe(problem),
)

const ANN = { first: 'ann@web:~$ ', account: 'ann', prompt: 'ann@web:~$ ', entered: '' }
test.each([
  [{ ...ANN, prompt: 'root@web:~# ', line: '[sudo] Passwort für ann: ' }, true],
  [{ ...ANN, prompt: 'ann@web:~$ ', line: '[sudo: authenticate] Password: ' }, true],
  [{ ...ANN, prompt: 'ann@web:~$ ', line: '[sudo] password for root: ' }, false],
  [{ ...ANN, prompt: 'ann@web:~$ ', line: "ann@db's password: " }, false],
  [{ ...ANN, prompt: 'ann@db:~$ ', line: '[sudo] password for ann: ' }, false],
  [{ ...ANN, prompt: 'ann@web:~$ ', line: 'Password: ' }, false],
  [{ ...ANN, first: '$ ', prompt: '$ ', line: '[sudo] password for ann: ' }, false],
  [{ ...ANN, first: undefined, prompt: '', entered: 'web login: ann', line: 'Password: ' }, true],
  [{ ...ANN, first: undefined, prompt: '', entered: 'web login: root', line: 'Password: ' }, false],
  [{ ...ANN, first: undefined, prompt: '', entered: '', line: 'Password: ' }, false],
])('%j is the own machine’s question about the own account: %s', (question, expected) =>
  expect(asksForOwnPassword(question)).toBe(expected),
)
