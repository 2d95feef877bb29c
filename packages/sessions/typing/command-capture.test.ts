import { expect, test } from 'vitest'
import { sessionHooks } from '../session/hooks.ts'
import { CommandCapture } from './command-capture.ts'

function start() {
  const commands: string[] = []
  const hooks = sessionHooks()
  const session = {
    hooks,
    isAwaitingSecret: false,
    line: { isInProgram: false, startedAt: 'ann@web:~$ ', isPrompt: (text: string) => /[$#] $/.test(text) },
    type: (text: string) => hooks.input.emit(text),
    print: (text: string) => hooks.output.emit(Buffer.from(text)),
  }
  return { session, commands, capture: new CommandCapture(session, (command) => commands.push(command)) }
}

// Typed text and printed output, alternating.
test.each<[string, string[], string[]]>([
  ['an echo that is late', ['git status', 'git stat', '\r', 'us\r\n'], ['git status']],
  ['lines typed ahead', ['ls\rpwd\r', 'ls\r\npwd\r\n'], ['ls', 'pwd']],
  ['a line begun anew', ['rm\x15lx\x7fs', 'ls', '\r', ''], ['ls']],
  ['the end of a program', ['\x04ls', 'ls', '\r', ''], ['ls']],
  ['a paste between reports', ['\x1b[I\x1b[12;1R\x1b[200~top\x1b[201~', 'top', '\r', ''], ['top']],
  ['no echo, after output with all its letters', ['', 'open sesame\r\nCode? ', 'sesame\r', '\r\nsesame'], []],
  ['a completion', ['cd Doc\t', 'cd Documents/', '\r', '\r\n'], []],
  ['a line from the history', ['\x1b[A -l', 'ls \x1b[A -l', '\r', '\r\n'], []],
  ['a blank in front', [' export KEY=1', ' export KEY=1', '\r', '\r\n'], []],
])('%s', (_, turns, expected) => {
  const { session, commands } = start()
  turns.forEach((text, index) => (index % 2 === 0 ? session.type(text) : session.print(text)))
  expect(commands).toEqual(expected)
})

test('keys for a full-screen program are no part of a command', () => {
  const { session, commands } = start()
  session.line.isInProgram = true
  session.type('two words\rq')
  session.print('two words\r\n')
  session.line.isInProgram = false
  session.type('git status --short')
  session.print('git status --short')
  session.type('\r')
  expect(commands).toEqual(['git status --short'])
})

test('what a program reads is no command, and what was typed ahead is one once a shell reads it', () => {
  const { session, commands } = start()
  const enter = (startedAt: string, line: string, output: string) => {
    session.line.startedAt = startedAt
    session.type(line)
    session.print(line)
    session.type('\r')
    session.print(`\r\n${output}`)
  }
  enter('>>> ', 'import os', '>>> ')
  enter('> ', 'a line of a here-document', '> ')
  enter('', 'an answer to read', 'ann@web:~$ ')
  enter('ann@web:~$ ', 'sleep 5', '')
  enter('', 'make', '')
  enter('', 'make install', '\x1b[?2004hann@web:~$ make\r\nbuilt\r\nann@web:~$ make install\r\ndone\r\nann@web:~$ ')
  session.line.startedAt = ''
  session.type('l')
  session.print('l\x1b[?2004hann@web:~$ l')
  session.type('s')
  session.print('s')
  session.type('\r')
  session.print('\r\n')
  expect(commands).toEqual(['sleep 5', 'make', 'make install', 'ls'])
})

test('a secret is not stored, even if it is echoed', () => {
  const { session, commands } = start()
  session.isAwaitingSecret = true
  session.type('sesame\r')
  session.print('sesame\r\n')
  expect(commands).toEqual([])
})

test.each([1, 2, 5, 9, 4096, Infinity])('marks are found in chunks of %d, and a long command is cut', (size) => {
  const { session, commands, capture } = start()
  capture.followMarks('token')
  const mark = (command: string, end: string) => `\x1b[0m\x1b]133;E;${btoa(command)};token${end}`
  const output = `text\x1b]133;E;open${mark(' ls ', '\x1b\\')}${mark(' ', '\x07')}more${mark('x'.repeat(10_000), '\x07')}`
  for (let at = 0; at < output.length; at += size) session.print(output.slice(at, at + size))
  expect(commands).toEqual(['ls', 'x'.repeat(8192)])
})
