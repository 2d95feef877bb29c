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

const ANN = { first: 'ann@web:~$ ', account: 'ann' }
test.each([
  [{ ...ANN, entered: 'root@web:~# sudo id', line: '[sudo] Passwort für ann: ' }, true],
  [{ ...ANN, entered: 'ann@web:~$ sudo id', line: '[sudo: authenticate] Password: ' }, true],
  [{ ...ANN, entered: 'ann@web:~$ sudo id', line: '[sudo] password for root: ' }, false],
  [{ ...ANN, entered: 'ann@web:~$ ssh ann@db', line: "ann@db's password: " }, false],
  [{ ...ANN, entered: 'ann@db:~$ sudo id', line: '[sudo] password for ann: ' }, false],
  [{ ...ANN, entered: 'ann@web:~$ su', line: 'Password: ' }, false],
  [{ ...ANN, first: '$ ', entered: '$ sudo id', line: '[sudo] password for ann: ' }, false],
  [{ ...ANN, first: undefined, entered: 'web login: ann', line: 'Password: ' }, true],
  [{ ...ANN, first: undefined, entered: 'web login: root', line: 'Password: ' }, false],
  [{ ...ANN, first: undefined, entered: '', line: 'Password: ' }, false],
])('%j is the own machine’s question about the own account: %s', (question, expected) =>
  expect(asksForOwnPassword(question)).toBe(expected),
)
