import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { eventually, startSessions } from '../../../test/core/sessions.ts'
import { homeOf, startSshServer, TEST_PASSWORD } from '../../../test/servers/sshd.ts'
import { asRoot } from '../../../test/system/as-root.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { ShellLine } from './shell-line.ts'
import { TypedLine } from './typed-line.ts'
import { typeAtPrompt } from '../typing/typist.ts'

afterEach(() => void vi.unstubAllEnvs())

/** Opens a shell whose very first prompt is this one. */
async function openShell(name: string, settings: string) {
  const folder = temporaryFolder()
  const shell = join(folder, 'shell')
  const start: Record<string, string> = {
    bash: `exec bash --rcfile ${folder}/.zshrc -i`,
    dash: `ENV=${folder}/.zshrc exec dash -i`,
    zsh: `ZDOTDIR=${folder} exec zsh -i`,
    fish: `exec fish --no-config -i -C 'source ${folder}/.zshrc'`,
  }
  writeFileSync(join(folder, '.zshrc'), `${settings}\n`)
  writeFileSync(shell, `#!/bin/sh\n${start[name]}\n`)
  chmodSync(shell, 0o755)
  // Only this shell and those that the system lists are started.
  vi.stubEnv('SHELL', shell)
  const { sessions, openTerminal } = await startSessions()
  const terminal = await openTerminal({ local: { shell } })
  const { id } = terminal
  const isFree = () => eventually(() => !sessions.session(id).keyboard.typingProblem())
  await isFree()
  return { ...terminal, sessions, isFree }
}

test.each([
  ['bash', String.raw`PS1='$ '`],
  ['bash', String.raw`PS1='\n┌──(\u㉿\h)-[\w]\n└─\$ '`],
  ['bash', String.raw`PS1='\t \w λ '`],
  ['dash', `PS1='switch1#'`],
  ['zsh', `PROMPT='%m%# '`],
  ['zsh', `PROMPT='%B%F{green}➜%f%b  %c '; precmd() { [ -e mark ] && PROMPT='➜  %c %F{blue}git:(main) ✗%f ' }`],
  ['zsh', `PROMPT=$'%~\\n%F{magenta}❯%f '; RPROMPT='%D{%H:%M:%S}'`],
  ['fish', 'function fish_prompt; echo -n (prompt_pwd)"> "; end'],
])('in %s with %s, only the empty prompt gets text and passwords', async (name, settings) => {
  const { sessions, id, type, until, isFree } = await openShell(name, settings)
  const folder = temporaryFolder()
  mkdirSync(join(folder, 'app'))
  writeFileSync(join(folder, 'app/mark'), '')
  await type(`cd ${folder}/app\r`)
  await isFree()
  expect(await typeAtPrompt(sessions.session(id), { text: 'echo done > ../out', run: true })).toMatchObject({
    problem: null,
  })
  await eventually(() => existsSync(join(folder, 'out')) && readFileSync(join(folder, 'out'), 'utf8') === 'done\n')
  await isFree()
  await type('echo half')
  await eventually(() => sessions.session(id).keyboard.typingProblem() === 'line')
  await type('\x15')
  await isFree()
  await type(`sh -c 'printf "[su""do] password for ann: "; read x' sudo\r`)
  await eventually(() => sessions.session(id).line.asksForPasswordOf('ann'))
  await type('\r')
  await isFree()
  await type('python3 -q\r')
  await until('>>> ')
  expect(sessions.session(id).keyboard.typingProblem()).toBe('program')
})

test('a device asks for the password of its next mode, and then has another prompt', async () => {
  const enable = `enable() { stty -echo; printf 'Password: '; read -r word; stty echo; echo; PS1='switch1#'; }`
  const { sessions, id, type, until, isFree } = await openShell('dash', `PS1='switch1>'; ${enable}`)
  await type('enable\r')
  await until('Password: ')
  const isAsked = (isChosen: boolean) => sessions.session(id).line.asksForPasswordOf('ann', { isChosen })
  expect([isAsked(false), isAsked(true)]).toEqual([false, true])
  sessions.session(id).keyboard.writeSecret('secret\r')
  await until('switch1#')
  await isFree()
})

asRoot('after ssh, a prompt that names no machine gets nothing until the connection has ended', async () => {
  const server = await startSshServer()
  try {
    const { sessions, id, type, until, isFree } = await openShell('bash', `PS1='$ '`)
    const address = `-p ${server.port} ${server.username}@${server.host}`
    const connect = `ssh -o StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null ${address}\r`
    await type(connect)
    await until('password: ')
    await type('\x03')
    // A busy ssh may notice the Ctrl-C only with the next key.
    await type('\r')
    await isFree()
    await type(connect)
    await until(/ssh -o[^]*ssh -o[^]*password: $/)
    expect(sessions.session(id).line.asksForPasswordOf(server.username, { isChosen: true })).toBe(false)
    await type(`${TEST_PASSWORD}\r`)
    // Until then, ssh discards what is typed.
    await until(/password: \r\n[^]*\$ $/)
    await type(`PS1='$'' '; echo arr''ived\r`)
    await until(/arrived\r\n[^]*\$ $/)
    expect(sessions.session(id).keyboard.typingProblem()).toBe('elsewhere')
    await type('exit\r')
    await isFree()
  } finally {
    await server.stop()
  }
})

asRoot('a snippet does not go on to another machine that shows the prompt of this one', async () => {
  const server = await startSshServer({ shell: '/bin/bash' })
  onTestFinished(server.stop)
  const home = homeOf(server)
  writeFileSync(join(home, '.bash_profile'), `PS1='ann@web:~$ '\n`)
  const other = `#!/bin/bash\necho there\nwhile read -rp 'ann@web:~$ ' line; do [ "$line" = exit ] && exit; echo "$line" >> sent; done\n`
  writeFileSync(join(home, 'ssh'), other, { mode: 0o755 })
  const { sessions, addHost, openTerminal } = await startSessions()
  const { id, type, until } = await openTerminal({ hostId: (await addHost(server)).id })
  const run = (text: string) => typeAtPrompt(sessions.session(id), { text, run: true })
  await until(/ann@web:~\$ $/)
  await type('./ssh db\r')
  await until(/there\r\nann@web:~\$ $/)
  expect(await run('touch ran')).toMatchObject({ problem: 'elsewhere' })
  await type('exit\r')
  await until(/exit\r\n[^]*ann@web:~\$ $/)
  expect(await run('touch ran')).toMatchObject({ problem: null })
  await eventually(() => existsSync(join(home, 'ran')))
  expect(existsSync(join(home, 'sent'))).toBe(false)
})

test.each([
  ['an alias for ssh', ['$ ', 'web', 'Last login: today from 10.0.0.1\r\n$ '], 'elsewhere'],
  ['the own login', ['Last login: today from 10.0.0.1\r\n$ ', 'ls', '$ '], undefined],
  ['an ssh that was not entered', ['$ ', 'ssh db\x03', '$ '], undefined],
  ['a container', ['$ ', 'docker exec -it app sh', '# ', 'ls', '# ', 'exit', '$ '], undefined],
  ['a shell in a container', ['$ ', 'docker exec -it app sh', '$ ', 'sh', '$ ', 'exit', '$ '], 'elsewhere'],
])('after %s, a prompt that names no machine is: %s', (_, [first, ...turns], problem) => {
  const line = new ShellLine(new TypedLine(() => {}))
  const show = (text: string) => line.output(Buffer.from(text), text)
  show(first!)
  for (const [at, turn] of turns.entries()) {
    const keys = turn.endsWith('\x03') ? turn : `${turn}\r`
    if (at % 2 === 0) for (const key of keys) line.take(key, { hasStream: true, isShared: false })
    show(at % 2 === 0 ? `${turn}\r\n` : turn)
  }
  expect(line.problem()).toBe(problem)
})

test.each([
  ['sudo -i', 'root@web:~# ', false],
  ['su - app', '-bash-4.2$ ', false],
  ['ssh switch1', 'switch1>', false],
  ['psql', 'db=# ', true],
  ['cat', '', true],
])('after %j, a line that was begun before the prompt %j came is for a program: %s', (entered, prompt, expected) => {
  const line = new ShellLine(new TypedLine(() => {}))
  const show = (text: string) => line.output(Buffer.from(text), text)
  show('ann@web:~$ ')
  for (const key of `${entered}\rl`) line.take(key, { hasStream: true, isShared: false })
  show(`${entered}\r\n${prompt}l`)
  expect(line.isForProgram).toBe(expected)
})

/** What bash has shown after "$ " and "echo old". */
const [TO_START, TO_END] = ['\r\x1b[C\x1b[C', '\x1b[C'.repeat(8)]
test.each<[keys: [key: string, shown: string][], problem: string | undefined]>([
  [[['\x01', TO_START]], 'line'],
  [[['\x1b[H', TO_START]], 'line'],
  [
    [
      ['\x1bOH', TO_START],
      ['\x15', '\x07'],
    ],
    'line',
  ],
  [
    [
      ['\x1b', ''],
      ['0', TO_START],
    ],
    'line',
  ],
  [
    [
      ['\x01', TO_START],
      ['\x05', TO_END],
      ['\x15', `${TO_START}\x1b[K`],
    ],
    undefined,
  ],
  [
    [
      ['\x01', TO_START],
      ['\x0b', '\x1b[K'],
    ],
    undefined,
  ],
  [
    [
      ['\x15', `${TO_START}\x1b[K`],
      ['\x1b[D', '\x07'],
    ],
    undefined,
  ],
  [
    [
      ['\r', '\r\n1\r\n:'],
      [' ', '\r\x1b[K2\r\n:'],
      ['\x02', '\r\x1b[K1\r\n:'],
      ['q', '\r\x1b[K$ '],
    ],
    undefined,
  ],
])('after %j, a line that was started in bash is: %s', (keys, problem) => {
  const line = new ShellLine(new TypedLine(() => {}))
  const show = (text: string) => line.output(Buffer.from(text), text)
  show('\x1b[?2004h$ ')
  for (const key of 'echo old') {
    line.take(key, { hasStream: true, isShared: false })
    show(key)
  }
  for (const [key, shown] of keys) {
    line.take(key, { hasStream: true, isShared: false })
    show(shown)
  }
  expect(line.problem()).toBe(problem)
})

test.each([
  ['bash, which fills its row', 'old\r\n\x1b[?2004hann@web:~$  \r'],
  ['bash, which is one column too long', 'old\r\n\x1b[?2004hann@web:~$ \r '],
  ['bash without UTF-8, which takes two rows', 'old\r\n\x1b[?2004hann@w\rweb:~$ '],
  ['bash in colours without UTF-8', 'old\r\n\x1b[?2004h\x1b[32mann@w\r\n\reb\x1b[0m:~$ '],
  ['bash in colours', 'old\r\n\x1b[?2004h\x1b[32mann@web\x1b[0m:~$ \r\n\r'],
  ['zsh', `old\r\n%   \r \r\r\x1b[0m\x1b[27m\x1b[24m\x1b[Jann@web:~$ \r\n\x1b[K\x1b[?1h\x1b=\x1b[?2004h\x1b[K`],
  ['fish', 'old\r\n\x1b[?2004h\x1b]0;~\x07\rann@web:~$ \r\r\n'],
])('the cursor can stand below the prompt of %s, and text for the person is typed there', (_, output) => {
  const line = new ShellLine(new TypedLine(() => {}))
  const show = (text: string) => line.output(Buffer.from(text), text)
  show('old\r\n\x1b[?2004h')
  expect(line.problem()).toBe('login')
  show(output)
  expect(line.problem()).toBeUndefined()
  line.take('l', { hasStream: true, isShared: false })
  expect(line.startedAt).toBe('ann@web:~$ ')
})

test.each([
  [
    'ssh, even if a late prompt hides it',
    ['\r', '\r\n$ ', 'ssh ada@db\r', "\r\n$ ssh ada@db\r\nada@db's password: "],
    { isChosen: true, isOwn: false },
  ],
  [
    'sudo, even if a key has ended a pager before it',
    ['man id\r', 'man id\r\n:', 'q', '\r\x1b[K$ ', 'sudo id', 'sudo id', '\r', '\r\n[sudo] password for ada: '],
    { isChosen: false, isOwn: true },
  ],
])('after %s, this machine asks for its own password: %j', (_, turns, { isChosen, isOwn }) => {
  const line = new ShellLine(new TypedLine(() => {}))
  const show = (text: string) => line.output(Buffer.from(text), text)
  show('$ ')
  for (const [at, turn] of turns.entries())
    if (at % 2 === 1) show(turn)
    else for (const key of turn) line.take(key, { hasStream: true, isShared: false })
  expect(line.asksForPasswordOf('ada', { isChosen })).toBe(isOwn)
})

test('a line that is typed into several sessions goes on only where it was begun', () => {
  const open = () => {
    const typed = new TypedLine((isCut) => told.push(isCut))
    const line = new ShellLine(typed)
    const show = (text: string) => line.output(Buffer.from(text), text)
    show('$ ')
    return { typed, line, show, sent: '', hasStream: true }
  }
  const told: boolean[] = []
  const [source, other, started] = [open(), open(), open()]
  const type = (text: string, sessions: (typeof source)[]) => {
    for (const session of sessions) {
      const how = { hasStream: session.hasStream, isShared: true, source: session === source ? undefined : source.line }
      for (const key of text)
        if (session.line.take(key, how)) {
          session.sent += key
          session.show(key.replace('\r', '\r\n$ '))
        }
    }
  }
  const all = (text: string) => {
    for (const key of text) type(key, [other, started, source])
  }
  const paste = (text: string) => {
    for (const session of [other, source])
      session.line.take(text, { hasStream: true, isShared: true, source: session === source ? undefined : source.line })
  }
  type('cd /tmp && ', [source])
  started.line.take('rm ', { hasStream: true, isShared: false })
  all('rm *\rls\r')
  expect([source.sent, other.sent, started.sent]).toEqual(['cd /tmp && rm *\rls\r', 'ls\r', ''])
  expect(told).toEqual([true, true, false, false, true, false])
  paste('one\rtwo')
  all('\r')
  expect(other.sent).toBe('ls\r\r')
  all('\x03id\recho ')
  source.typed.cut(source.line.isEmpty)
  source.line = new ShellLine(source.typed)
  source.hasStream = false
  all('one\recho two\r')
  type(' ', [source])
  all('/tmp\rls\r')
  expect(started.sent).toBe('\x03id\recho one\recho two\rls\r')
  source.typed.dispose()
})

test('a line that was begun in tmux gets no end that is typed for several sessions', () => {
  const [source, tmux] = [new ShellLine(new TypedLine(() => {})), new ShellLine(new TypedLine(() => {}))]
  const show = (text: string) => tmux.output(Buffer.from(text), text)
  const alone = { hasStream: true, isShared: false }
  const isShared = () => tmux.take('l', { hasStream: true, isShared: true, source })
  show('$ ')
  tmux.take('tmux\r', alone)
  show('tmux\r\n\x1b[?1049h$ ')
  for (const key of ['\x02', '\x1b[A']) tmux.take(key, alone)
  expect(isShared()).toBe(true)
  tmux.take('\x03', alone)
  tmux.take('rm ', alone)
  expect(isShared()).toBe(false)
  tmux.take('x\r', alone)
  expect(isShared()).toBe(true)
})
