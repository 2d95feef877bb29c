/*
 * Checks `runsCommand`, which decides whether closing a terminal would end a command, and the
 * screen reading it falls back on. The first two tests drive real shells, over SSH and locally,
 * where the names of the foreground programs can settle the answer. Each step there first waits
 * until the session has caught up with the terminal, because the answer depends on what has been
 * typed and shown so far. The last test feeds a bare `ShellLine`, with no host to ask.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { eventually, startSessions } from '../../../test/core/sessions.ts'
import { homeOf, startSshServer } from '../../../test/servers/sshd.ts'
import { asRoot } from '../../../test/system/as-root.ts'
import { runsCommand } from './running-command.ts'
import { ShellLine } from './shell-line.ts'
import { TypedLine } from './typed-line.ts'

asRoot.each(['bash', 'zsh', 'fish', 'dash'])('on a host with %s, only what runs is asked about', async (shell) => {
  const server = await startSshServer({ shell: `/usr/bin/${shell}` })
  try {
    // Without it, zsh asks a new account what it should do.
    writeFileSync(join(homeOf(server), '.zshrc'), '')
    const { sessions, addHost, openTerminal } = await startSessions()
    const host = await addHost(server)
    const terminal = await openTerminal({ hostId: host.id })
    // It shares the connection, and the host cannot tell the two apart.
    await openTerminal({ hostId: host.id })
    const runs = () => runsCommand(terminal.session, sessions.connections)
    const ready = () => eventually(() => !terminal.session.keyboard.typingProblem())
    expect(await runs()).toBe(false)
    await ready()

    // With two terminals on the connection, a `sleep` in the foreground settles nothing by itself:
    // this terminal's own screen must also say that a command runs.
    await terminal.type('sleep 600\r')
    await eventually(runs)
    await terminal.type('\x03')
    await ready()
    await terminal.type('half a li')
    await eventually(() => terminal.session.keyboard.typingProblem() === 'line')
    expect(await runs()).toBe(false)
    // Ctrl+U erases the half line, so that the next command starts on an empty one.
    await terminal.type('\x15')
    await ready()

    // What another user or a background command prints covers the prompt.
    await terminal.type(`sh -c 'sleep 0.5; printf "\\nsomething is do""ne"' &\r`)
    // The quotes in `do""ne` keep the echo of the typed command from matching, so this waits for
    // the real output.
    await terminal.until('something is done')
    expect(await runs()).toBe(false)

    // `tmux` matches `SHOW_SHELLS`, so its name in the foreground does not count as a command.
    await terminal.type('tmux -f /dev/null new\r')
    await eventually(() => terminal.session.line.isFullScreen)
    expect(await runs()).toBe(false)
  } finally {
    await server.stop()
  }
})

test('a local shell tells a command from a prompt that has changed', async () => {
  const { sessions, openTerminal } = await startSessions()
  const { session, type, until } = await openTerminal({ local: { shell: '/bin/sh' } })
  const runs = () => runsCommand(session, sessions.connections)
  const ready = () => eventually(() => !session.keyboard.typingProblem())
  await ready()
  await type('python3 -q\r')
  await until('>>> ')
  await type('6*7\r')
  // The answer must come first, or the prompt from before `6*7` would match.
  await until(/42\r\n>>> $/)
  expect(await runs()).toBe(true)
  await type('\x04')
  await ready()
  await type("PS1='next: '\r")
  await until(/next: $/)
  expect(await runs()).toBe(false)
  // `45% ` ends like a prompt, but the one foreground program is no shell at its prompt, so the
  // answer is true.
  await type('sh -c \'printf "45%% "; sleep 600\'\r')
  await until(/45% $/)
  expect(await runs()).toBe(true)
})

test.each([
  ['switch1#', 'conf t', 'switch1(config)#', false],
  ['switch1#', 'copy tftp: flash:', '!!!!!!!', true],
  ['ann@web:~$ ', 'sudo -i', 'root@web:~# ', false],
  ['➜  ~ ', 'ssh db', 'root@db:~# ', false],
  ['ann@web:~$ ', 'docker exec -it app sh', '/ # ', false],
  ['ann@web:~$ ', 'python3', '>>> ', true],
  ['ann@web:~$ ', 'psql', 'db=# ', true],
  ['$ ', 'sudo apt upgrade', '[sudo] password for ann: ', true],
  ['login: ', 'ann', 'Password: ', false],
  ['login: ', 'ann', 'Login incorrect\r\nlogin: ', false],
])('where only the screen tells, %j with %j and then %j runs a command: %s', (prompt, entered, shown, isRunning) => {
  const line = new ShellLine(new TypedLine(() => {}))
  const show = (text: string) => line.output(Buffer.from(text), text)
  show(prompt)
  // Enter is taken before any echo arrives, so the line must remember the prompt it was typed at.
  for (const key of `${entered}\r`) line.take(key, { hasStream: true, isShared: false })
  show(`${entered}\r\n${shown}`)
  expect(line.command.isRunning).toBe(isRunning)
})
