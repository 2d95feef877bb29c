/*
 * Drives terminal uploads through the same calls and events that a window uses, against one SSH
 * server shared by the tests and against a local shell. `setUp` builds a container for each test;
 * its `openTerminal` waits until a session is ready and returns `upload`, which resolves with the
 * event that ends the upload. The typed paths and target folders are then read directly from disk,
 * which works because the server shares this machine's file system.
 */
import { existsSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { InvokeInput } from '#contract/ipc/invoke'
import { newId } from '#core-model/ids'
import type { SessionTarget } from '#core-model/connect/session-request'
import type { TestOptions } from '../../../test/main/container.ts'
import { containerWithHosts } from '../../../test/main/files.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { eventually, openRequest } from '../../../test/core/sessions.ts'
import { makeFolder, type SshServer, startSshServer } from '../../../test/servers/sshd.ts'

const SH = { local: { shell: '/bin/sh' } }
const pasted = (name: string, text: string) => ({ name, data: new TextEncoder().encode(text) })

let server: SshServer
beforeAll(async () => {
  server = await startSshServer()
})
afterAll(() => server.stop())

async function setUp(options?: TestOptions) {
  const main = await containerWithHosts(options)
  const { invoke, until, container } = main
  // A folder for each file lets two dropped files have the same name.
  const dropped = (name: string, content: string | Buffer) => {
    const path = join(temporaryFolder(), name)
    writeFileSync(path, content)
    return { path }
  }
  const openTerminal = async (target: SessionTarget) => {
    const { sessionId } = await invoke('session.open', openRequest(target))
    await until('session.state', (event) => event.sessionId === sessionId && event.state === 'ready')
    // For a local terminal, the end is emitted before the start settles, so `until` must also
    // accept an event that came earlier.
    const upload = async (files: InvokeInput<'terminal.upload'>['files'], uploadId = newId()) => {
      await invoke('terminal.upload', { uploadId, sessionId, files })
      return until('terminal.upload', (event) => event.uploadId === uploadId && event.status !== 'running')
    }
    const type = (data: string) => main.send('session.write', { sessionIds: [sessionId], data })
    return { upload, type }
  }
  // Joined before decoding, so that a character split between two events stays whole.
  const shown = () => Buffer.concat(main.heard('session.data').map(({ data }) => data)).toString()
  const sessions = await container.sessions()
  onTestFinished(() => {
    // Closing a session leaves its upload folder on the host. `force` is needed because several
    // transfers can share a folder.
    for (const { dst } of sessions.transfers.list()) rmSync(dst.dir, { recursive: true, force: true })
  })
  return { ...main, sessions, dropped, openTerminal, shown, staged: () => readdirSync(container.paths.uploadTemp) }
}

test('dropped and pasted files are uploaded to a private folder, and their paths continue the started line', async () => {
  const { addHost, sessions, dropped, openTerminal, shown, staged } = await setUp()
  const { upload, type } = await openTerminal({ hostId: await addHost(server) })
  const name = "it's $(a)!.txt"
  await type('cat ')
  // 4 + 4 + 5 bytes make 13. The second file with this name goes to subfolder `2` in a transfer of
  // its own, after `three`, yet the paths are typed in the order given, so `cat` prints "one two
  // three".
  const end = await upload([dropped(name, 'one '), pasted(`../${name}`, 'two '), pasted('\x15x\n', 'three')])
  expect(end).toMatchObject({ status: 'ok', files: 3, bytesDone: 13, totalBytes: 13 })
  await type('\r')
  await eventually(() => shown().includes('one two three'))
  // The end is reported before the channel closes and the staged folders are deleted, so neither
  // can be checked at once.
  await eventually(() => staged().length + sessions.sftps.list().length === 0)

  const [first, second] = [await upload([pasted('a', 'first')]), await upload([pasted('a', 'second')])]
  expect([first, second].map(({ insert }) => readFileSync(insert!.trim(), 'utf8'))).toEqual(['first', 'second'])
  const folderOfNext = async () => dirname((await upload([pasted('a', 'a')])).insert!)
  const folder = dirname(first.insert!)
  // `2` holds the second use of both `name` and `a`; the pasted control characters became `_`.
  expect([readdirSync(folder), statSync(folder).mode & 0o777]).toEqual([['2', '_x_', 'a', name], 0o700])
  // As after a restart of the host, when another user has taken the name.
  const theirs = makeFolder(server)
  rmSync(folder, { recursive: true })
  // The link no longer matches the type, owner and mode noted at creation, so a new folder must be
  // made.
  symlinkSync(theirs, folder)
  expect(await folderOfNext()).not.toBe(folder)
  expect(readdirSync(theirs)).toEqual([])
})

test('a name with control characters is refused before anything is copied, even for a local terminal', async () => {
  const { addHost, heard, sessions, dropped, openTerminal, staged } = await setUp()
  for (const target of [{ hostId: await addHost(server) }, SH]) {
    const refused = (await openTerminal(target)).upload([pasted('a', 'a'), dropped('\x15touch owned\n', '')])
    await expect(refused).rejects.toThrow('control characters')
  }
  // Staging precedes the name check, but `start` deletes the staged folders before it rejects, so
  // no waiting is needed here.
  expect([heard('terminal.upload'), sessions.transfers.list(), staged()]).toEqual([[], [], []])
})

test('a local terminal gets the paths immediately, and pasted files stay until the profile closes', async () => {
  const { close, openTerminal } = await setUp({ dir: temporaryFolder() })
  const { insert } = await (await openTerminal(SH)).upload([pasted('image.png', 'pixels')])
  expect(readFileSync(insert!.trim(), 'utf8')).toBe('pixels')
  await close()
  expect(existsSync(insert!.trim())).toBe(false)
})

test('an upload that is cancelled or fails sends one last event and types nothing', async () => {
  const { invoke, until, addSlowHost, sessions, dropped, openTerminal } = await setUp()
  const { hostId, line } = await addSlowHost(server)
  const { upload } = await openTerminal({ hostId })
  const uploadId = newId()
  const files = [dropped('big', Buffer.alloc(24_000_000)), dropped('big', 'second')]
  const ended = upload(files, uploadId)
  await until('terminal.upload', ({ bytesDone }) => bytesDone > 0)
  // This check throws before the `try` in `start`, so the refused call cannot clear the entry of
  // the running upload, which must stay cancellable.
  await expect(upload(files, uploadId)).rejects.toThrow('already running')
  await invoke('terminal.uploadCancel', { uploadId })
  line.open()
  expect(await ended).toMatchObject({ status: 'cancelled', bytesDone: 0 })
  // One transfer with an empty folder: no partial file is left, and the one for the second `big`
  // never began.
  expect(sessions.transfers.list().map(({ dst }) => readdirSync(dst.dir))).toEqual([[]])

  // A missing file counts as 0 bytes in the total, so the error comes from the transfer and
  // arrives as an event, not as a rejection.
  const failed = await upload([{ path: '/no/such/file' }])
  expect([failed.status, failed.error?.kind, failed.insert]).toEqual(['failed', 'SFTP_NO_SUCH_FILE', undefined])
})
