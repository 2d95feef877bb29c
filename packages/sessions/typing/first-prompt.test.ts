import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import { eventually, startSessions } from '../../../test/core/sessions.ts'
import { homeOf, startSshServer } from '../../../test/servers/sshd.ts'
import { asRoot as test } from '../../../test/system/as-root.ts'
import { SessionExtras } from './session-extras.ts'

const OLD_BASH = `bind 'set enable-bracketed-paste off'`

test.each([
  ['a pager', '/bin/bash', '.bash_profile', 'seq 1 200 | more', '--More--', 'q'],
  ['a question', '/bin/bash', '.bash_profile', `${OLD_BASH}; read -p 'Hit RETURN'`, 'RETURN', '\r'],
  ['a menu of bash', '/bin/bash', '.bash_profile', `${OLD_BASH}; PS1='λ '; read -p 'Main> '`, 'Main> ', '1\r'],
  ['a menu of dash', '/bin/dash', '.profile', `printf 'Main# '; read -r line`, 'Main# ', '1\r'],
  ['a menu of zsh', '/bin/zsh', '.zshrc', `read -k1 'x?Main> '`, 'Main> ', 'y'],
  ['the first start of zsh', '/bin/zsh', '.hushlogin', '', /\(q\)[^]*--- /, 'q'],
])(
  '%s gets no key of the startup command, which runs at the first prompt',
  async (_, shell, file, lines, asks, answer) => {
    const server = await startSshServer({ shell })
    onTestFinished(server.stop)
    const home = homeOf(server)
    writeFileSync(join(home, file), `${lines}\n`)
    const { sessions, deps, addHost, openTerminal } = await startSessions()
    const extras = new SessionExtras(sessions, deps)
    onTestFinished(() => extras.dispose())
    const host = await addHost(server, { startupCommand: 'echo 1qy >> ran; echo end >> ran', shellIntegration: true })
    const terminal = await openTerminal({ hostId: host.id })
    await terminal.until(asks)
    const session = sessions.session(terminal.id)
    await session.keyboard.askForPrompt()
    expect(session.keyboard.typingProblem()).toBe('login')
    await terminal.type(answer)
    const read = () => (existsSync(join(home, 'ran')) ? readFileSync(join(home, 'ran'), 'utf8') : '')
    await eventually(() => read().endsWith('end\n'))
    expect(read()).toBe('1qy\nend\n')
  },
)

test('the person is told what waits for a prompt, and can have it typed at one that nobody else knows', async () => {
  const server = await startSshServer({ shell: '/bin/bash' })
  onTestFinished(server.stop)
  const home = homeOf(server)
  writeFileSync(join(home, '.bash_profile'), `printf 'Select> '; read -r line; eval "$line"\n`)
  const { sessions, deps, addHost, openTerminal } = await startSessions()
  const extras = new SessionExtras(sessions, deps)
  onTestFinished(() => extras.dispose())
  const waits: (string | null)[] = []
  extras.onWait((_, name) => waits.push(name))
  const host = await addHost(server, { startupCommand: 'touch ran' })
  const { id } = await openTerminal({ hostId: host.id })
  await eventually(() => waits.length > 0)
  extras.endLogin(id)
  await eventually(() => existsSync(join(home, 'ran')) && waits.length > 1)
  expect(waits).toEqual(['touch ran', null])
})
