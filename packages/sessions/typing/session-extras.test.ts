/*
 * Runs real Bash, Zsh and Fish logins on a local SSH server and checks what `SessionExtras` types
 * into them and records from them. `start` writes the account's startup file before any login,
 * then builds the sessions and the extras that listen to them. Its `open` adds a host and opens a
 * terminal, whose `run` waits for the next prompt. Results come back through the terminal's text,
 * the saved command history, and files that the shells write in the account's home, which tests
 * poll because typing and saving are asynchronous.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, onTestFinished } from 'vitest'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import { parseCwd } from '#core-model/terminal/reports'
import { snippetIn } from '../../../test/profile/records.ts'
import { eventually, startSessions } from '../../../test/core/sessions.ts'
import { homeOf, startSshServer } from '../../../test/servers/sshd.ts'
import { asRoot as test } from '../../../test/system/as-root.ts'
import { SessionExtras } from './session-extras.ts'

/**
 * Matches `A`, `C` and `D;0`, but neither `A;first` from the prompts below nor the `E` and `V`
 * marks, so only the integration's own prompt cycle is counted.
 */
const MARK = /\x1b\]133;([ACD](?:;\d+)?)\x07/g
/** Each shell prints a mark with its first prompt, so that no test has to wait for silence. */
const PROMPT = String.raw`\033]133;A;first\007> `
const BASH = { shell: '/bin/bash', file: '.bash_profile', lines: `PS1='\\[${PROMPT}\\]'` }
const ZSH = { shell: '/bin/zsh', file: '.zshrc', lines: `LANG=C.UTF-8 PS1=$'%{${PROMPT}%}'` }
const FISH = {
  shell: '/usr/bin/fish',
  file: '.config/fish/config.fish',
  lines: `function fish_prompt; printf '${PROMPT}'; end; set -g fish_autosuggestion_enabled 0`,
}

async function start({ shell, file, lines }: typeof BASH, more = '') {
  const server = await startSshServer({ shell })
  const home = homeOf(server)
  const asAccount = (script: string, input?: string) =>
    spawnSync('runuser', ['-u', server.username, '--', 'sh', '-c', script], { cwd: home, input })
  asAccount(`mkdir -p "$(dirname ${file})"; cat > ${file}`, `${lines}\n${more}\n`)
  // Vitest calls these hooks in reverse order, so the extras are disposed before the server stops.
  // A tmux server outlives its connection and has to be killed separately.
  onTestFinished(async () => {
    asAccount(`TMUX_TMPDIR=${home} tmux kill-server`)
    await server.stop()
  })
  const all = await startSessions({ readyIdleMs: 60_000 })
  const { sessions, deps, app } = all
  // The extras attach to a session through `onSession`, so they are created before a terminal is
  // opened. Without `tmux: true`, the `tmuxAttach` setting of a host would be ignored.
  const extras = new SessionExtras(sessions, deps, { tmux: true })
  onTestFinished(() => extras.dispose())
  const open = async (config: ConfigOverrides) => {
    const host = await all.addHost(server, config)
    const terminal = await all.openTerminal({ hostId: host.id })
    /** Runs a line and returns its output, up to the next prompt. */
    const run = async (line: string) => {
      terminal.text = ''
      await terminal.type(`${line}\r`)
      // The line break must come before the mark; otherwise a prompt that is redrawn while the
      // line is being typed would end the wait too early.
      return terminal.until(/\n[^]*133;A;first/)
    }
    return Object.assign(terminal, { host, run })
  }
  const history = async () => (await app.history.list('command')).map(({ command }) => command).sort()
  // A missing file reads as empty, which is falsy, so `eventually` keeps polling until the shell
  // has written something.
  const read = (name: string) => (existsSync(join(home, name)) ? readFileSync(join(home, name), 'utf8') : '')
  return { ...all, server, home, extras, open, history, read }
}

describe('shell integration', () => {
  // The prompt commands write `$?` to a file, which shows that the hook placed before them passes
  // the status on. The list ends in a shell comment, so anything joined to its last item would
  // never run.
  test.each([
    ['bash', BASH, ''],
    ['bash with a prompt command', BASH, `set -u; export PROMPT_COMMAND='echo $? > status; true;'`],
    ['bash with a list of them', BASH, `PROMPT_COMMAND=('echo $? > status' 'true # last')`],
    ['zsh', ZSH, 'precmd() { echo $? > status }'],
  ])('%s marks each line once, and only marks with the right token are recorded', async (_, account, more) => {
    const { open, history, read, home } = await start(account, more)
    // One mark has no token and the other a wrong one. Printing them with `cat forged` must not
    // put either command into the history.
    const forged = `\x1b]133;E;${btoa('rm -rf ~')}\x07\x1b]133;E;${btoa('rm -rf /')};guess\x07`
    writeFileSync(join(home, 'forged'), forged)
    const terminal = await open({ shellIntegration: true })
    await terminal.until(/133;A\x07[^]*133;A;first/)
    expect(terminal.text).not.toMatch(/velmarch_|\x1b\[[23]J/)

    // The loop and its pipeline hold several simple commands but may yield only one `C`. The third
    // line prints `$_`, the last argument of `cat forged`, which the hooks must leave intact.
    const lines = [`for n in 1 2; do echo "é $n" | cat; done`, 'cat forged', 'echo "last: $_"', '(exit 2)']
    const printed = []
    // The added empty line runs nothing, so it gives no `C`, and its `D` repeats the 2 of `(exit
    // 2)`.
    for (const line of [...lines, '']) printed.push(await terminal.run(line))
    const marks = printed.map((text) => Array.from(text.matchAll(MARK), ([, mark]) => mark).join(' '))
    expect(marks).toEqual(['C D;0 A', 'C D;0 A', 'C D;0 A', 'C D;2 A', 'D;2 A'])
    expect([printed[2], read('status')]).toEqual([expect.stringContaining('last: forged'), more && '2\n'])
    await expect.poll(history).toEqual(lines.toSorted())
    const remembered = await terminal.run(' fc -l -9')
    expect(remembered).toContain(lines[0])
    expect(remembered).not.toContain('velmarch_')

    // The name itself contains `%25`. The shell reports it as `100%2525 é`; unescaped, it would be
    // decoded to `100% é`, another folder.
    const folder = join(home, '100%25 é')
    mkdirSync(folder)
    const [, report] = /\x1b\]7;([^\x07]*)\x07/.exec(await terminal.run(`cd '${folder}'`)) ?? []
    expect(parseCwd(report ?? '')).toBe(folder)
  })

  test('fish gets no script, and its commands are detected by their echo, without secrets', async () => {
    const { open, history, settings } = await start(FISH)
    const terminal = await open({ shellIntegration: true })
    await terminal.until('133;A;first')
    // The quotes inside the word keep `Password:` out of the echoed command, so the wait below
    // ends only at the real question.
    const secret = `bash -c 'read -sp Pass""word: word; echo got $word'`
    await terminal.type(`${secret}\r`)
    await terminal.until(/Password:$/)
    await terminal.run('sesame')
    // The delete key removes the `p`, so the command that ran, and that must be recorded, is `echo
    // héllo`.
    await terminal.run('echo héllp\x7fo')
    await expect.poll(history).toEqual([secret, 'echo héllo'])
    // The setting is read when a command is saved, so it takes effect in a session that is already
    // open.
    await settings.set({ autocomplete: false })
    await terminal.run('echo unnoticed')
    await settings.set({ autocomplete: true })
    await terminal.run('echo noticed')
    await expect.poll(history).toEqual([secret, 'echo héllo', 'echo noticed'])
  })
})

describe('at the first prompt', () => {
  test.each([
    ['bash', BASH],
    ['zsh', ZSH],
    ['fish', FISH],
  ])('%s runs the startup snippet once for each login, with a hostile label as data', async (_, account) => {
    const { open, read, save, personal, sessions, server, home, entities } = await start(account)
    // Typed as they are, the tab could start a completion and `\x15` would erase the line. The
    // folder check below shows that `cd /tmp` arrives without its control characters.
    const script = `echo {{$NAME}}'|a\tb' >> ran\ncd \x15\x1b/tmp\n`
    const snippet = snippetIn(personal, { script })
    await save(snippet)
    const terminal = await open({ shellIntegration: true, startupSnippetId: snippet.id, startupCommand: 'exit' })
    await eventually(() => read('ran'))
    await terminal.type(`pwd > ${home}/folder\r`)
    await eventually(() => read('folder') === '/tmp\n')

    const label = `it's $(touch owned); \`x\``
    await entities.save({ ...terminal.host, label })
    server.dropConnections()
    await eventually(() => sessions.find(terminal.id)?.info()?.state === 'reconnecting')
    sessions.onNetworkChange()
    await eventually(() => read('ran').includes(label))
    // fish itself removes tabs from a paste.
    const rest = account === FISH ? /\|a\t?b\n/ : '|a\tb\n'
    // Two runs leave three parts, the last one empty; a third run would add another. The
    // terminal's host still has the old label, since a copy was saved.
    expect(read('ran').split(rest)).toEqual([terminal.host.label, label, ''])
  })

  test.each([
    ['takes', '', 'touch one\ntouch two\n'],
    ['does not take', `bind 'set enable-bracketed-paste off'`, 'touch one touch two\n'],
  ])('a note of two lines is not run by a shell that %s pastes', async (_, more, line) => {
    const { open, save, personal, home, read } = await start(
      BASH,
      `${more}\nbind -x '"\\C-t": echo "$READLINE_LINE" > line'`,
    )
    // The expected text has one line break for `\r\n`, no `\x03`, and no break at the end, where
    // Enter would run the line.
    const note = snippetIn(personal, { kind: 'note', script: 'touch one\r\n\x03touch two\n' })
    await save(note)
    const terminal = await open({ startupSnippetId: note.id })
    await terminal.until('two')
    // Ctrl-T triggers the binding above, which writes the unfinished input line to a file without
    // running it.
    await terminal.type('\x14')
    expect([await eventually(() => read('line')), existsSync(join(home, 'one'))]).toEqual([line, false])
  })

  test('nothing is typed at a password prompt, in the pause after it, or into a line that the person is typing', async () => {
    // The question follows a prompt mark, so the mark alone must not cause typing. Whatever `read`
    // receives ends up in `words`, which would expose a startup command typed too early.
    const ask = String.raw`printf '\033]133;A\007Password: '; read -s word; echo; echo "$word" >> words`
    const { open, read, sessions } = await start(BASH, `${ask}; sleep 1; ${ask}`)
    const terminal = await open({ startupCommand: 'echo started >> ran' })
    // The second answer is followed by the start of a command without Enter, so the first real
    // prompt already has a line in progress.
    for (const keys of ['wrong\r', 'right\recho own']) {
      await eventually(() => sessions.session(terminal.id).isAwaitingSecret)
      await terminal.type(keys)
    }
    await terminal.until(/first[^]*echo own/)
    await terminal.type(' >> ran\r')
    await eventually(() => read('ran').includes('started'))
    expect([read('words'), read('ran')]).toEqual(['wrong\nright\n', 'own\nstarted\n'])
  })

  test.each([
    ['bash', BASH],
    ['zsh', ZSH],
  ])('%s: only a new tmux session gets the startup command, and the history no tmux', async (_, account) => {
    const { open, read, sessions, server, home } = await start(account)
    const terminal = await open({ shellIntegration: true, tmuxAttach: true, startupCommand: 'echo "in $TMUX" >> ran' })
    await eventually(() => read('ran'))
    const clients = () =>
      execFileSync(
        'runuser',
        ['-u', server.username, '--', 'tmux', 'ls', '-F', '#{session_name} #{session_attached}'],
        {
          encoding: 'utf8',
          env: { PATH: process.env['PATH'], TMUX_TMPDIR: home },
        },
      )
    expect(clients()).toBe(`host-${server.port} 1\n`)

    let isCut = false
    sessions.onCutLine((_, isNowCut) => (isCut = isNowCut))
    // The command is cut in two by the disconnection: `echo e` waits inside tmux, and `nd >> ran`
    // completes it after attaching again.
    await terminal.type('echo e')
    server.dropConnections()
    await eventually(() => sessions.find(terminal.id)?.info()?.state === 'reconnecting' && clients().endsWith(' 0\n'))
    sessions.onNetworkChange()
    await eventually(() => clients().endsWith(' 1\n') && !isCut)
    await terminal.type('nd >> ran\r')
    await eventually(() => read('ran').includes('end'))
    // The pattern allows a single `in` line, so attaching again did not repeat the startup
    // command. `$TMUX` begins with a socket path, hence the slash.
    expect([read('ran'), terminal.text.includes('velmarch_')]).toEqual([
      expect.stringMatching(/^in \/.*\nend\n$/),
      false,
    ])
    await terminal.type('tmux detach\r')
    await terminal.until(/\[detached[^]*first/)
    // Zsh drops a line from its history only once the next one is entered, so another command has
    // to follow in the outer shell before the check.
    await terminal.run('echo after')
    expect(await terminal.run(' fc -l -9')).not.toContain('tmux new')
  })
})
