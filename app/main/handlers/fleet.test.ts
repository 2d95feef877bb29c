/*
 * Runs pushes and pulls of one file between an app container and SSH servers started for the
 * tests, then checks the hosts' folders, the archive and the events that a window hears. The
 * servers and their home folders are shared by the tests, so setUp empties the homes and makes a
 * new container and local folder each time. To catch a job half way, a test uses slow hosts, waits
 * for a state event that shows bytes moving, and acts then. Where the job should still end by
 * itself, the test opens the line afterwards.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { PullView, PushView } from '#contract/ipc/views/fleet'
import { containerWithHosts } from '../../../test/main/files.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { keyIn, snippetIn, tagIn } from '../../../test/profile/records.ts'
import { eventually } from '../../../test/core/sessions.ts'
import { makeFolder, type SshServer, startSshServer } from '../../../test/servers/sshd.ts'

/**
 * Random, so that compression cannot shorten it, and large enough that a transfer over a slow line
 * is still running when a test cancels it or reloads the window. Its length is also the default
 * cap of a pull, which such a file just meets.
 */
const BIG = randomBytes(24_000_000)

// Three hosts, each with a home folder of its own.
let servers: SshServer[]
let homes: string[]
// The first server has to run before the others, since the homes are made in it and the others
// share with it. It goes last in the list, so servers[0] to servers[2] match homes[0] to homes[2],
// and servers[3] is a spare host.
beforeAll(async () => {
  const first = await startSshServer()
  homes = [0, 1, 2].map(() => makeFolder(first))
  servers = [
    ...(await Promise.all(
      homes.map((home) => startSshServer({ sharedWith: first, sftp: `internal-sftp -d ${home}` })),
    )),
    first,
  ]
})
afterAll(() => Promise.all(servers.map((server) => server.stop())))

/**
 * The homes are emptied, not replaced, because the running servers were started with their paths.
 */
async function setUp() {
  for (const home of homes) for (const name of readdirSync(home)) rmSync(join(home, name), { recursive: true })
  const main = await containerWithHosts()
  const here = temporaryFolder()
  const zipPath = join(here, 'all.zip')
  /** The hosts' rows once the given run has ended. */
  const ended = async <View extends PushView | PullView>(begun: Promise<View>) => {
    // The id in the reply tells a push from a pull, so one helper serves the start and the retry
    // of both. Just the newest event is looked at, again and again, until it says that the job no
    // longer runs.
    const event = 'pushId' in (await begun) ? 'push.state' : 'pull.state'
    const view = (await eventually(() =>
      main
        .heard(event)
        .slice(-1)
        .find(({ running }) => !running),
    )) as View
    return { ...view, statuses: view.hosts.map(({ status }) => status) }
  }
  // The dialog has to come first: pull.start takes the grant that it leaves for this window and
  // path. The spaces around the remote path must be ignored, as the tests put the file at app.log
  // in the home.
  const pull = async (hostIds: string[], capBytes = BIG.length) => {
    main.desktop.picks.push(zipPath)
    await main.invoke('dialog.saveFile', {})
    return main.invoke('pull.start', { hostIds, remotePath: ' ~/app.log ', capBytes, zipPath })
  }
  // With -p, unzip prints the contents one after another; with -Z1, the names, one per line.
  const unzip = (...options: string[]) => execFileSync('unzip', [...options, zipPath], { encoding: 'utf8' })
  /** The folder with the copies of a pull. */
  const pullFolder = () => join(main.container.liveSessions!.transfers.list()[0]!.dst.dir, '..')
  return { ...main, here, zipPath, ended, pull, unzip, pullFolder }
}

test('a file is sent to the hosts with a tag; those without the folder fail, and are retried alone', async () => {
  const { invoke, addHost, container, here, ended } = await setUp()
  const tag = await container.app.entities.save(tagIn(await container.app.vaults.personal(), 'web'))
  // The labels are out of order: c is on servers[0], a on servers[1], b on servers[2]. A tag rule
  // sorts by label, so the rows a, b, c belong to homes[1], homes[2] and homes[0].
  for (const [index, label] of ['c', 'a', 'b'].entries()) await addHost(servers[index]!, { label, tagIds: [tag.id] })
  // This host lacks the tag. As toMatchObject also compares the length of arrays, a fourth row
  // would fail the test.
  await addHost(servers[3]!)
  const localPath = join(here, 'motd')
  writeFileSync(localPath, 'new')
  // A plain file in place of the folder gives a general SFTP failure, while homes[2], with nothing
  // there, gives the message about the missing folder.
  writeFileSync(join(homes[0]!, 'etc'), 'in the way')
  mkdirSync(join(homes[1]!, 'etc'))
  writeFileSync(join(homes[1]!, 'etc/motd'), 'old')
  const contents = () => homes.map((home) => readFileSync(join(home, 'etc/motd'), 'utf8'))
  const push = { localPath, remoteDir: 'etc', conflict: 'skip' } as const

  const first = await ended(invoke('push.start', { ...push, tagRule: { tagIds: [tag.id], match: 'any' } }))
  expect(first.hosts).toMatchObject([
    { label: 'a', status: 'skipped', bytesDone: 0 },
    { label: 'b', status: 'failed', error: { message: expect.stringContaining('No such file or folder') } },
    { label: 'c', status: 'failed', error: { kind: 'SFTP_FAILURE' } },
  ])
  rmSync(join(homes[0]!, 'etc'))
  for (const home of [homes[0]!, homes[2]!]) {
    mkdirSync(join(home, 'etc'))
    // The mode is set separately because the umask would take bits away from one given to mkdir.
    chmodSync(join(home, 'etc'), 0o777)
  }
  const second = await ended(invoke('push.retry', { pushId: first.pushId }))
  expect(second.statuses).toEqual(['skipped', 'done', 'done'])
  expect(second.hosts[1]).toMatchObject({ bytesDone: 3 })
  expect(second.hosts[2]).not.toHaveProperty('error')
  expect(contents()).toEqual(['new', 'old', 'new'])

  // Otherwise some hosts would have another version than the rest.
  writeFileSync(localPath, 'newer')
  const { pushId, hosts } = second
  // Naming a host that is done runs it again. The local file now has five bytes instead of three,
  // so the row ends as failed and the host keeps the old text.
  const third = await ended(invoke('push.retry', { pushId, hostIds: [hosts[1]!.hostId] }))
  expect(third.hosts[1]).toMatchObject({ status: 'failed', error: { kind: 'FILE_CHANGED' } })
  await eventually(() => servers.every((server) => server.children().length === 0))

  await expect(invoke('push.start', push)).rejects.toThrow('Name the hosts or a tag rule')
  // A tag's id is no host's id, but given ids pass through fleetHosts unchecked, so the complaint
  // is about the local path.
  const folder = { ...push, hostIds: [tag.id], localPath: here }
  await expect(invoke('push.start', folder)).rejects.toThrow('is not a file that can be read')
})

test('a cancelled push leaves no files on its hosts, and a result while locked is sent after the unlock', async () => {
  const { invoke, until, heard, addSlowHost, container, here } = await setUp()
  // Five hosts on three servers: the last three write to the same home.
  const slow = await Promise.all([0, 1, 2, 2, 2].map((index) => addSlowHost(servers[index]!)))
  const { hostId } = slow[0]!
  writeFileSync(join(here, 'big'), BIG)
  const push = { localPath: join(here, 'big'), remoteDir: '~', conflict: 'replace' } as const
  // The first host is named twice and must still get one row, which the five statuses below
  // confirm.
  const hostIds = [hostId, ...slow.map((host) => host.hostId)]
  const { pushId } = await invoke('push.start', { ...push, hostIds })
  const { hosts } = await until('push.state', (view) => view.hosts.slice(0, 4).every(({ bytesDone }) => bytesDone > 0))
  // Four uploads run at a time, so the fifth host waits until one of them ends.
  expect(hosts.map(({ status }) => status)).toEqual([...Array(4).fill('uploading'), 'waiting'])
  await expect(invoke('push.retry', { pushId })).rejects.toMatchObject({ code: 'BUSY' })

  await invoke('push.cancel', { pushId })
  // The lines open after the cancel, so that no upload can finish before it and the hosts can
  // still be cleaned up.
  for (const host of slow) host.line.open()
  const end = await until('push.state', ({ running }) => !running)
  expect(end.hosts.map(({ status }) => status)).toEqual(Array(5).fill('cancelled'))
  expect(homes.flatMap((home) => readdirSync(home))).toEqual([])

  await container.app.lock.setPin('246810')
  await invoke('push.retry', { pushId, hostIds: [hostId] })
  container.app.lock.lockNow()
  // This asks the container directly, since the window hears nothing of the end while the app is
  // locked: its newest event still says running.
  await eventually(() => !container.files.push.list()[0]!.running)
  expect(heard('push.state').at(-1)!.running).toBe(true)
  await container.app.lock.unlock('246810')
  // The key 0 picks the first row alone; the other four were not retried.
  expect(heard('push.state').at(-1)).toMatchObject({ running: false, hosts: { 0: { status: 'done' } } })
  expect(readFileSync(join(homes[0]!, 'big')).equals(BIG)).toBe(true)
})

test("a host's question names the job that connects to it", async () => {
  const { invoke, addHost, container, here, ended, pull, heard } = await setUp()
  const { entities, vaults } = container.app
  const personal = await vaults.personal()
  // One host for each job, so that each job has to make a first connection, and with it a
  // question, of its own.
  const [first, second, third, fourth] = await Promise.all(servers.map((server) => addHost(server)))
  const localPath = join(here, 'motd')
  writeFileSync(localPath, 'new')
  const push = { localPath, remoteDir: '~', conflict: 'skip' } as const
  const { pushId } = await ended(invoke('push.start', { ...push, hostIds: [first!] }))
  const { pullId } = await ended(pull([second!]))
  const snippet = await entities.save(snippetIn(personal, { script: 'true' }))
  const { runId } = await invoke('fleet.run.start', { snippetId: snippet.id, values: {}, hostIds: [third!] })
  const key = await entities.save(keyIn(personal, { publicKey: 'ssh-ed25519 AAAA' }))
  // Here the caller chooses the job's id, whereas the other three use the id of their push, pull
  // or run.
  await invoke('keys.installOnHost', { keyId: key.id, hostId: fourth!, jobId: 'install' })
  await eventually(() => heard('fleet.run.state').at(-1)?.running === false)
  // A question without a job gives false, which is not in the expected set and so fails the test.
  // The set also allows a host to ask more than once.
  const jobs = heard('prompt.request').map(({ payload }) => 'jobId' in payload && payload.jobId)
  expect(new Set(jobs)).toEqual(new Set([pushId, pullId, runId, 'install']))
})

test('a pull creates one archive with any host names, and a retry adds to it', async () => {
  const { invoke, addHost, here, zipPath, ended, pull, unzip, pullFolder } = await setUp()
  const labels = ['../../etc', 'nul', 'NUL']
  const hostIds = await Promise.all(labels.map((label, index) => addHost(servers[index]!, { label })))
  writeFileSync(zipPath, 'an earlier archive')
  mkdirSync(join(homes[1]!, 'app.log'))
  writeFileSync(join(homes[2]!, 'app.log'), 'over the cap')
  const first = await ended(pull(hostIds, 5))
  // The first host has no such file, the second has a folder there, and the third has 12 bytes
  // against a cap of 5. Without any copy, the archive that was there before stays as it is.
  expect(first).toMatchObject({ statuses: ['failed', 'failed', 'too-large'], zip: 'empty' })
  expect(first.hosts.map(({ error }) => error?.kind)).toEqual(['SFTP_NO_SUCH_FILE', 'NOT_A_FILE', undefined])
  expect(readFileSync(zipPath, 'utf8')).toBe('an earlier archive')

  const { pullId } = first
  rmSync(join(homes[1]!, 'app.log'), { recursive: true })
  // Each log has exactly 5 bytes, which the cap still lets through.
  for (const [index, home] of homes.entries()) writeFileSync(join(home, 'app.log'), `log${index}\n`)
  // Without host ids, a retry takes the failed hosts but not the one that was too large, although
  // its file would fit by now. That one has to be named, as below.
  await ended(invoke('pull.retry', { pullId }))
  expect(unzip('-p')).toBe('log0\nlog1\n')
  expect((await ended(invoke('pull.retry', { pullId, hostIds: hostIds.slice(2) }))).zip).toBe('written')
  // Slashes and the leading dots become underscores, names that Windows reserves get one in front,
  // and the second of two names that differ just in case gets a number.
  expect(unzip('-Z1')).toBe('__.._etc/app.log\n_nul/app.log\n_NUL (2)/app.log\n')
  expect(unzip('-p')).toBe('log0\nlog1\nlog2\n')

  // An unreadable copy makes the archive fail half way.
  const copy = join(pullFolder(), '_nul/app.log')
  rmSync(copy)
  // The link can be opened, but reading from its start fails, after the first host's log has been
  // read.
  symlinkSync('/proc/self/mem', copy)
  expect(await ended(invoke('pull.retry', { pullId }))).toMatchObject({ zip: 'failed', zipError: {} })
  // The failed attempt leaves no partial file beside the archive and the previous archive intact.
  expect([readdirSync(here), unzip('-p')]).toEqual([['all.zip'], 'log0\nlog1\nlog2\n'])

  await invoke('pull.forget', { pullId })
  expect(existsSync(pullFolder())).toBe(false)
  // The first pull has used up the grant for this path, so another start needs the dialog again.
  // Retries never did.
  const unchosen = invoke('pull.start', { hostIds, remotePath: 'a', capBytes: 1, zipPath })
  await expect(unchosen).rejects.toMatchObject({ code: 'SAVE_PATH_NOT_CHOSEN' })
})

test('a pull goes on without its window, and then leaves nothing but the archive', async () => {
  const { window, addHost, addSlowHost, until, pull, unzip, pullFolder, container } = await setUp()
  for (const home of homes.slice(0, 2)) writeFileSync(join(home, 'app.log'), BIG)
  const slow = await addSlowHost(servers[1]!)
  await pull([await addHost(servers[0]!), slow.hostId])
  await until('pull.state', ({ hosts }) => hosts[0]!.status === 'done' && hosts[1]!.bytesDone > 0)
  // Taken now, because the path is read from the list of transfers and the folder will be gone
  // later.
  const folder = pullFolder()
  await window.frame.reload()
  slow.line.open()
  await eventually(() => !existsSync(folder))
  // Two names and the empty string after the last line break.
  expect(unzip('-Z1').split('\n')).toHaveLength(3)
  expect(container.files.pull.list()).toEqual([])
})

test('if a remote file is replaced by a link, no local file gets into the archive', async () => {
  const { container, addHost, ended, pull } = await setUp()
  const remote = join(homes[0]!, 'app.log')
  writeFileSync(remote, 'log')
  const { transfers } = await container.sessions()
  // Bound before the spy replaces it; calling transfers.start from within the spy would call the
  // spy again.
  const start = transfers.start.bind(transfers)
  vi.spyOn(transfers, 'start').mockImplementation((input) => {
    // The link resolves to the secret only from the folder of the copies.
    writeFileSync(join(input.dst.dir, '../secret'), 'private key')
    // The file is still an ordinary one when the pull begins, and turns into a link just before
    // its transfer starts.
    rmSync(remote)
    symlinkSync('../secret', remote)
    return start(input)
  })
  const view = await ended(pull([await addHost(servers[0]!)]))
  expect(view).toMatchObject({ hosts: [{ status: 'failed', error: { kind: 'NOT_A_FILE' } }], zip: 'empty' })
})

// A cancelled pull still writes the copies that are complete, while quitting leaves the existing
// archive alone. Both remove the folder of the copies.
test.each([
  ['cancelled', 'small'],
  ['quit', 'an earlier archive'],
])('after a pull that is %s half way, the archive contains: %s', async (how, content) => {
  const { invoke, until, addHost, addSlowHost, close, zipPath, pull, unzip, pullFolder } = await setUp()
  writeFileSync(zipPath, 'an earlier archive')
  writeFileSync(join(homes[0]!, 'app.log'), 'small')
  writeFileSync(join(homes[1]!, 'app.log'), BIG)
  const slow = await addSlowHost(servers[1]!)
  const { pullId } = await pull([await addHost(servers[0]!), slow.hostId])
  await until('pull.state', ({ hosts }) => hosts[0]!.status === 'done' && hosts[1]!.bytesDone > 0)
  const folder = pullFolder()
  // When quitting, the line stays shut, so close has to finish with a transfer that is stuck.
  if (how === 'cancelled') {
    await invoke('pull.cancel', { pullId })
    slow.line.open()
    expect((await until('pull.state', ({ running }) => !running)).hosts[1]!.status).toBe('cancelled')
  }
  await close()
  expect(how === 'cancelled' ? unzip('-p') : readFileSync(zipPath, 'utf8')).toBe(content)
  expect(existsSync(folder)).toBe(false)
})
