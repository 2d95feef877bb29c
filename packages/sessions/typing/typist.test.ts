/*
 * Starts real shells, locally or over SSH, and checks what becomes of text that is typed for the
 * person. Commands leave their results in temporary files, because the screen also shows typed
 * text that was never run. Shells answer at their own pace, so the tests wait for a state, a file
 * or some output before they send the next keys.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { eventually, startSessions } from '../../../test/core/sessions.ts'
import { makeFolder, startSshServer } from '../../../test/servers/sshd.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { typeAtPrompt, typeInView } from './typist.ts'

/**
 * A missing file reads as empty, so polling can start before the shell has created it.
 */
const read = (file: string): string => (existsSync(file) ? readFileSync(file, 'utf8') : '')
const SHELLS = ['/bin/bash', '/bin/zsh', '/usr/bin/fish', '/bin/dash']

async function openShell(shell: string) {
  const { sessions, openTerminal } = await startSessions()
  const terminal = await openTerminal({ local: { shell } })
  const isFree = () => eventually(() => !sessions.session(terminal.id).keyboard.typingProblem())
  await isFree()
  const run = (text: string) => typeAtPrompt(sessions.session(terminal.id), { text, run: true })
  return { ...terminal, sessions, isFree, run }
}

test.each(SHELLS)('%s runs a script of several lines whole and in order', async (shell) => {
  const { run } = await openShell(shell)
  const file = join(temporaryFolder(), 'out')
  // Longer than the 4096 bytes that a terminal without line editing accepts at once. Where the
  // shell takes no paste, this line gets a Ctrl-D after each 1000 characters that more text
  // follows.
  const long = 'x'.repeat(6000)
  // The apostrophe would open a quote if the shell did not treat the line as a comment, and would
  // swallow the line after it.
  const comment = shell === '/usr/bin/fish' ? '# once' : "# don't run this twice"
  const lines = [`echo one > ${file}`, `sleep 0.3; echo two >> ${file}`, comment, `echo ${long} >> ${file}`]
  expect(await run(lines.join('\n'))).toEqual({ problem: null, hasBegun: true })
  // The first two lines give only 8 characters, so this length needs the output of the last one.
  await eventually(() => read(file).length > 6000)
  expect(read(file)).toBe(`one\ntwo\n${long}\n`)
})

test.each(['/bin/bash', '/bin/zsh', '/bin/dash'])('%s keeps the tabs of a here-document', async (shell) => {
  const { run } = await openShell(shell)
  const file = join(temporaryFolder(), 'Makefile')
  // The tabs are in continued lines. Without a paste, those get a Ctrl-V before each tab, whereas
  // a tab in the first line would become a space.
  await run(`cat > ${file} <<END\nall:\n\techo\tbuilt\nEND`)
  await eventually(() => read(file) === 'all:\n\techo\tbuilt\n')
})

test.each([
  ['a paste', ''],
  ['lines', 'unset zle_bracketed_paste'],
])('zsh takes a script as %s and runs it as from a file', async (_, setting) => {
  const { run, type, session } = await openShell('/bin/zsh')
  await type(`${setting}\r`)
  // The setting takes effect only with a later prompt. A script sent before that would still be
  // typed in the old way, and both cases would test the same.
  await eventually(() => session.line.takesPaste === (setting === '') && !session.keyboard.typingProblem())
  const file = join(temporaryFolder(), 'out')
  const script = [
    `# don't stop`,
    `for a in 1 2`,
    `do if false; then :; elif true; then cat >> ${file} <<END # it's`,
    `\tall $a # of "them`,
    'END',
    'fi; done',
    `case $a in 2) echo 'two' # 2 "`,
    `esac >> ${file}`,
    `echo "Done!" '!!' >> ${file} # in \`any case`,
  ]
  await run(script.join('\n'))
  // The loop writes once for each value and leaves `a` at 2, so the `case` after it prints `two`.
  // The `#` within the here-document is text and stays, while the real comments vanish with their
  // unpaired quotes.
  await eventually(() => read(file) === '\tall 1 # of "them\n\tall 2 # of "them\ntwo\nDone! !!\n')

  // Looks like the prompt for the rest of a command.
  await type(`PS1='prod> '\r`)
  await eventually(() => !session.keyboard.typingProblem({ goal: 'view' }))
})

test.each(SHELLS)('%s gets nothing into a started line, a program or a secret', async (shell) => {
  const { id, type, run, isFree, sessions, until: shows } = await openShell(shell)
  const until = (problem: string) => eventually(() => sessions.session(id).keyboard.typingProblem() === problem)
  await type('echo a > ')
  await until('line')
  expect(await run('id')).toEqual({ problem: 'line', hasBegun: false })
  // One backspace for each of the nine characters of `echo a > `, which leaves the prompt empty
  // again.
  await type('\x7f'.repeat(9))
  await isFree()
  await type('less /etc/passwd\r')
  // The end of the sequence that switches to the alternate screen, so `less` has taken over by
  // now.
  await shows('1049h')
  await until('program')
  await type('q')
  await isFree()
  await type('python3 -q\r')
  await shows('>>> ')
  await until('program')
  await type('\x04')
  await isFree()
  // The empty quotes keep the echoed command from containing the prompt's text, so only `read`
  // itself prints the question.
  await type(`bash -c 'read -sp Pass""word: x'\r`)
  await until('secret')
  await type('\r')
  await isFree()
})

test('in view, text also reaches what runs in the terminal, and runs at its prompt or when the person insists', async () => {
  const { id, type, until, isFree, sessions } = await openShell('/bin/dash')
  const file = join(temporaryFolder(), 'out')
  const send = (text: string, run: boolean, goal: 'view' | 'anywhere' = 'view') =>
    typeInView(sessions.session(id), { text, run, goal, row: '' })
  await type('python3 -q\r')
  await until('>>> ')
  expect(await send(`print(6*7)`, false)).toMatchObject({ problem: null })
  await type('\r')
  await until(/\n42\r\n>>> /)
  // `typeAtPrompt` refuses because Python is running, but a single line cannot be split up, so it
  // is typed at Python's own prompt after all.
  expect(await send(`print(7*7)`, true)).toMatchObject({ problem: null })
  await until(/\n49\r\n>>> /)
  await type('\x04')
  await isFree()
  await type(`cat > ${file}; printf 'Pass''word: '; read word\r`)
  await until(/read word\r\n$/)
  // Two lines without bracketed paste would be run one by one, so the refusal stands until the
  // goal is `anywhere`.
  expect(await send('all:\n\techo built', true)).toMatchObject({ problem: 'program' })
  expect(await send('all:\n\techo built', true, 'anywhere')).toMatchObject({ problem: null })
  await eventually(() => read(file) === 'all:\n\techo built\n')
  await type('\x04')
  await until('Password: ')
  // Even `anywhere` does not reach a password question.
  expect(await send('secret', false, 'anywhere')).toMatchObject({ problem: 'secret' })
  await type(`\rPS1='passwords> '\r`)
  // A prompt that merely contains the word must not count as a password question.
  await until(/passwords> $/)
  // The quotes make the echoed input differ from the output, so `reached` shows that the command
  // ran.
  expect(await send('echo re""ached', true)).toMatchObject({ problem: null })
  await until('reached')
})

test('a shell without bracketed paste gets no line as the answer to a password question', async () => {
  const { run, sessions, id, type, isFree } = await openShell('/bin/dash')
  const file = join(temporaryFolder(), 'out')
  const ask = `stty -echo; printf 'Pass''word: '; read word; stty echo; echo "$word" > ${file}`
  // The first line ends in a question. The second would become its answer, so it is left out,
  // though the script has begun.
  expect(await run(`${ask}\n${ask}`)).toEqual({ problem: 'secret', hasBegun: true })
  expect(sessions.session(id).keyboard.typingProblem()).toBe('secret')
  await type('typed\r')
  await isFree()
  await eventually(() => read(file) === 'typed\n')
})

test('Ctrl+C also ends the lines of a script that have not been typed', async () => {
  const { run, type } = await openShell('/bin/dash')
  const folder = temporaryFolder()
  // Not awaited, because the second line waits for a prompt that `sleep` holds back.
  const typing = run(`touch ${folder}/one; sleep 1000\ntouch ${folder}/two`)
  await eventually(() => existsSync(join(folder, 'one')))
  // This brings the prompt back, where the second line could be typed if the interruption were not
  // remembered.
  await type('\x03')
  expect(await typing).toEqual({ problem: 'interrupted', hasBegun: true })
  expect(readdirSync(folder)).toEqual(['one'])
})

test('text that is typed on while a connection drops and returns does not reach the next shell', async () => {
  const { sessions, states, addHost, openTerminal } = await startSessions({ reconnect: { initialDelaySec: 0 } })
  const server = await startSshServer()
  try {
    const { id, type } = await openTerminal({ hostId: (await addHost(server)).id })
    const folder = makeFolder(server)
    await eventually(() => !sessions.session(id).keyboard.typingProblem())
    // The program leaves the screen to the next shell, whose prompt counts all the same.
    await type("printf '\\033[?1049h'; cat > /dev/null\r")
    await eventually(() => sessions.session(id).line.isFullScreen)
    server.dropConnections()
    let typed = 0
    // Typing goes on without a pause until over 100 lines were sent and the session was `ready` a
    // second time. Each line would create a file of its own in whichever shell ran it.
    await eventually(() => {
      void type(`touch ${folder}/ran${typed++}\r`)
      return typed > 100 && states.filter(({ state }) => state === 'ready').length > 1
    })
    await eventually(() => !sessions.session(id).keyboard.typingProblem())
    await type(`touch ${folder}/end\r`)
    // Once this last command has run, a line that had reached the new shell before it would have
    // left its file too.
    await eventually(() => readdirSync(folder).includes('end'))
    expect(readdirSync(folder)).toEqual(['end'])
  } finally {
    await server.stop()
  }
})
