/*
 * Runs scripts through the `fleet.run.*` requests on SSH servers with bash, zsh and fish, and
 * checks exit codes, kept output, reruns, cancelling and stopping. The servers start once and are
 * shared by the tests, while `setUp` makes a new app container each time. A test usually starts a
 * run, waits with `ended` for its last state and compares the rows of its hosts. Files in the
 * servers' home directories are the signals between a test and its scripts. The last test builds
 * `FleetRuns` directly to check which runs it keeps.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect } from 'vitest'
import type { FleetRunView } from '#contract/ipc/views/fleet'
import { newId } from '#core-model/ids'
import { containerWithHosts } from '../../../test/main/files.ts'
import { eventually, openRequest } from '../../../test/core/sessions.ts'
import { snippetIn, tagIn } from '../../../test/profile/records.ts'
import { freePort } from '../../../test/servers/servers.ts'
import { homeOf, type SshServer, startSshServer } from '../../../test/servers/sshd.ts'
import { asRoot as test } from '../../../test/system/as-root.ts'
import { FleetRuns } from './runs.ts'

let servers: SshServer[]
beforeAll(async () => {
  // Tests pick servers by index, so the order matters: 0 to 2 are bash, zsh and fish, and 3 to 5
  // repeat them.
  const shells = ['/usr/bin/bash', '/usr/bin/zsh', '/usr/bin/fish', '/usr/bin/bash', '/usr/bin/zsh', '/usr/bin/fish']
  // Server 1 allows one session per connection, so an open terminal there uses up its connection
  // and a command needs another one.
  const config = (index: number) => (index === 1 ? ['MaxSessions 1'] : [])
  servers = await Promise.all(shells.map((shell, index) => startSshServer({ shell, config: config(index) })))
})
afterAll(() => Promise.all(servers.map((server) => server.stop())))

async function setUp() {
  const main = await containerWithHosts()
  const { entities, vaults } = main.container.app
  const personal = await vaults.personal()
  const snippet = async (script: string) => (await entities.save(snippetIn(personal, { name: 'a check', script }))).id
  /** The hosts' rows once the given run has ended. */
  const ended = async (begun: Promise<FleetRunView>) => {
    const { runId } = await begun
    // A rerun reports under the same `runId` as the run before it, so only the newest state
    // counts.
    const last = () => main.heard('fleet.run.state').findLast((view) => view.runId === runId)
    // Gives `false` until the run has ended and then the view itself, so the same call both waits
    // and returns the result.
    const view = await eventually(() => last()?.running === false && last())
    return { ...view, statuses: view.hosts.map(({ status }) => status) }
  }
  // The label at index n goes to server n, so the order of the labels decides the shell, and the
  // ids come back in that order.
  const addHosts = (labels: string[]) =>
    Promise.all(labels.map((label, index) => main.addHost(servers[index]!, { label })))
  const noLoginIsLeft = () => eventually(() => servers.every((server) => server.children().length === 0))
  return { ...main, personal, snippet, ended, addHosts, noLoginIsLeft }
}

test('each host gets its own values in its own shell, is reported, and can be run again alone', async () => {
  const { invoke, until, container, personal, snippet, ended, addHosts, addHost, noLoginIsLeft } = await setUp()
  const { entities } = container.app
  const tag = await entities.save(tagIn(personal, 'web'))
  // Quotes, `$(id)`, backticks and a backslash would be changed or run if a value got into the
  // script without the right quoting for its shell.
  const labels = [`a 'quoted' $(id)`, 'b "quoted" `id`', `c \\'quoted'`]
  const hostIds = await addHosts(labels)
  // Nothing listens on a free port, so the connection to this host is refused although server 0
  // itself is up.
  const closed = await addHost(servers[0]!, { label: 'd', port: await freePort() })
  for (const id of [...hostIds, closed]) {
    const host = (await entities.get(id))!
    if (host.type === 'host') await entities.save({ ...host, tagIds: [tag.id] })
  }
  // On this one, the terminal leaves no room for commands.
  const { sessionId } = await invoke('session.open', openRequest({ hostId: hostIds[1]! }))
  // The run must not start earlier, or the single session on server 1 could still be free for it.
  await until('session.state', ({ state }) => state === 'ready')
  // Prints the host's label without a line break, writes `oops` to the error output, and exits
  // with 3 unless a file `ready` exists. That file later decides which host succeeds.
  const snippetId = await snippet(`printf %s {{$NAME}}; echo {{word}} >&2; cat ready || exit 3`)
  const request = { snippetId, values: { word: 'oops' }, tagRule: { tagIds: [tag.id], match: 'any' as const } }

  const first = await ended(invoke('fleet.run.start', request))
  expect(first).toMatchObject({ title: 'a check', statuses: Array(4).fill('failed') })
  const missing = { exitCode: 3, durationMs: expect.any(Number), truncated: false, preview: expect.any(Array) }
  // The first three ran and exited with 3. The fourth was never reached, so it keeps the empty
  // values that it had while waiting.
  expect(first.hosts).toMatchObject([missing, missing, missing, { exitCode: null, durationMs: null, preview: [] }])
  expect(first.hosts[3]!.error).toMatchObject({ kind: 'CONNECTION_REFUSED' })
  const { runId } = first
  const output = async (hostId: string) => (await invoke('fleet.run.output', { runId, hostId })).text
  for (const [index, label] of labels.entries()) {
    // `joinOutput` adds the line break after the label. This matches only a part of the text,
    // since the complaint of `cat` about the missing file follows.
    expect(await output(hostIds[index]!)).toMatch(`${label}\noops\n`)
    expect(first.hosts[index]!.preview.slice(0, 2)).toEqual([label, 'oops'])
  }
  expect(await output(closed)).toBe('')

  // Only server 1 gets the file, so only its host can succeed in the rerun. Its `!` comes right
  // after the label, as both go to the standard output.
  writeFileSync(join(homeOf(servers[1]!), 'ready'), '!')
  // A rerun uses the script that the run was started with, so it must work without the snippet.
  await entities.delete([snippetId])
  const second = await ended(invoke('fleet.run.rerun', { runId }))
  expect(second.statuses).toEqual(['failed', 'done', 'failed', 'failed'])
  expect(await output(hostIds[1]!)).toBe(`${labels[1]}!\noops\n`)
  // A host that is named runs again even though it is done. Without `hostIds`, it would be left
  // out.
  const again = { runId, hostIds: [hostIds[1]!] }
  expect((await ended(invoke('fleet.run.rerun', again))).hosts[1]).toMatchObject({ status: 'done', exitCode: 0 })
  // The id of a snippet matches no host of this run, so nothing is left to run on.
  await expect(invoke('fleet.run.rerun', { runId, hostIds: [snippetId] })).rejects.toThrow(
    'There are no hosts to run on again',
  )
  await invoke('session.close', { sessionId })
  await noLoginIsLeft()

  // The output goes with the run: the refused host gave an empty text before, and now the run
  // itself is not found.
  await invoke('fleet.run.forget', { runId })
  await expect(output(closed)).rejects.toMatchObject({ code: 'NOT_FOUND', details: { id: runId } })
})

test('a script that fails has run once, without input, and no typed value was on the process list of a host', async () => {
  const { invoke, snippet, ended, addHosts } = await setUp()
  const hostIds = await addHosts(['bash', 'zsh', 'fish'])
  const homes = servers.slice(0, 3).map(homeOf)
  // `listed` tells the test that the script is running, and the loop holds it there until `seen`
  // exists, so that `ps` looks at the right moment. `cat` must find no input. `tee -a` would leave
  // a second line in `ran` if the script ran twice.
  const snippetId = await snippet(
    `sh -c 'touch listed; until [ -e seen ]; do sleep 0.05; done'; cat; echo {{pw}} | tee -a ran; exit 4`,
  )
  const pw = newId()
  const run = invoke('fleet.run.start', { snippetId, values: { pw }, hostIds })
  await eventually(() => homes.every((home) => existsSync(join(home, 'listed'))))
  // The servers run on this computer, so one `ps` sees the commands of all three. With `ww` it
  // does not cut long lines, which could hide a value.
  const commands = execFileSync('ps', ['-ewwo', 'args'], { encoding: 'utf8' })
  // One match per host, from its `sh -c`, shows that the list was taken in time. More would mean
  // that a login shell had the script among its own arguments.
  expect(commands.match(/touch listed; until/g)).toHaveLength(3)
  expect(commands).not.toContain(pw)
  for (const home of homes) writeFileSync(join(home, 'seen'), '')
  const { hosts } = await ended(run)
  expect(hosts).toMatchObject(Array(3).fill({ exitCode: 4, preview: [pw] }))
  // A single line per host shows that exit code 4 did not cause a second attempt as an argument,
  // which is meant for shells that never got ready.
  expect(homes.map((home) => readFileSync(join(home, 'ran'), 'utf8'))).toEqual(Array(3).fill(`${pw}\n`))
})

// Each row has a server, a startup file of its shell, a setting that could upset the command
// around the script, and a line that ends or replaces the shell before that command runs.
test.each([
  [0, '.bashrc', 'set -u', 'exec bash'],
  [1, '.zshenv', 'setopt rcquotes', 'exit 0'],
  [2, '.config/fish/config.fish', '', 'exec fish --no-config'],
])('host %s runs a script whole or not at all, whatever %s does', async (at, name, setting, leave) => {
  const { invoke, snippet, ended, addHosts } = await setUp()
  // All three hosts are added so that index `at` still means the same server, but only one of them
  // is used.
  const hostIds = (await addHosts(['a', 'b', 'c'])).slice(at, at + 1)
  const file = join(homeOf(servers[at]!), name)
  // `answer` is what the startup file reads. Had it taken a line of the script, that text would
  // appear before `whole`.
  const snippetId = await snippet('cd /usr/lib\npwd\necho "$answer"whole')
  const run = async (startup: string) => {
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, startup)
    return (await ended(invoke('fleet.run.start', { snippetId, values: {}, hostIds }))).hosts[0]
  }
  try {
    // The startup file tries to swallow the input, first with `cat` for a second and then with
    // `read`. The complete preview shows that no line was lost to it.
    expect(await run(`${setting}\necho Welcome; timeout 1 cat > /dev/null; read answer`)).toMatchObject({
      status: 'done',
      preview: ['Welcome', '/usr/lib', 'whole'],
    })
    // Here the shell leaves before it prints the ready mark. Exit code 0 must not pass for success
    // then, so the run reports `COMMAND_NOT_BEGUN`.
    expect(await run(`echo Closed today; ${leave}`)).toMatchObject({
      status: 'failed',
      error: { kind: 'COMMAND_NOT_BEGUN' },
      preview: ['Closed today'],
    })
  } finally {
    // The servers are shared, so a startup file left here would change the shell for later tests.
    rmSync(file)
  }
})

test('in every shell, a command that cannot open its file has failed', async () => {
  const { invoke, snippet, ended, addHosts } = await setUp()
  const hostIds = await addHosts(['bash', 'zsh', 'fish'])
  const { statuses } = await ended(
    invoke('fleet.run.start', { snippetId: await snippet('cat < none'), values: {}, hostIds }),
  )
  // The redirection fails before `cat` starts, so the failure has to come from the shell's own
  // exit code.
  expect(statuses).toEqual(Array(3).fill('failed'))
})

test('four hosts run at a time; cancelling lets them finish and starts no more', async () => {
  const { invoke, until, snippet, ended, addHosts, noLoginIsLeft } = await setUp()
  const hostIds = await addHosts(['a', 'b', 'c', 'd', 'e', 'f'])
  // Each host stays running until `go` exists. `finished` comes after the loop, so it shows that a
  // command was not cut off.
  const snippetId = await snippet(`sh -c 'echo once >> begun; until [ -e go ]; do sleep 0.05; done; touch finished'`)
  // The first host is named twice but must get one row and run once.
  const begun = invoke('fleet.run.start', { snippetId, values: {}, hostIds: [...hostIds, hostIds[0]!] })
  const { runId } = await begun
  const have = (name: string) => servers.filter((server) => existsSync(join(homeOf(server), name))).length
  await eventually(() => have('begun') === 4)
  // The file can be there before the view that reports it, so the four running rows are awaited
  // separately.
  const { hosts } = await until(
    'fleet.run.state',
    (view) => view.hosts.filter((h) => h.status === 'running').length === 4,
  )
  expect(hosts.map(({ status }) => status)).toEqual([...Array(4).fill('running'), 'waiting', 'waiting'])
  await expect(invoke('fleet.run.rerun', { runId })).rejects.toMatchObject({ code: 'BUSY' })
  // Ignored while the run goes on. Otherwise the cancel below would find no run.
  await invoke('fleet.run.forget', { runId })

  await invoke('fleet.run.cancel', { runId })
  // All six servers get `go`, so the last two lack `begun` only because the run was cancelled.
  for (const server of servers) writeFileSync(join(homeOf(server), 'go'), '')
  const end = await ended(begun)
  expect(end.statuses).toEqual([...Array(4).fill('done'), 'cancelled', 'cancelled'])
  expect(end.hosts.map(({ exitCode }) => exitCode)).toEqual([0, 0, 0, 0, null, null])
  expect([have('begun'), have('finished')]).toEqual([4, 4])
  // Only the two cancelled hosts run now, and `go` lets them end at once. The other four still
  // show exit code 0 from the first time.
  const again = await ended(invoke('fleet.run.rerun', { runId }))
  expect(again.hosts.map(({ exitCode }) => exitCode)).toEqual(Array(6).fill(0))
  // One line on server 0: neither the repeated id nor the rerun started the script there again.
  expect(readFileSync(join(homeOf(servers[0]!), 'begun'), 'utf8')).toBe('once\n')
  await noLoginIsLeft()
})

test('the end of long output is kept, and a command without an exit code is never done', async () => {
  const { invoke, snippet, ended, addHosts } = await setUp()
  const [hostId = ''] = await addHosts(['a'])
  const run = async (script: string) => {
    const { runId, hosts } = await ended(
      invoke('fleet.run.start', { snippetId: await snippet(script), values: {}, hostIds: [hostId] }),
    )
    return { ...hosts[0]!, runId }
  }
  // A million `x` without a line break exceed the limit of 65,536 bytes. The pause lets `reason`
  // arrive last, so it must survive the cut.
  const large = await run('head -c 1000000 /dev/zero | tr "\\0" x; sleep 0.1; echo reason >&2; exit 1')
  expect(large).toMatchObject({ status: 'failed', truncated: true, preview: [`${'x'.repeat(200)}…`, 'reason'] })
  // The kept 65,536 bytes are 65,529 `x` and the 7 of `reason` with its line break. The break
  // between them is added later by `joinOutput`.
  expect((await invoke('fleet.run.output', { runId: large.runId, hostId })).text).toBe(
    `${'x'.repeat(65_529)}\nreason\n`,
  )
  // A signal leaves no exit code, and a duration is set only together with one, so both stay
  // `null`.
  const killed = { status: 'failed', exitCode: null, durationMs: null, preview: ['half'] }
  expect(await run('echo half; kill -KILL $$')).toMatchObject({
    ...killed,
    error: { message: 'The command was ended by signal SIGKILL.' },
  })
  const dropped = run('touch here; echo half; sleep 600')
  // The connection may drop only after the command has begun, since the test is about a command
  // whose end nobody saw.
  await eventually(() => existsSync(join(homeOf(servers[0]!), 'here')))
  servers[0]!.dropConnections()
  const { runId, ...unknown } = await dropped
  expect(unknown).toMatchObject({ status: 'unknown', exitCode: null, error: { kind: 'COMMAND_LOST' } })
  // An unknown end is not rerun by itself, as the command may have done its work.
  await expect(invoke('fleet.run.rerun', { runId })).rejects.toThrow('There are no hosts to run on again')
  // The script is blank once it is filled in, so it is refused before any command is sent.
  expect(await run('{{empty:}}')).toMatchObject({ status: 'failed', error: { message: 'Nothing to run' } })
})

test('a command is stopped only on request, and one that goes on regardless still counts as running', async () => {
  const { invoke, until, snippet, ended, addHosts } = await setUp()
  const [hostId = ''] = await addHosts(['a'])
  const home = homeOf(servers[0]!)
  const start = async (script: string) => {
    // A file left by the first start would let the stop go out before the second command is
    // running.
    rmSync(join(home, 'inside'), { force: true })
    const begun = invoke('fleet.run.start', { snippetId: await snippet(script), values: {}, hostIds: [hostId] })
    const { runId } = await begun
    // `FleetRuns.stop` does nothing for a host that is not running, so the request waits for this
    // file.
    await eventually(() => existsSync(join(home, 'inside')))
    void invoke('fleet.run.stop', { runId, hostId })
    return begun
  }
  const stopped = start('touch inside; sleep 600')
  expect((await ended(stopped)).hosts).toMatchObject([{ status: 'failed', error: { kind: 'COMMAND_STOPPED' } }])

  // No signal reaches another session, as with a command under sudo.
  const other = start(`setsid -w sh -c 'touch inside; until [ -e end ]; do sleep 0.05; done'`)
  // The core could not stop the command, so the row shows `refused` and must stay `running` until
  // the command really ends.
  const { hosts } = await until('fleet.run.state', (view) => view.hosts[0]!.stop === 'refused')
  expect(hosts).toMatchObject([{ status: 'running' }])
  writeFileSync(join(home, 'end'), '')
  // After a refused stop, an end by signal counts as `unknown` and not as failed, because a part
  // of the command went on after the request.
  expect((await ended(other)).hosts).toMatchObject([{ status: 'unknown', error: { kind: 'COMMAND_STOPPED_PARTLY' } }])
})

test('only the newest runs are kept', async () => {
  const { container } = await setUp()
  const ends: FleetRunView[] = []
  const runs = new FleetRuns({
    onBegun: () => {},
    core: () => container.core(),
    sessions: () => container.sessions(),
    label: async () => 'a',
    emit: (view) => view.running || ends.push(view),
  })
  const run = async () => {
    // The id belongs to no saved host, so the run ends without a command on any server.
    const { runId } = await runs.start({ title: '', hostIds: [newId()], script: async () => 'true' })
    return eventually(() => ends.find((view) => view.runId === runId))
  }
  const [{ runId }, second] = [await run(), await run()]
  // Moves the first run to the end of the list, which leaves `second` as the oldest.
  runs.rerun(runId)
  // With 19 more there are 21 runs, one over the limit of 20, so `second` is dropped and the rerun
  // one comes first.
  for (let more = 0; more < 19; more++) await run()
  await eventually(() => runs.list().every(({ running }) => !running))
  expect(runs.list()).toHaveLength(20)
  expect(runs.list()[0]).toMatchObject({ runId })
  expect(() => runs.output(second.runId, '')).toThrow(expect.objectContaining({ code: 'NOT_FOUND' }))
})
