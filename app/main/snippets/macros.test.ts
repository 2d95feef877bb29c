/*
 * Runs macros in real terminals on an SSH test server and checks what they type, when they wait
 * and why they stop. setUp logs in, waits for the prompt and returns helpers: start saves a script
 * as a macro and starts it, end waits for its final state, and run does both. Progress is read
 * from the macro.state events, and the terminal's output from session.data. The central rule is
 * that a macro types only at a prompt, and a secret only into a question for that secret. One
 * server is shared, except where a test needs another login shell.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished } from 'vitest'
import type { MacroView } from '#contract/ipc/views/fleet'
import { RpcError } from '#rpc/errors'
import { containerWithHosts } from '../../../test/main/files.ts'
import { eventually, hostRecords, openRequest } from '../../../test/core/sessions.ts'
import { identityIn, snippetIn } from '../../../test/profile/records.ts'
import { homeOf, type SshServer, startSshServer, TEST_PASSWORD } from '../../../test/servers/sshd.ts'
import { asRoot as test } from '../../../test/system/as-root.ts'
import { watchLog } from '../../../test/system/log.ts'
import { killCore } from '../../../test/system/processes.ts'

/**
 * Four steps: start sudo, wait for its question, answer it with the saved password, and wait for a
 * prompt that ends in "# " or "$ ".
 */
const BECOME_ROOT = `send sudo -i
wait for "password for"
send secret identity "Ops admin"
wait for /[#$] $/`

let server: SshServer
beforeAll(async () => {
  server = await startSshServer({ sudo: 'ALL' })
})
afterAll(() => server.stop())

/** A terminal at its prompt. Its host logs in with the identity "Ops admin", which has this password. */
async function setUp({ password = TEST_PASSWORD, on = server } = {}) {
  const main = await containerWithHosts()
  const { entities, vaults } = main.container.app
  const personal = await vaults.personal()
  const { key, host } = hostRecords(on, personal)
  const { username } = on
  // Both identities have the same user, key and password, but the host uses only the first. A
  // refusal of "Other host" therefore depends on the identity, not on a wrong password.
  const [admin, stranger] = ['Ops admin', 'Other host'].map((label) =>
    identityIn(personal, { label, username, keyId: key.id, password }),
  )
  host.config = { sshPort: on.port, identityId: admin!.id }
  for (const record of [key, admin!, stranger!, host]) await entities.save(record)

  const { sessionId } = await main.invoke('session.open', openRequest({ hostId: host.id }))
  // The chunks are joined before they are decoded, so a character split between two of them stays
  // intact.
  const text = () => Buffer.concat(main.heard('session.data').map(({ data }) => data)).toString()
  // A prompt character and a space, followed at most by escape sequences. This fits bash, zsh and
  // fish, which may send such sequences after the prompt.
  await eventually(() => /[$%>] (?:\x1b[^ ]*)*$/.test(text()))
  const start = async (script: string, values = {}) => {
    const { id: snippetId } = await entities.save(snippetIn(personal, { name: 'Restart', kind: 'macro', script }))
    return main.invoke('macro.start', { snippetId, sessionId, values })
  }
  const end = ({ runId }: { runId: string }): Promise<MacroView> =>
    main.until('macro.state', (view) => view.runId === runId && /done|failed|cancelled/.test(view.state))
  const run = async (script: string) => end(await start(script))
  return { ...main, entities, sessionId, text, start, end, run }
}

test('a macro answers sudo with a saved password that is not exposed anywhere else', async () => {
  const log = watchLog()
  const { start, end, heard, entities, window, text } = await setUp()
  const run = await start(`${BECOME_ROOT}\nsend echo $(id -un)-{{word}}-{{$NAME}}\nwait for /^root-x-host \\d+$/`, {
    word: 'x',
  })
  expect(await end(run)).toMatchObject({ state: 'done', step: 6, total: 6, line: 0, name: 'Restart' })
  // step counts the finished steps from 0, while line is the line in the script from 1. While the
  // macro waits for sudo, they are 1 and 2.
  const steps = heard('macro.state').map(({ step, line, state, pattern }) => [step, line, state, pattern])
  expect(steps.slice(0, 4)).toEqual([
    [0, 1, 'running', undefined],
    [1, 2, 'waiting', 'password for'],
    [2, 3, 'running', undefined],
    [3, 4, 'waiting', '[#$] $'],
  ])

  // The history is filled some time after the commands have run, so an empty list means trying
  // again.
  const commands = await eventually(async () => {
    const history = await entities.listAll('command_history')
    return history.length > 0 && history
  })
  // Everything that could show the password: history, window events, log and terminal. Finding
  // "sudo -i" in it proves that the search does not look through nothing.
  const seen = JSON.stringify([commands, window.events, log]) + text()
  expect(seen).toContain('sudo -i')
  expect(seen).not.toContain(TEST_PASSWORD)
})

test('a password that sudo refuses is typed only once, and the macro stops', async () => {
  const { run, text, container, sessionId } = await setUp({ password: 'wrong' })
  const typed: string[] = []
  container.liveSessions!.session(sessionId).hooks.input.on((keys) => typed.push(keys))
  const view = await run(`${BECOME_ROOT}\nsend typed too`)
  expect(view).toMatchObject({ state: 'failed', step: 2, failure: { code: 'secret-refused', line: 3 } })
  // The input hook hears neither the password nor the step after it. That the password was typed
  // once shows in the terminal, which ends at the second, unanswered question.
  expect(typed).toEqual(['sudo -i\r'])
  expect(text()).toMatch(/Sorry, try again\.\s+\[sudo\] password for \S+: $/)
})

test('a macro goes on to a question for another secret, but types nothing into one that it does not wait for', async () => {
  const { start, end } = await setUp()
  // ask prints a question and reads the answer without an echo, as passwd does. The first gets the
  // saved password, the second decides the test.
  const begin = `send ask() { read -rsp "$1: " new; echo; }; ask "Current password"; ask "New password"; echo "now $new"
wait for "Current password: "
send secret identity "Ops admin"`
  const run = async (steps: string) => end(await start(`${begin}\n${steps}`, { new: 'changed' }))
  expect(await run('wait for "New password: "\nsend {{new}}\nwait for "now changed"')).toMatchObject({ state: 'done' })
  expect(await run('send ls')).toMatchObject({ state: 'failed', failure: { code: 'not-at-prompt', line: 4 } })
})

test('an answer that ends like the typed line is not taken for its echo', async () => {
  const { run } = await setUp()
  // The typed line ends with almost the same words as the answer "Service nginx restarted
  // successfully". The last wait must find "nginx" in that answer within 5 seconds.
  const ask = 'send read -p "Restart nginx? "; echo "Service nginx restarted successfully"'
  expect(await run(`${ask}\nwait for "nginx? "\nsend y\nwait for "nginx" 5s`)).toMatchObject({ state: 'done' })
})

const MISSING = new RpcError('SNIPPET_VAR_MISSING', 'Missing snippet variables: word', { names: ['word'] }).toData()

test('a macro recognizes an existing prompt, and stops at a step that cannot be done', async () => {
  const { run, start, end, invoke, text, entities, sessionId, container } = await setUp()
  // The prompt was printed before the macro began, so the wait must also look at what is already
  // on the screen.
  expect(await run('wait for "$ "')).toMatchObject({ state: 'done' })
  const secret = 'send secret identity "Ops admin"'
  const cases: [script: string, failure: MacroView['failure']][] = [
    ['sendd', { code: 'invalid', problems: [{ line: 1, code: 'unknown-step' }] }],
    ['wait for "never" 1s', { code: 'timeout', line: 1, pattern: 'never', seconds: 1 }],
    ['\nsend {{word}}', { code: 'render', line: 2, error: MISSING }],
    [
      'send echo password:\nwait for /^password:/\nsend secret identity "Other host"',
      { code: 'secret-not-for-this-session', line: 3, kind: 'identity', name: 'Other host' },
    ],
    [`send echo password:\nwait for /^password:/\n${secret}`, { code: 'not-secret-prompt', line: 3 }],
    [`send printf 'password> '; cat\nwait for "word> "\n${secret}`, { code: 'not-secret-prompt', line: 3 }],
  ]
  for (const [script, failure] of cases) expect(await run(script)).toMatchObject({ state: 'failed', failure })
  // The terminal echoes what is typed at a prompt or into cat, so a secret sent by mistake would
  // be seen here.
  expect(text()).not.toContain(TEST_PASSWORD)

  const waiting = await start('wait for "never"')
  // Refused before anything is typed: a terminal runs one macro at a time.
  await expect(start('send x')).rejects.toThrow('already running in this terminal')
  await invoke('macro.cancel', waiting)
  expect(await end(waiting)).toMatchObject({ state: 'cancelled', line: 1 })
  const { id: snippetId } = await entities.save(snippetIn(await container.app.vaults.personal()))
  const refused = invoke('macro.start', { snippetId, sessionId, values: {} })
  await expect(refused).rejects.toThrow('This snippet is not a macro')
})

test.each(['/usr/bin/bash', '/usr/bin/zsh', '/usr/bin/fish'])(
  '%s: a wait looks at the answer, not at the typed command',
  async (shell) => {
    const other = await startSshServer({ shell })
    onTestFinished(() => other.stop())
    // Without it, zsh begins with questions.
    writeFileSync(join(homeOf(other), '.zshrc'), '')
    const { run } = await setUp({ on: other })
    const build = (succeeds: boolean) => `send cd /tmp\nsend sleep 1; ${succeeds} && echo FINISHED\nwait for "FINISHED"`
    expect(await run(`${build(false)} 3s`)).toMatchObject({ state: 'failed', failure: { code: 'timeout', line: 3 } })
    expect(await run(build(true))).toMatchObject({ state: 'done' })
  },
)

test('a macro does not end a line that the person has started', async () => {
  const { run, invoke, container, sessionId, text } = await setUp()
  // Without a line end the command stays unfinished at the prompt. A macro that typed ls and Enter
  // here would run the deletion.
  container.liveSessions!.write([sessionId], 'rm -rf ~/old ')
  await eventually(() => text().endsWith('old '))
  expect(await run('send ls')).toMatchObject({ state: 'failed', failure: { code: 'not-at-prompt', line: 1 } })
  // Ctrl+U clears the line, after which typing must be possible again.
  container.liveSessions!.write([sessionId], '\x15')
  await eventually(async () => !(await invoke('session.typingProblem', { sessionId, row: '' })).problem)
})

test('nothing is typed while locked, whatever the macro was doing', async () => {
  const { start, end, heard, text, container, invoke, until } = await setUp()
  const { lock } = container.app
  await lock.setPin('246810')
  const held: string[] = []
  // Locks between the prompt and the password.
  const stop = container.snippets.macros.onState(({ runId, step, state }) => {
    // The lock is set only once: after macro.continue the run reports step 2 again, and held is no
    // longer empty by then.
    if (state === 'held') held.push(runId)
    else if (step === 2 && held.length === 0) lock.lockNow()
  })
  onTestFinished(stop)
  const asking = await start(BECOME_ROOT)
  await eventually(() => held.includes(asking.runId))
  await lock.unlock('246810')
  // Unlocking alone does not resume the macro. It stays held at the password step until
  // macro.continue.
  expect(await until('macro.state', ({ state }) => state === 'held')).toMatchObject({ ...asking, step: 2, line: 3 })
  expect(text()).toMatch(/password for \S+: $/)
  await invoke('macro.continue', asking)
  expect(await end(asking)).toMatchObject({ state: 'done' })

  const pausing = await start('pause 1s\nsend echo ty""ped\nwait for "typed"')
  lock.lockNow()
  await eventually(() => held.includes(pausing.runId))
  await lock.unlock('246810')
  await until('macro.state', ({ state, runId }) => state === 'held' && runId === pausing.runId)
  await invoke('macro.cancel', pausing)
  expect(await end(pausing)).toMatchObject({ state: 'cancelled', line: 2 })
  // The last event belongs to the cancelled run, so nothing went on after it.
  expect(heard('macro.state').at(-1)).toMatchObject(pausing)
  expect(text()).not.toContain('ty""ped')
})

// server is read inside a function because this table is built before beforeAll has started it.
test.each([
  ['its connection', () => server.dropConnections()],
  ['the core', killCore],
])('a macro ends with %s', async (_what, end) => {
  const { run, heard } = await setUp()
  const running = run('wait for "never"\nsend typed')
  // The macro must have begun before the connection or the core goes away, or the failure would
  // not come from its first wait.
  await eventually(() => heard('macro.state').length > 0)
  end()
  expect(await running).toMatchObject({ state: 'failed', failure: { code: 'closed', line: 1 } })
})
