/*
 * Tests transfers from start to end against a real SSH server, through a line that can be kept
 * slow or opened. Most tests follow one pattern: start an upload that cannot finish yet, disturb
 * it by a dropped connection, a pause or a cancel, then open the line and check what became of it.
 * They compare three things that must agree: the queue, the list of unfinished transfers, and the
 * files in the folders. The server is shared by the tests, but each gets its own sessions, line
 * and folders.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { XferStatus } from '#contract/ipc/views/transfers'
import { newId, newMark } from '#core-model/ids'
import type { FsTarget } from '#rpc/types'
import type { SftpOptions } from '../sftp/channels.ts'
import { TransferService } from './service.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { startSlowLine } from '../../../test/servers/servers.ts'
import { eventually, startSessions } from '../../../test/core/sessions.ts'
import { asRoot } from '../../../test/system/as-root.ts'
import { makeFolder, type SshServer, startSshServer } from '../../../test/servers/sshd.ts'

const LOCAL = { kind: 'local' } as const
const DAY_MS = 86_400_000
/**
 * Random bytes, so that a file resumed at a wrong offset cannot equal the original by chance.
 */
const BIG = randomBytes(24_000_000)
/**
 * Part files are named after the file, then 12 hex digits that equal the id on the unfinished
 * list, then 8 more. Passing an id checks that the part belongs to that upload.
 */
const partWith = (mark = '[0-9a-f]{12}') =>
  expect.stringMatching(new RegExp(`^big\\.${mark}\\.[0-9a-f]{8}\\.velmarchpart$`))
const PART = partWith()

let server: SshServer
// Passwordless sudo lets the tests below open files as administrator without an answer to a
// prompt.
beforeAll(async () => {
  server = await startSshServer({ sudo: 'NOPASSWD: ALL' })
})
afterAll(() => server.stop())

/**
 * A large local file, and a host behind a connection that is so slow that the upload cannot finish before
 * `line.open()`.
 */
async function setUp() {
  const world = await startSessions()
  const { sessions } = world
  const { transfers } = sessions
  const line = await startSlowLine(server.port, 500_000)
  onTestFinished(line.stop)
  const host = await world.addHost(server, { sshPort: line.port })
  const [here, there] = [temporaryFolder(), makeFolder(server)]
  writeFileSync(join(here, 'big'), BIG)
  // Goes through the saved host, whose port is that of the slow line, so each channel opened here
  // is slowed as well.
  const openFiles = async (options?: SftpOptions) =>
    ({ kind: 'sftp', sftpId: (await sessions.sftps.openFor({ hostId: host.id }, options)).sftpId }) as const
  // Connects by address, without a saved host. Such a channel has no host id by which a later one
  // could be found.
  const openQuick = async () => {
    const quick = { username: server.username, address: '127.0.0.1', port: line.port }
    const { id } = await world.openTerminal({ quick })
    return { kind: 'sftp', sftpId: (await sessions.openSftp(id)).sftpId } as const
  }
  // Resolves to the view that has the status, so that callers can check its other fields.
  const reaches = (xferId: string, status: XferStatus) =>
    eventually(() => transfers.list().find((view) => view.xferId === xferId && view.status === status))
  // Returns once some bytes have arrived. By then the part file exists, and the slow line keeps
  // the upload running.
  const upload = async (target: FsTarget) => {
    const src = { target: LOCAL, paths: [join(here, 'big')] }
    const { xferId } = await transfers.start({ src, dst: { target, dir: there } })
    await eventually(() => transfers.get(xferId)!.bytesDone > 0)
    return xferId
  }
  // Waits until the dropped channels are gone from the list, or the next step could still find the
  // old one. Channels that return by themselves would not fit here.
  const cut = async () => {
    server.dropConnections()
    await eventually(() => sessions.sftps.list().length === 0)
  }
  /** Leaves an upload that failed half way and was removed from the queue. */
  const leaveUnfinished = async (options?: SftpOptions) => {
    // A failed transfer that is still in the queue is not listed as unfinished, so the queue has
    // to be cleared before the id can be read. The newest entry is the last.
    const xferId = await upload(await openFiles(options))
    await cut()
    await reaches(xferId, 'failed')
    transfers.clearFinished()
    return transfers.listUnfinished().at(-1)!.id
  }
  // The exact listing also proves that no part file remains beside the result.
  const expectWhole = () => {
    expect(readdirSync(there)).toEqual(['big'])
    expect(readFileSync(join(there, 'big')).equals(BIG)).toBe(true)
  }
  return {
    ...world,
    host,
    transfers,
    line,
    here,
    there,
    openFiles,
    openQuick,
    reaches,
    upload,
    cut,
    leaveUnfinished,
    expectWhole,
  }
}

test('an upload that loses its connection fails, and resumes from its part file on the next channel', async () => {
  const { transfers, line, there, openFiles, reaches, upload, cut, expectWhole } = await setUp()
  const first = await upload(await openFiles())
  // A transfer that is still running cannot be retried.
  await expect(transfers.retry(first)).rejects.toMatchObject({ code: 'VALIDATION' })
  await cut()
  expect(await reaches(first, 'failed')).toMatchObject({ rateBps: 0, etaMs: null, error: {} })
  expect(readdirSync(there)).toEqual([PART])
  // The failed transfer can be retried from the queue, so it is not offered a second time as
  // unfinished.
  expect(transfers.listUnfinished()).toEqual([])
  // The host has no open channel yet. The same retry succeeds below, after `openFiles` has opened
  // one.
  await expect(transfers.retry(first)).rejects.toMatchObject({ code: 'NOT_CONNECTED' })

  line.open()
  await openFiles()
  const { xferId } = await transfers.retry(first)
  // Only files that were resumed are verified.
  expect(await reaches(xferId, 'ok')).toMatchObject({ verified: 'sha256', bytesDone: BIG.length, filesDone: 1 })
  expectWhole()
  transfers.clearFinished()
  expect([transfers.list(), transfers.listUnfinished()]).toEqual([[], []])
})

test('a copy of a file pane goes on by itself after each drop, and copies and asks nothing twice', async () => {
  const { transfers, line, here, there, prompts, openFiles, reaches } = await setUp()
  const folder = join(here, 'folder')
  mkdirSync(folder)
  // Even numbers are files and odd ones are links to the file before: "1" points to "0". With the
  // big file that makes the 2001 entries expected below.
  for (let index = 0; index < 2000; index++) {
    if (index % 2 === 0) writeFileSync(join(folder, `${index}`), randomBytes(2000))
    else symlinkSync(`${index - 1}`, join(folder, `${index}`))
  }
  const target = await openFiles({ returns: true })
  const request = { src: { target: LOCAL, paths: [join(here, 'big'), folder] }, dst: { target, dir: there } }
  const { xferId } = await transfers.start(request)
  // Counts the prompts so far, so that the check at the end sees only those that came after the
  // start.
  const asked = prompts.asked.length
  const copy = join(there, 'folder')
  // Channels opened with `returns` come back on their own, so the transfer becomes paused rather
  // than failed, and nobody has to retry it.
  const drop = async (isTime: () => boolean) => {
    await eventually(isTime)
    server.dropConnections()
    await reaches(xferId, 'paused')
  }
  await drop(() => transfers.get(xferId)!.bytesDone > 0)
  line.open()
  // Drops the connection twice more in the middle of the folder, once over 100 and once over 1000
  // of its 2000 entries exist. Files that are already there must then cause neither a conflict nor
  // a skip.
  for (const files of [100, 1000]) await drop(() => existsSync(copy) && readdirSync(copy).length > files)

  expect(await reaches(xferId, 'ok')).toMatchObject({ filesDone: 2001, skipped: 0, dst: { target } })
  expect(prompts.asked.slice(asked)).toEqual([])
  expect(readdirSync(there).toSorted()).toEqual(['big', 'folder'])
  // Compares links as links instead of following them. `diff` exits with an error on any
  // difference, and `execFileSync` then throws.
  execFileSync('diff', ['-r', '--no-dereference', folder, copy])
  expect(readFileSync(join(there, 'big')).equals(BIG)).toBe(true)
})

test('a paused upload is on the saved list, survives its connection, and leaves the list when it ends', async () => {
  const { transfers, deps, line, openFiles, reaches, upload, cut, expectWhole } = await setUp()
  const saved = async () => (await deps.meta.get('xfer.unfinished')) as { since?: number }[] | undefined
  const xferId = await upload(await openFiles())
  expect(await transfers.pauseAll()).toEqual({ count: 1, failed: 0 })
  // Otherwise, nobody could tell later what others have changed meanwhile.
  await eventually(async () => (await saved())?.[0]?.since)
  await cut()
  // Without a channel to the host, resuming fails, but the transfer must stay paused so that it
  // can be resumed later.
  expect(await transfers.resumeAll()).toMatchObject({ count: 0, failed: 1, error: { kind: 'NOT_CONNECTED' } })
  expect(transfers.get(xferId)?.status).toBe('paused')

  line.open()
  const target = await openFiles()
  await transfers.resume(xferId)
  // The transfer now refers to the new channel, not to the one that was cut.
  expect((await reaches(xferId, 'ok')).dst.target).toEqual(target)
  expectWhole()
  await eventually(async () => (await saved())?.length === 0)
})

test('a running upload is on the saved list, also when it resumes an earlier one: a crash leaves no time for that', async () => {
  const { transfers, deps, there, openFiles, reaches, upload, cut } = await setUp()
  const saved = async () => ((await deps.meta.get('xfer.unfinished')) as { id: string }[]).map(({ id }) => id)
  const first = await upload(await openFiles())
  // The id is already saved while the upload runs. The retry must keep it, which the last line
  // checks against both the saved list and the name of the part file.
  const [mark] = await saved()
  await cut()
  await reaches(first, 'failed')
  await openFiles()
  await transfers.retry(first)
  // The line was not opened, so the retried upload is still running here. A second part file or a
  // second entry would show that it began anew.
  expect([readdirSync(there), await saved()]).toEqual([[partWith(mark)], [mark]])
})

test('a copy of a file pane fails for good when the person loses the access to its host', async () => {
  const { sessions, host, there, openFiles, reaches, upload } = await setUp()
  const xferId = await upload(await openFiles({ returns: true }))
  // The channel would return after a mere drop and the transfer would wait for it. Ending the
  // vault takes the access away, so it has to fail instead.
  await sessions.endVault(host.vaultId)
  expect(await reaches(xferId, 'failed')).toMatchObject({ error: { kind: 'ACCESS_ENDED' } })
  expect(readdirSync(there)).toEqual([PART])
})

test('an upload does not go on to another machine to which its host was pointed meanwhile', async () => {
  const { transfers, save, host, openFiles, leaveUnfinished, there } = await setUp()
  const id = await leaveUnfinished()
  const other = await startSshServer({ sharedWith: server })
  onTestFinished(() => other.stop())
  // The host keeps its id but now leads to another server, so finding an open channel by host id
  // alone would not be enough.
  await save({ ...host, config: { ...host.config, sshPort: other.port } })
  await openFiles()
  await expect(transfers.resumeUnfinished(id)).rejects.toThrow('a different machine')
  // The entry goes, but the part file stays: it lies on the first machine, to which no channel
  // leads any more.
  await transfers.discardUnfinished(id)
  expect([transfers.listUnfinished(), readdirSync(there).length]).toEqual([[], 1])
})

test('an upload does not go on to another host, even if that was cloned with its key', async () => {
  const { transfers, sessions, addHost, openFiles, reaches, upload, cut } = await setUp()
  const xferId = await upload(await openFiles())
  await cut()
  await reaches(xferId, 'failed')
  // This is the same server under a second host entry. A channel to it must not serve the
  // transfer, which belongs to the first entry.
  await sessions.sftps.openFor({ hostId: (await addHost(server)).id })
  await expect(transfers.retry(xferId)).rejects.toMatchObject({ code: 'NOT_CONNECTED' })
})

test('a cancelled upload leaves nothing behind, and a retry begins files of its own', async () => {
  const { transfers, line, there, openFiles, reaches, upload } = await setUp()
  const xferId = await upload(await openFiles())
  // Remembers the name of the first part file, to show that the retry does not take it up again.
  const [begun] = readdirSync(there)
  await transfers.cancel(xferId)
  await reaches(xferId, 'cancelled')
  const again = await transfers.retry(xferId)
  // The retry returns before its part file exists, so the folder may be empty for a moment.
  await eventually(() => readdirSync(there).length > 0)
  expect(readdirSync(there)).toEqual([PART])
  expect(readdirSync(there)).not.toEqual([begun])
  await transfers.cancel(again.xferId)
  line.open()
  await reaches(again.xferId, 'cancelled')
  // Cancelling a transfer that has already been cancelled does no harm. After the queue is
  // cleared, its id is unknown, and pausing it gives NOT_FOUND.
  await transfers.cancel(xferId)
  transfers.clearFinished()
  expect([readdirSync(there), transfers.listUnfinished()]).toEqual([[], []])
  await expect(transfers.pause(xferId)).rejects.toMatchObject({ code: 'NOT_FOUND' })
})

test('closing the profile during a download keeps its part file, and leaves nothing in the core', async () => {
  const { sessions, transfers, core, deps, there, openFiles } = await setUp()
  const dir = temporaryFolder()
  writeFileSync(join(there, 'big'), BIG)
  const src = { target: await openFiles(), paths: [join(there, 'big')] }
  const { xferId } = await transfers.start({ src, dst: { target: LOCAL, dir } })
  await eventually(() => transfers.get(xferId)!.bytesDone > 0)
  // Listens before the profile closes, or the notification could be missed.
  const ended = new Promise((resolve) => core.onNotification('xfer.done', resolve))
  await sessions.closeAll()
  await sessions.dispose()
  // The status is the same as after a cancel by the person, but here the part file and the saved
  // entry must survive, so that the download can be resumed.
  expect(await ended).toMatchObject({ xferId, status: 'cancelled' })
  expect(readdirSync(dir)).toEqual([PART])
  expect(await deps.meta.get('xfer.unfinished')).toMatchObject([{ dst: { dir } }])
})

test('a name conflict is shown to the person, and without an answer the transfer is cancelled', async () => {
  const { transfers, prompts, here, there, openFiles, reaches } = await setUp()
  const paths = ['a', 'b'].map((name) => join(here, name))
  for (const path of paths) writeFileSync(path, 'new')
  writeFileSync(join(there, 'a'), 'old')
  const request = { src: { target: LOCAL, paths }, dst: { target: await openFiles(), dir: there } }

  // Only "a" exists at the target: it is skipped, and "b" is copied. In the second run both exist,
  // and the rejected prompt cancels the transfer before either is replaced.
  prompts.answers['xfer-conflict'] = () => ({ action: 'skip', applyToAll: false })
  expect(await reaches((await transfers.start(request)).xferId, 'ok')).toMatchObject({ skipped: 1, filesDone: 1 })
  expect(prompts.asked.at(-1)).toMatchObject({ kind: 'xfer-conflict', payload: { path: join(there, 'a') } })
  prompts.answers['xfer-conflict'] = () => Promise.reject(new Error('no answer'))
  await reaches((await transfers.start(request)).xferId, 'cancelled')
  expect(['a', 'b'].map((name) => readFileSync(join(there, name), 'utf8'))).toEqual(['old', 'new'])
})

test('a copy between hosts is verified unless that is turned off, even on a retry', async () => {
  const { transfers, there, openFiles, reaches } = await setUp()
  const target = await openFiles()
  writeFileSync(join(there, 'a'), 'text')
  // The copy goes into the folder of its own source, so it needs `keepBoth` to avoid a conflict
  // with the original.
  const copy = async (verify?: boolean) => {
    const src = { target, paths: [join(there, 'a')] }
    return (await transfers.start({ src, dst: { target, dir: there }, conflict: 'keepBoth', verify })).xferId
  }
  expect(await reaches(await copy(), 'ok')).toMatchObject({ verifyAll: true, verified: 'sha256' })
  const { xferId } = await reaches(await copy(false), 'ok')
  // The retry takes over the choice of the first start, and does not fall back to the default of
  // verifying.
  expect(await reaches((await transfers.retry(xferId)).xferId, 'ok')).not.toHaveProperty('verifyAll')
})

test('an end that is reported before the response to the start is not lost', async () => {
  const { transfers, core, here } = await setUp()
  const request = core.request.bind(core)
  const ended = new Promise((resolve) => core.onNotification('xfer.done', resolve))
  // Holds back the response to each request until the end of the transfer was reported. `start`
  // thus learns of the end before it knows that the transfer has begun.
  core.request = (method, params) => request(method, params).finally(() => ended)
  const seen: XferStatus[] = []
  transfers.onChange(({ status }) => seen.push(status))
  await transfers.start({
    src: { target: LOCAL, paths: [join(here, 'big')] },
    dst: { target: LOCAL, dir: temporaryFolder() },
  })
  expect([seen[0], seen.at(-1)]).toEqual(['running', 'ok'])
})

test('an old part file is deleted when its host is next connected, and not a day early', async () => {
  const { transfers, deps, settings, there, openFiles, leaveUnfinished } = await setUp()
  // The upload is left at time 0 and seen again after exactly 7 days.
  deps.clock = () => 0
  await leaveUnfinished()
  deps.clock = () => 7 * DAY_MS
  deps.settledTime = async () => 7 * DAY_MS
  // Nothing can be deleted while the host has no open channel, however old the part file is.
  expect(await transfers.sweepUnfinished()).toBe(0)
  expect(transfers.listUnfinished()).toMatchObject([{ ageDays: 7 }])

  // With a limit of 8 days the file is one day too young, and 0 turns the deletion off instead of
  // deleting at once.
  for (const days of [8, 0]) {
    await settings.set({ 'sftp.unfinishedDays': days })
    await openFiles()
    expect(await transfers.sweepUnfinished()).toBe(0)
  }
  await settings.set({ 'sftp.unfinishedDays': 7 })
  // The clock has just jumped ahead.
  deps.settledTime = async () => 0
  await openFiles()
  expect(await transfers.sweepUnfinished()).toBe(0)
  expect(transfers.listUnfinished()).toHaveLength(1)
  deps.settledTime = async () => 7 * DAY_MS
  // Nobody calls the sweep this time: opening a channel to the host is enough to start it.
  await openFiles()
  await eventually(() => transfers.listUnfinished().length === 0)
  expect(readdirSync(there)).toEqual([])
})

test('discarding removes what one upload has begun, and nothing of another or of anybody else', async () => {
  const { transfers, prompts, line, there, openFiles, reaches, upload, leaveUnfinished, expectWhole } = await setUp()
  // Two uploads of the same file to the same folder leave two part files, which only their ids
  // tell apart.
  const [first, second] = [await leaveUnfinished(), await leaveUnfinished()]
  // These names resemble those of part files but lack the hex digits, so they must count as
  // somebody else's.
  const foreign = ['big.velmarchbackup', 'big.velmarchpart']
  for (const name of foreign) writeFileSync(join(there, name), 'mine')
  await expect(transfers.discardUnfinished(first)).rejects.toMatchObject({ code: 'NOT_CONNECTED' })
  const target = await openFiles()
  await transfers.discardUnfinished(first)
  // Hex digits sort before "v", so the part file comes first.
  expect(readdirSync(there).toSorted()).toEqual([partWith(second), ...foreign])

  const { xferId } = await transfers.resumeUnfinished(second)
  // While the entry is being resumed, it can be neither discarded nor resumed a second time.
  await expect(transfers.discardUnfinished(second)).rejects.toMatchObject({ code: 'VALIDATION' })
  await expect(transfers.resumeUnfinished(second)).rejects.toMatchObject({ code: 'VALIDATION' })
  const other = await upload(target)
  // Asked if the other one ends last.
  prompts.answers['xfer-conflict'] = () => ({ action: 'replace', applyToAll: false })
  line.open()
  await Promise.all([reaches(xferId, 'ok'), reaches(other, 'ok')])
  // These have to go first, because `expectWhole` accepts no other file in the folder.
  for (const name of foreign) rmSync(join(there, name))
  expectWhole()
})

test('what is cancelled while its host is away is removed once that is back', async () => {
  const { transfers, there, openFiles, reaches, upload, cut } = await setUp()
  const xferId = await upload(await openFiles())
  await transfers.pause(xferId)
  await cut()
  // The part file cannot be reached now, so the entry stays on the list, marked as given up. The
  // next channel to the host then deletes the file without a further request.
  await transfers.cancel(xferId)
  await reaches(xferId, 'cancelled')
  expect(transfers.listUnfinished()).toMatchObject([{ isGivenUp: true }])
  await openFiles()
  await eventually(() => transfers.listUnfinished().length === 0)
  expect(readdirSync(there)).toEqual([])
})

test('the list forgets what lies on a host that was deleted', async () => {
  const { app, host, transfers, leaveUnfinished } = await setUp()
  const id = await leaveUnfinished()
  await app.entities.delete([host.id])
  // With the host gone there is none to connect to, so discarding must work without a channel and
  // only drop the entry.
  expect(await transfers.closedHostsOfUnfinished(id, true)).toEqual([])
  await transfers.discardUnfinished(id)
  expect(transfers.listUnfinished()).toEqual([])
})

test('what an earlier version has begun can be copied again or discarded', async () => {
  const { sessions, deps, host, line, here, there, openFiles, expectWhole } = await setUp()
  // Builds an entry that names its part file by path, with no hex digits in the file name. The
  // part holds the first 20,000,000 of the 24,000,000 bytes.
  const left = (id: string, name: string) => {
    const partPath = join(there, `${name}.velmarchpart`)
    writeFileSync(partPath, BIG.subarray(0, 20_000_000))
    // The test writes the file itself, so it hands it to the login of the server, which must be
    // able to change and delete it.
    execFileSync('chown', [`${server.username}:`, partPath])
    const src = { place: { kind: 'local' }, paths: [join(here, name)] }
    const dst = { place: { kind: 'host', hostId: host.id }, dir: there }
    return { id, at: deps.clock(), src, dst, conflict: 'ask', partPath, bytesDone: 20_000_000, totalBytes: BIG.length }
  }
  // "gone" has no source file, so that entry can only be discarded. The list must be written
  // before the service is created, which reads it and reports through `ready`.
  await deps.meta.set('xfer.unfinished', [left('one', 'big'), left('two', 'gone')])
  const transfers = new TransferService(deps, sessions.sftps)
  await transfers.ready
  line.open()
  await openFiles()
  await transfers.discardUnfinished('two')
  const { xferId } = await transfers.resumeUnfinished('one')
  await eventually(() => transfers.get(xferId)?.status === 'ok')
  // Also shows that both part files have been removed.
  expectWhole()
  expect(await deps.meta.get('xfer.unfinished')).toEqual([])
})

test.each([
  ['', false],
  [', though its channel closes at once', true],
])('what another transfer has brought is no longer unfinished%s', async (_, closes) => {
  const { sessions, transfers, line, openFiles, reaches, upload, leaveUnfinished, expectWhole } = await setUp()
  // The second upload is a new one of the same file to the same folder, not a resumption. Its
  // success makes the older entry pointless.
  await leaveUnfinished()
  const target = await openFiles()
  const xferId = await upload(target)
  // Closes the channel as soon as the success is reported, so the old part file may have to wait
  // for the next channel. The listener must be in place before the line opens.
  transfers.onChange(({ status }) => closes && status === 'ok' && void sessions.sftps.close(target.sftpId))
  line.open()
  await reaches(xferId, 'ok')
  if (closes) await openFiles()
  await eventually(() => transfers.listUnfinished().length === 0)
  expectWhole()
})

test('what a transfer has not brought stays unfinished', async () => {
  const { sessions, deps, host, line, here, there, openFiles } = await setUp()
  const big = join(here, 'big')
  const left = (paths: string[], dir = there, place: object = { kind: 'local' }) => {
    const dst = { place: { kind: 'host', hostId: host.id }, dir }
    return { id: newMark(), at: deps.clock(), src: { place, paths }, dst, conflict: 'ask', bytesDone: 1, totalBytes: 2 }
  }
  // Each of these differs from the copy below in one respect: a further source, another target
  // folder, or a source on another host. The entry added after them matches it fully.
  const others = [
    left([big, join(here, 'more')]),
    left([big], join(there, 'inner')),
    left([big], there, { kind: 'host', hostId: newId() }),
  ]
  await deps.meta.set('xfer.unfinished', [...others, left([big])])
  const transfers = new TransferService(deps, sessions.sftps)
  await transfers.ready
  line.open()
  const target = await openFiles()
  const copy = async (conflict: 'skip' | 'replace') => {
    const { xferId } = await transfers.start({
      src: { target: LOCAL, paths: [big] },
      dst: { target, dir: there },
      conflict,
    })
    await eventually(() => transfers.get(xferId)?.status === 'ok')
  }
  // With a file already at the target, `skip` brings nothing, so even the matching entry has to
  // stay. `replace` does bring it, and only that entry goes.
  writeFileSync(join(there, 'big'), 'older')
  execFileSync('chown', [`${server.username}:`, join(there, 'big')])
  await copy('skip')
  expect(transfers.listUnfinished()).toHaveLength(4)
  await copy('replace')
  await eventually(() => transfers.listUnfinished().length < 4)
  expect(transfers.listUnfinished().map(({ id }) => id)).toEqual(others.map(({ id }) => id))
})

// Logs in by password.
asRoot('a transfer of a quick connection goes on over the next one to the same machine', async () => {
  const { transfers, line, openQuick, reaches, upload, cut, expectWhole } = await setUp()
  const first = await upload(await openQuick())
  await cut()
  await reaches(first, 'failed')
  line.open()
  // The new channel has another id and there is no saved host to look up, so the retry has to
  // recognize the machine itself.
  await openQuick()
  const { xferId } = await transfers.retry(first)
  expect(await reaches(xferId, 'ok')).toMatchObject({ verified: 'sha256' })
  expectWhole()
})

// Logs in by password.
asRoot('what nobody could resume after the next start is deleted when the profile closes', async () => {
  const { sessions, there, openQuick, upload } = await setUp()
  await upload(await openQuick())
  expect(readdirSync(there)).toEqual([PART])
  // No saved host leads back to this part file, so it is deleted while the connection is still
  // there. `closeAll` must wait for that, as the folder is read right after it.
  await sessions.closeAll()
  expect(readdirSync(there)).toEqual([])
})

asRoot('what an upload as administrator has begun is listed, and discarded as administrator', async () => {
  const { transfers, there, openFiles, leaveUnfinished } = await setUp()
  const id = await leaveUnfinished({ asRoot: true })
  await openFiles()
  // An ordinary channel to the same host is open, but the entry asks for one with root's rights.
  await expect(transfers.discardUnfinished(id)).rejects.toThrow('Open them as administrator')
  expect(await transfers.closedHostsOfUnfinished(id, true)).toMatchObject([{ asRoot: true }])
  await openFiles({ asRoot: true })
  await transfers.discardUnfinished(id)
  expect(readdirSync(there)).toEqual([])
})

asRoot('an upload as administrator goes on only as administrator', async () => {
  const { transfers, line, openFiles, reaches, upload, cut, expectWhole } = await setUp()
  const first = await upload(await openFiles({ asRoot: true }))
  await cut()
  await reaches(first, 'failed')
  line.open()
  // Only an ordinary channel is open now. The retry must refuse it instead of going on with fewer
  // rights.
  await openFiles()
  await expect(transfers.retry(first)).rejects.toThrow('Open them as administrator')
  await openFiles({ asRoot: true })
  await reaches((await transfers.retry(first)).xferId, 'ok')
  expectWhole()
})

test('of many ended transfers, the newest stay in the queue', async () => {
  const { transfers, here } = await setUp()
  writeFileSync(join(here, 'small'), '')
  // The file is copied onto itself with `skip`, so each transfer ends well without writing
  // anything.
  const copy = async () => {
    const src = { target: LOCAL, paths: [join(here, 'small')] }
    return (await transfers.start({ src, dst: { target: LOCAL, dir: here }, conflict: 'skip' })).xferId
  }
  const ids: string[] = []
  for (let count = 0; count < 105; count++) ids.push(await copy())
  await eventually(() => transfers.list().every(({ status }) => status === 'ok'))
  // Of 105 transfers the queue keeps 100, so the first five ids are missing. Both sides are sorted
  // because the order of the list does not matter here.
  expect(
    transfers
      .list()
      .map(({ xferId }) => xferId)
      .toSorted(),
  ).toEqual(ids.slice(5).toSorted())
})

test('a folder is not copied into itself, even through different channels', async () => {
  const { transfers, here, there, openFiles, reaches } = await setUp()
  const [one, other] = [await openFiles(), await openFiles()]
  const copy = (from: FsTarget, path: string, to: FsTarget, dir: string) =>
    transfers.start({ src: { target: from, paths: [path] }, dst: { target: to, dir } })
  await expect(copy(LOCAL, here, LOCAL, here)).rejects.toThrow('into itself')
  // The two channels have different ids but lead to one machine, so the paths must be compared all
  // the same.
  await expect(copy(one, there, other, `${there}/below`)).rejects.toThrow('into itself')
  // "bigger" begins with "big" but does not lie in it. A comparison without the separator at the
  // end would refuse this copy.
  await reaches((await copy(LOCAL, join(here, 'big'), LOCAL, join(here, 'bigger'))).xferId, 'ok')
})

asRoot('nor is it copied into itself between an administrator and the login', async () => {
  const { transfers, there, openFiles } = await setUp()
  // The rights differ between the two channels, but the files are the same, so the copy must be
  // refused as well.
  const src = { target: await openFiles({ asRoot: true }), paths: [there] }
  const copying = transfers.start({ src, dst: { target: await openFiles(), dir: `${there}/below` } })
  await expect(copying).rejects.toThrow('into itself')
})
