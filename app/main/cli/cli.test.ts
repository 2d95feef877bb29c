/*
 * Runs the real command as a child process against an application held in this process, and checks
 * what a script would see: standard output, standard error and exit status. `setUp` makes a
 * separate application, two hosts and a token for a test, while one SSH server serves them all. A
 * test then works from both ends: `cli` starts the command, and `main` takes what reached the
 * application, answers its prompts or waits for its events. The last two tests call `pick` and
 * `fitted` directly.
 */
import { spawn } from 'node:child_process'
import { chmodSync, mkdirSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createCliServer } from '#cli/bridge/server'
import { newId } from '#core-model/ids'
import { addTrustedHost, containerForTest } from '../../../test/main/container.ts'
import { eventually } from '../../../test/core/sessions.ts'
import { groupIn, hostIn, snippetIn, vaultWith } from '../../../test/profile/records.ts'
import { startScriptedServer } from '../../../test/servers/scripted-ssh.ts'
import { makeFolder, type SshServer, startSshServer } from '../../../test/servers/sshd.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { fitted, pick } from './bridge.ts'

const COMMAND = join(import.meta.dirname, '../../../resources/cli/velmarch-cli')
const DAY = 86_400_000

let server: SshServer
beforeAll(async () => {
  server = await startSshServer()
})
afterAll(() => server.stop())

/** An application with two hosts, and the real command with a token for all of it. */
async function setUp() {
  const home = temporaryFolder()
  const cliDir = join(home, '.velmarch')
  const main = await containerForTest({ cliDir })
  // The server may not be listening yet when the application is there, and a command started too
  // early would find nothing to connect to.
  await expect.poll(async () => (await main.invoke('cli.status')).endpoint).toContain(cliDir)
  const first = await addTrustedHost(main, server)
  const { entities } = main.container.app
  const hosts = [
    await entities.save({ ...first, label: 'web0' }),
    await entities.save({ ...first, id: newId(), label: 'web1' }),
  ]
  const folder = join(temporaryFolder(), 'files')
  const scopes = ['hosts', 'connect', 'run', 'sftp'] as const
  const { token, view } = await main.invoke('cli.tokens.create', {
    name: 'all',
    scopes: [...scopes],
    ttlMs: DAY,
    folder,
  })

  // A given `env` replaces the default one, so `{}` runs the command without a token.
  async function cli(
    args: string[],
    env: Record<string, string> = { VELMARCH_TOKEN: token },
    { signal, input = '' }: { signal?: AbortSignal; input?: string } = {},
  ) {
    // The child does not inherit the environment of the test run. `env` comes last, so a test can
    // override VELMARCH_CLI_DIR too.
    const child = spawn(COMMAND, args, { env: { PATH: process.env['PATH'], VELMARCH_CLI_DIR: cliDir, ...env } })
    signal?.addEventListener('abort', () => child.kill('SIGINT'))
    child.stdin.end(input)
    // Both streams are read while the child runs: a full pipe that nobody empties would block it,
    // and `close` would not come.
    const [stdout, stderr, status] = await Promise.all([
      text(child.stdout),
      text(child.stderr),
      new Promise((resolve) => child.once('close', resolve)),
    ])
    return { stdout, stderr, status }
  }
  return { ...main, main, hosts, folder, token, view, cli, home, cliDir }
}

test('the command lists hosts, opens one, runs a snippet on two, and copies a file both ways', async () => {
  const { main, hosts, folder, token, cli } = await setUp()
  const listed = await cli(['hosts'])
  expect(listed).toEqual({
    stdout: hosts.map(({ label, address, id }) => `${label}\t${address}\t${id}\n`).join(''),
    stderr: '',
    status: 0,
  })

  expect(await cli(['connect', 'WEB1'])).toMatchObject({ stdout: '', status: 0 })
  // `connect` leaves a request that is handed out once: the second `cli.take` is empty.
  await main.until('cli.pending')
  expect(await main.invoke('cli.take')).toEqual([{ id: hosts[1]!.id, label: 'web1' }])
  expect(await main.invoke('cli.take')).toEqual([])

  const vault = await main.container.app.vaults.personal()
  // `String.raw` leaves `\r\n` to the remote `printf`. The last command decides the exit status,
  // so the script succeeds on web0 and ends with 1 on web1.
  const script = String.raw`printf oops >&2; echo {{what}}; printf 'again\r\n'; test {{$NAME}} = web0`
  await main.container.app.entities.save(snippetIn(vault, { name: 'Say it', script }))
  // web0 is named twice, by label and by id, and still runs once. The variable is split at its
  // first `=`, which makes its value `a=b`.
  const ran = await cli(['run', 'say it', '--hosts', `web0,web1,${hosts[0]!.id}`, '--var', 'what=a=b'])
  expect(ran).toEqual({
    stdout: 'web0: a=b\nweb0: again\r\nweb1: a=b\nweb1: again\r\n',
    stderr: 'web0: oops\nweb1: oops\nvelmarch-cli: web1: exit status 1\n',
    status: 1,
  })
  expect(await cli(['run', 'say it', '--hosts', 'web0', '--var', 'what=a'])).toEqual({
    stdout: 'a\nagain\r\n',
    stderr: 'oops\n',
    status: 0,
  })
  expect(await cli(['run', 'say it', '--hosts', 'web0', '--var', 'what=a', '--var', 'waht=b'])).toMatchObject({
    stdout: '',
    stderr: expect.stringMatching(/no variable waht\. It has: what/),
    status: 1,
  })

  // One unknown name stops the whole run: web0 and web1 print nothing either.
  expect(await cli(['run', 'say it', '--hosts', 'web0,web1,wbe2,web1', '--var', 'what=a'])).toMatchObject({
    stdout: '',
    stderr: expect.stringMatching(/No host has the name or id wbe2 /),
  })
  expect(await cli(['run', 'say it', '--hosts', 'web0', '--var', `what=${token}`])).toEqual({
    stdout: `${'*'.repeat(token.length)}\nagain\r\n`,
    stderr: 'oops\n',
    status: 0,
  })

  const secret = join(temporaryFolder(), 'secret')
  writeFileSync(secret, 'a b\n')
  // Only the source `-` reads the input. The last line break is not part of the value: `a b\n`
  // prints as `a b` with the one break that `echo` adds.
  const runWith = (source: string) =>
    cli(['run', 'say it', '--hosts', 'web0', '--var-file', `what=${source}`], undefined, { input: 'c d\n' })
  expect(await runWith(secret)).toMatchObject({ stdout: 'a b\nagain\r\n', status: 0 })
  expect(await runWith('-')).toMatchObject({ stdout: 'c d\nagain\r\n', status: 0 })

  const remote = makeFolder(server)
  writeFileSync(join(remote, 'a file'), 'from there')
  // `way` is another name for the token's folder. A path through it is accepted, and the answer
  // prints the real one.
  const way = join(temporaryFolder(), 'way')
  symlinkSync(folder, way)
  expect(await cli(['cp', `web0:${remote}/a file`, way])).toMatchObject({ stdout: `${folder}/a file\n`, status: 0 })
  writeFileSync(join(remote, 'a file'), 'newer')
  expect(await cli(['cp', `web0:${remote}/a file`, folder])).toMatchObject({
    status: 1,
    stdout: '',
    stderr: expect.stringMatching(/--overwrite/),
  })
  expect(readFileSync(join(folder, 'a file'), 'utf8')).toBe('from there')
  // It belongs to another user, so the account may only write into it.
  chmodSync(join(remote, 'a file'), 0o666)
  expect(await cli(['cp', `${way}/a file`, `web0:${remote}`, '--overwrite'])).toMatchObject({ status: 0 })
  expect(readFileSync(join(remote, 'a file'), 'utf8')).toBe('from there')
  expect(await cli(['cp', `web0:${remote}/none`, folder])).toMatchObject({
    status: 1,
    stderr: expect.stringMatching(/not a file on this host/),
  })
  expect(await cli(['cp', `${way}/a file`, `web0:${remote}/none`])).toMatchObject({
    status: 1,
    stderr: expect.stringMatching(/no folder .*\/none on this host/),
  })
})

test('a script gets the whole output or a failure, and none of its values is a command', async () => {
  const { main, cli } = await setUp()
  const { entities, vaults } = main.container.app
  // `\377` is the single byte 255, which no UTF-8 text contains. Any other value becomes the end
  // of the sequence, inside double quotes that a value could try to close.
  const script = `case {{what}} in bytes) printf '\\377';; *) seq 1 "{{what}}";; esac`
  await entities.save(snippetIn(await vaults.personal(), { name: 'Print', script }))
  const print = (what: string) => cli(['run', 'Print', '--hosts', 'web0', '--var', `what=${what}`])
  const whole = await print('200000')
  expect([whole.status, whole.stderr, whole.stdout.split('\n').length]).toEqual([0, '', 200_001])
  // 1 to 800000 takes 5,488,895 bytes, more than the 4 MiB that are kept. The end is kept, not the
  // beginning, and status 1 tells the script that something is lacking.
  const cut = await print('800000')
  expect([cut.status, cut.stdout.length, cut.stdout.slice(-7)]).toEqual([1, 4 * 1024 * 1024, '800000\n'])
  expect(await print('bytes')).toMatchObject({ status: 1, stderr: expect.stringMatching(/incomplete/) })
  // Put in as plain text, this would close the quotes and run `id`, whose output contains `uid=`.
  expect(await print('1"; id; "')).toMatchObject({ status: 1, stdout: expect.not.stringContaining('uid=') })
})

test('the application is found without the variables of a session, and what may have run is not to be repeated', async () => {
  const { main, token, home, cliDir, cli } = await setUp()
  const session = temporaryFolder()
  // A killed application has left its file there.
  mkdirSync(join(session, 'velmarch'), { mode: 0o700 })
  const left = { v: 1, endpoint: join(session, 'velmarch', `cli-${'0'.repeat(32)}.sock`), key: '0'.repeat(64) }
  writeFileSync(join(session, 'velmarch', 'cli-endpoint.json'), JSON.stringify(left))
  // These replace the values that `cli` sets. The command has to get past the left file under
  // XDG_RUNTIME_DIR and find the application in `.velmarch` under HOME.
  const env = { VELMARCH_TOKEN: token, VELMARCH_CLI_DIR: '', HOME: home, XDG_RUNTIME_DIR: session }
  expect(await cli(['whoami'], env)).toMatchObject({ status: 0 })

  await main.close()
  const fail = () => Promise.reject(new Error('not asked for'))
  const server = createCliServer({
    dir: cliDir,
    // Closes the server once a request has arrived and before it is answered. `server` is the one
    // being made here, not the SSH server; it is set by the time a request comes.
    auth: () => server.close().then(fail),
    handlers: { 'hosts.list': fail, 'terminal.open': fail, 'snippet.run': fail, 'sftp.get': fail, 'sftp.put': fail },
  })
  await server.listen()
  expect(await cli(['run', 'Print', '--hosts', 'web0'])).toEqual({
    stdout: '',
    stderr: 'velmarch-cli: Velmarch quit before it answered. The command may still have been carried out.\n',
    status: 1,
  })
})

test('Ctrl+C skips the hosts whose turn has not come', async () => {
  const { main, hosts, token, cli } = await setUp()
  const { entities, vaults } = main.container.app
  // Enough hosts that the last one still waits for its turn while the first is running.
  const ids = Array.from({ length: 5 }, () => newId())
  for (const id of ids) await entities.save({ ...hosts[0]!, id })
  const file = join(makeFolder(server), 'go on')
  const script = `until [ -e '${file}' ]; do sleep 0.1; done`
  await entities.save(snippetIn(await vaults.personal(), { name: 'Wait', script }))

  const interrupt = new AbortController()
  const ran = cli(['run', 'Wait', '--hosts', ids.join()], { VELMARCH_TOKEN: token }, { signal: interrupt.signal })
  await main.until('fleet.run.state', (run) => run.hosts[0]!.status === 'running')
  interrupt.abort()
  expect(await ran).toMatchObject({ stdout: '', stderr: '' })
  await main.until('fleet.run.state', (run) => run.hosts[4]!.status === 'cancelled')
  // Lets the hosts that had started finish; the next line then waits for the end of the run.
  writeFileSync(file, '')
  await main.until('fleet.run.state', ({ running }) => !running)
})

test('a copy does not follow a link that was created while connecting to the host', async () => {
  const { main, hosts, folder, cli } = await setUp()
  // The server's key is trusted for the other address only. `localhost` makes the application ask
  // again, and that question holds up the copy for as long as the test needs.
  await main.container.app.entities.save({ ...hosts[0]!, id: newId(), label: 'new', address: 'localhost' })
  const remote = makeFolder(server)
  writeFileSync(join(remote, 'file'), 'from there')
  const [inner, outside] = [join(folder, 'inner'), temporaryFolder()]
  mkdirSync(inner)

  // Counted first, so that the prompt at this index is the one the copy causes and not an earlier
  // one.
  const asked = main.heard('prompt.request').length
  const copying = cli(['cp', `new:${remote}/file`, inner])
  const { promptId } = await eventually(() => main.heard('prompt.request')[asked])
  // `inner` was a real folder when the copy began. It becomes a link out of the token's folder
  // while the prompt is open, so only a check made after connecting can notice.
  renameSync(inner, `${inner} before`)
  symlinkSync(outside, inner)
  await main.send('prompt.respond', { promptId, kind: 'hostkey-new', response: { accept: true } })
  expect(await copying).toMatchObject({ status: 1, stderr: expect.stringMatching(/is a symbolic link/) })
  expect(readdirSync(outside)).toEqual([])
})

test('what a host answers instead of a file cannot control the terminal', async () => {
  const { main, hosts, folder, cli } = await setUp()
  const { port } = await startScriptedServer(server, (client) => {
    client.on('session', (accept) =>
      accept().on('sftp', (acceptFiles) => {
        const files = acceptFiles()
        const attrs = { mode: 0, uid: 0, gid: 0, size: 0, atime: 0, mtime: 0 }
        files.on('REALPATH', (id) => files.name(id, [{ filename: '/', longname: '/', attrs }]))
        // Status 4 is the general failure of SFTP. Its message carries an OSC 52 sequence, with
        // which a terminal sets the clipboard, then a carriage return and a right-to-left
        // override.
        files.on('STAT', (id) => files.status(id, 4, 'gone\x1b]52;c;cm0gLXJmIH4K\x07\r\u202eSure'))
      }),
    )
  })
  const config = { ...hosts[0]!.config, sshPort: port }
  await main.container.app.entities.save({ ...hosts[0]!, id: newId(), label: 'odd', config })
  const copying = cli(['cp', 'odd:/file', folder])
  const { promptId } = await main.until(
    'prompt.request',
    ({ payload }) => 'label' in payload && payload.label === 'odd',
  )
  await main.send('prompt.respond', { promptId, kind: 'hostkey-new', response: { accept: true } })
  const { stderr, status } = await copying
  expect([stderr, status]).toEqual(['velmarch-cli: gone]52;c;cm0gLXJmIH4KSure: /file\n', 1])
})

test('unauthorized requests are refused, each with a reason in a sentence', async () => {
  const { main, cli, token, view } = await setUp()
  const file = join(temporaryFolder(), 'token')
  // With the usual default mode others can read the file, and the command refuses it until the
  // mode is 600. The line break at its end does not belong to the token.
  writeFileSync(file, `${token}\n`)
  expect(await cli(['whoami', '--token-file', file], {})).toMatchObject({
    status: 2,
    stderr: expect.stringMatching(/chmod 600/),
  })
  chmodSync(file, 0o600)
  expect(await cli(['whoami', '--token-file', file], {})).toMatchObject({
    status: 0,
    stdout: expect.stringMatching(/^name\tall\nmay\thosts, connect/),
  })

  const { store } = main.container.app
  const team = vaultWith('edit')
  await store.upsertVault(team)
  // It goes into the store directly and not through `entities.save`, and nobody approves it here.
  // The scope `run` is not enough then.
  await store.putItem(snippetIn(team, { name: 'Clean up', script: 'id' }))
  expect(await cli(['run', 'Clean up', '--hosts', 'web0'])).toMatchObject({
    stdout: '',
    stderr: expect.stringMatching(/have not approved/),
  })

  // The order matters: the lock is opened again before the token is revoked, so that each refusal
  // has a reason of its own. All three end with status 3, a wrong call with 2.
  await main.container.app.lock.setPin('246810')
  main.desktop.events.emit('lockScreen')
  expect(await cli(['hosts'])).toMatchObject({ status: 3, stderr: expect.stringMatching(/Velmarch is locked/) })
  await main.container.app.lock.unlock('246810')
  await main.invoke('cli.tokens.revoke', { id: view.id })
  expect(await cli(['hosts'])).toMatchObject({ status: 3, stderr: expect.stringMatching(/may have been revoked/) })
  await main.close()
  expect(await cli(['hosts'])).toMatchObject({ status: 3, stderr: expect.stringMatching(/Velmarch is not running/) })
  // The token may come from the environment or a file, but not as an argument. The message names
  // the option and does not repeat the token.
  expect(await cli(['hosts', '--token', token])).toMatchObject({
    status: 2,
    stderr: "velmarch-cli: Unknown option '--token'. See `velmarch-cli help`.\n",
  })
})

test('the hosts of two customers are listed, opened and refused by names that tell whose they are', async () => {
  const { main, hosts, cli } = await setUp()
  const { entities, vaults } = main.container.app
  const personal = await vaults.personal()
  for (const [at, name] of ['North', 'South'].entries()) {
    const group = await entities.save(groupIn(personal, { name }))
    await entities.save({ ...hosts[at]!, label: 'web', parentGroupId: group.id, config: { username: name } })
  }
  const { stdout } = await cli(['hosts'])
  expect(stdout.split('\n').map((line) => line.split('\t')[0])).toEqual(['North · web', 'South · web', ''])
  expect(await cli(['connect', 'south · web'])).toMatchObject({ status: 0 })
  expect(await main.invoke('cli.take')).toMatchObject([{ id: hosts[1]!.id }])
  expect(await cli(['connect', 'web'])).toMatchObject({
    stderr: expect.stringContaining(`North · web in ${personal.name} (${hosts[0]!.id}), South · web in`),
    status: 1,
  })
})

test('a name means the own host before a shared one, and matches in any letter case; several are named', () => {
  const vaults = [vaultWith('view'), { ...vaultWith('owner'), name: 'Mine' }] as const
  const [team, own] = vaults
  const hosts = [hostIn(team, { label: 'db' }), hostIn(own, { label: 'DB' }), hostIn(team, { label: 'x' })]
  hosts.push(hostIn(own, { label: 'Web' }), hostIn(own, { label: 'WEB' }))
  const find = (name: string) => pick(hosts, name, ({ label }) => [label], { what: 'host', listedBy: '' }, vaults)
  // `db` finds the own `DB` although the shared label matches exactly; `WEB` decides by letter
  // case between two own hosts; an id still finds the shared `db`.
  expect(['db', 'x', 'WEB', hosts[0]!.id].map(find)).toEqual([hosts[1], hosts[2], hosts[4], hosts[0]])
  expect(() => find('web')).toThrow(`Web in Mine (${hosts[3]!.id}), WEB in Mine (${hosts[4]!.id})`)
})

test('the output of many hosts is truncated to fit into the answer', () => {
  // JSON writes this one character as six, so the 65,536 characters of a host become 393,216, and
  // 200 hosts nearly 79 million. A limit on the characters alone would miss that.
  const long = { output: '\u0001'.repeat(65_536), stdoutLength: 65_436, stderrLength: 100, truncated: false }
  const results = Array.from({ length: 200 }, () => long)
  expect(JSON.stringify(fitted(results)).length).toBeLessThan(33_000_000)
  const [first] = fitted(results)
  // The cut comes out of standard output: the 100 characters of standard error remain, and the two
  // lengths still add up to the output.
  expect(first).toMatchObject({ truncated: true, stderrLength: 100, stdoutLength: first!.output.length - 100 })
})
