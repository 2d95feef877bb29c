/*
 * Checks the conclusions drawn from a terminal's lines: whether a login is over, whether a prompt
 * belongs to the session's own machine, whether a command leads away from it or its output tells
 * of a return, and who asks for a password. Several tables pair a line with the prompt at which
 * the session began, because the answer comes from comparing the two. The password check builds on
 * that comparison: a prompt that `problemAtPrompt` objects to rules out the own machine.
 */
import { expect, test } from 'vitest'
import {
  asksForOwnPassword,
  isFirstPrompt,
  leadsElsewhere,
  problemAtPrompt,
  tellsReturn,
  type TypingProblem,
} from './prompt.ts'

// The two results are for a line without and with an editor. "~/menu$" passes although it contains
// a menu word, because a named owner is checked first. "> " and "50% " look like shell prompts,
// but may be a menu or a progress display, so they count only with an editor.
test.each([
  ['ann@web:~$ ', true, true],
  ['ann@web:~/menu$ ', true, true],
  ['switch1>', true, true],
  ['[admin@router] > ', true, true],
  ['~ λ ', false, true],
  ['➜  ~ git:(main) ', false, true],
  ['(base) ➜  ~ git:(main) ', false, true],
  ['> ', false, true],
  ['--More--', false, false],
  ['Your choice> ', false, false],
  ['50% ', false, true],
  ['User:', false, false],
  ['login>', false, false],
  ['Press Enter to accept ', false, false],
  ['Hit RETURN', false, false],
  ['Do you agree? yes/no', false, false],
  ['Loading profile...', false, false],
  ['', false, false],
])('a login has ended at %j: %s; if that line can be edited: %s', (line, ...expected) =>
  expect([false, true].map((isEdited) => isFirstPrompt(line, isEdited))).toEqual(expected),
)

// With "ann@web" first, "/ # " is a program because it names no owner; with "$ " first, "# " is
// accepted, as both are ends of POSIX shells. From "~> ", "mysql> " is refused for the word it
// begins with, while "/srv> " begins with none.
test.each<[first: string, line: string, TypingProblem | undefined]>([
  ['ann@web:~$ ', 'ann@web:/srv/app$ ', undefined],
  ['ann@web:~$ ', '(venv) root@web:~# ', undefined],
  ['ann@web ~> ', 'ann@web /srv> ', undefined],
  ['ann@web:~$ ', 'ann@db:~$ ', 'elsewhere'],
  ['$ ', 'ann@db:~$ ', 'elsewhere'],
  ['➜  ~ ', 'ann@db:~$ ', 'elsewhere'],
  ['ann@web:~> ', 'web:~ # ', undefined],
  ['web ~ # ', 'ann@web ~ $ ', undefined],
  ['ann@web:~> ', 'db:~ # ', 'program'],
  ['ann@web:~$ ', 'web=# ', 'program'],
  ['ann@web:~$ ', '/ # ', 'program'],
  ['ann@web:~$ ', '>>> ', 'program'],
  ['> ', '>>> ', 'program'],
  ['$ ', 'mysql> ', 'program'],
  ['$ ', 'db=# ', 'program'],
  ['$ ', '# ', undefined],
  ['~ λ ', '/srv λ ', undefined],
  ['~> ', 'mysql> ', 'program'],
  ['~> ', '/srv> ', undefined],
  ['➜  ~ ', '➜  app git:(main) ✗ ', undefined],
  ['➜  ~ ', '(venv) ➜  app ', undefined],
  ['➜  ann@web ~ ', '➜  ann@db ~ ', 'elsewhere'],
  ['10:31 ~ ❯ ', '10:32 /srv ❯ ', undefined],
  ['switch1>', 'switch1(config)#', undefined],
  ['[web1 ~]$ ', '[1/5] Building ', 'program'],
  ['ann@web:~$ ', '', 'program'],
  ['ann@web:~$ ', 'Mail to ann@web? ', 'program'],
])('in a session that began at %j, the line %j is: %s', (first, line, problem) =>
  expect(problemAtPrompt(line, first)).toBe(problem),
)

// Once the person may be away, an identical "$ " proves nothing, so only a prompt that names the
// same machine passes.
test.each<[first: string, line: string, TypingProblem | undefined]>([
  ['$ ', '$ ', 'elsewhere'],
  ['root:~# ', 'root:~# ', 'elsewhere'],
  ['ann@web:~$ ', 'ann@web:~$ ', undefined],
])('after ssh, in a session that began at %j, the line %j is: %s', (first, line, problem) =>
  expect(problemAtPrompt(line, first, true)).toBe(problem),
)

// For ssh, a command after the host or an option like -T means no prompt, but -t brings one back.
// "Team" is the value of -i and must not be read as -T. For docker, `exec` needs a terminal
// option, except after `compose`.
test.each([
  ['ssh db', true],
  ['TERM=xterm ssh -p 22 db\r', true],
  ['cd /srv && sudo -u bob ssh -t db sudo -i', true],
  ['docker exec -it app sh', true],
  ['docker exec app ls', false],
  ['docker run -d --restart always app', false],
  ['docker compose exec app sh', true],
  ['tmux attach', true],
  ['tmux\r', true],
  ['tmux ls', false],
  ['screen -r', true],
  ['screen -ls', false],
  ['nc db 25', false],
  ['ssh -T git@db', false],
  ['ssh -vT git@db', false],
  ['ssh -i Team -t db', true],
  ['ssh db -p 22', true],
  ['ssh db -p 22 uptime', false],
  ['ssh -p 22 db uptime', false],
  ['systemctl restart ssh', false],
  ['docker ps', false],
  ['az login', false],
  ['ls ~/ssh /', false],
  ['machinectl login app', true],
  // With a search that backtracks, this would take years.
  [`sudo${' -ux'.repeat(40)}`, false],
])('%j may lead to another machine: %s', (command, expected) => expect(leadsElsewhere(command)).toBe(expected))

// Sequences are removed before the search, which accepts these messages only at the beginning of a
// line.
test.each([
  ['logout\r\nConnection to db closed.\r\n$ ', true],
  ['ssh: connect to host db port 22: Connection refused\r\n$ ', true],
  ['client_loop: send disconnect: Broken pipe\r\n$ ', true],
  ['[detached (from session main)]\r\n$ ', true],
  ['\x1b[?1049l\x1b[23;0;0t\x1b[?25h[server exited]\r\n$ ', true],
  ['Last login: today\r\n$ ', false],
])('%j tells of a return: %s', (output, expected) => expect(tellsReturn(output)).toBe(expected))

const ANN = { first: 'ann@web:~$ ', prompt: 'ann@web:~$ ', command: 'sudo id', account: 'ann' }
const PLAIN = { ...ANN, first: '$ ', prompt: '$ ', command: 'sudo id' }
/**
 * This question names neither sudo nor an account, so only a chosen password can answer it.
 */
const SWITCH = { ...ANN, first: 'switch1>', prompt: 'switch1>', command: 'enable', line: 'Password: ' }
const SUDO = '[sudo] password for ann: '
type Question = Omit<Parameters<typeof asksForOwnPassword>[0], 'typed' | 'isAway' | 'isChosen'> & { isAway?: boolean }
// The two results are for `isChosen` false and true. A chosen password lifts the need for sudo in
// the command, as with "./deploy", but not that for the right account or machine: a question for
// root stays refused for ann. Without a first prompt, a password that was not chosen needs a login
// prompt at which exactly its account was typed.
test.each<[Question, isOwn: boolean, isOwnIfChosen: boolean]>([
  [{ ...ANN, prompt: 'root@web:~# ', line: '[sudo] Passwort für ann: ' }, true, true],
  [{ ...ANN, line: '[sudo: authenticate] Password: ' }, true, true],
  [{ ...ANN, line: '[sudo] password for root: ' }, false, false],
  [{ ...ANN, line: SUDO, command: 'ssh -t db sudo id' }, false, false],
  [{ ...ANN, line: SUDO, command: './deploy' }, false, true],
  [{ ...ANN, line: "ann@db's password: ", command: 'ssh db' }, false, false],
  [{ ...ANN, line: SUDO, prompt: 'ann@db:~$ ' }, false, false],
  [{ ...PLAIN, line: SUDO }, true, true],
  [{ ...PLAIN, line: SUDO, isAway: true }, false, false],
  [SWITCH, false, true],
  [{ ...SWITCH, prompt: 'switch2>' }, false, false],
  [{ ...ANN, first: undefined, prompt: 'web login: ', command: 'ann', line: 'Password: ' }, true, true],
  [{ ...ANN, first: undefined, prompt: 'web login: ', command: 'root', line: 'Password: ' }, false, true],
  [{ ...ANN, first: undefined, prompt: '', command: '', line: 'Password: ' }, false, true],
])('%j is the own machine’s question about the own account: %s; for a chosen password: %s', (question, ...expected) =>
  expect(
    [false, true].map((isChosen) => asksForOwnPassword({ typed: '', isAway: false, ...question, isChosen })),
  ).toEqual(expected),
)
