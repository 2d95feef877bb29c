/*
 * Edits files on an SSH server through the app's own calls, with a shell script in the place of an
 * editor. A test puts a file on the host, opens it, and leaves text on a desk; the script moves
 * that text over the working copy, and the app then uploads it, asks about a conflict or reports
 * that it could not be sent. Nothing of this is immediate, so tests poll the host, the local
 * folders and the open prompts. The server is shared, while the folders on it and the desk are new
 * for every setup.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import * as fs from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { Host } from '#core-model/hosts/hosts'
import { EDIT_MAX_BYTES } from '#core-model/files/file-limits'
import type { PromptResponse } from '#core-model/connect/prompts'
import type { TestOptions } from '../../../test/main/container.ts'
import { containerWithHosts } from '../../../test/main/files.ts'
import { asRoot } from '../../../test/system/as-root.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { eventually } from '../../../test/core/sessions.ts'
import { makeFolder, type SshServer, startSshServer } from '../../../test/servers/sshd.ts'

/** Saves each file that it opens by replacing it, and exits when its folder is deleted. */
const EDITOR = `#!/bin/sh
desk=$(dirname "$0")
while [ -d "$desk" ]; do
  if [ -f "$desk/typed" ]; then mv "$desk/typed" "$1.swp" && mv "$1.swp" "$1"; fi
  sleep 0.05
done
`

let server: SshServer
beforeAll(async () => {
  server = await startSshServer()
})
afterAll(() => server.stop())

const read = (path: string) => fs.readFileSync(path, 'utf8')
/** Over SFTP, which tells times in whole seconds, this file looks the same as before. */
const saveInSameSecond = (path: string, text: string) => {
  const { size, atime, mtime } = fs.statSync(path)
  // Text of another length would be noticed by its size alone, and the test would prove nothing.
  // "old" and "new" both have 3 characters.
  expect(text).toHaveLength(size)
  fs.writeFileSync(path, text)
  fs.utimesSync(path, atime, mtime)
}
/**
 * The first level is the folder made for an edit, the second the file in it. The ".sent" files lie
 * beside those folders, so they are not counted.
 */
const filesIn = (folder: string) => (fs.existsSync(folder) ? fs.globSync(`${folder}/*/*`) : [])

/**
 * Two setups with the same `dir` share a profile, which is how tests start the app again after a
 * quit or a crash. The desk and the folder on the host are new even then.
 */
async function setUp(options?: TestOptions) {
  const main = await containerWithHosts(options)
  const [desk, there] = [temporaryFolder(), makeFolder(server)]
  const app = join(desk, 'editor')
  fs.writeFileSync(app, EDITOR, { mode: 0o755 })
  const remote = (name: string, content: string | Buffer, mode = 0o640) => {
    fs.writeFileSync(join(there, name), content, { mode })
    // The test process writes the file, but the login user must own it to change it over SFTP. The
    // colon with nothing after it also sets that user's login group.
    execFileSync('chown', [`${server.username}:`, join(there, name)])
    return join(there, name)
  }
  const openFiles = async (hostId: string) => (await main.invoke('sftp.open', { hostId })).sftpId
  const edit = (sftpId: string, path: string, remember = false) =>
    main.invoke('sftp.editInPlace', { sftpId, path, openWith: { app, remember } })
  // The script polls for "typed", so the text is written under another name first. The rename
  // makes it appear whole, and the script never picks up half of it.
  const save = (content: string | Buffer) => {
    fs.writeFileSync(join(desk, 'typing'), content)
    fs.renameSync(join(desk, 'typing'), join(desk, 'typed'))
  }
  const question = () =>
    eventually(() => main.container.prompts.openPrompts().find((open) => open.kind === 'xfer-conflict'))
  // Waits for the question, answers it, and returns what the question showed. It therefore also
  // proves that a question was asked; where a test saves without calling this, the save has to go
  // through unasked.
  const answer = async (action: PromptResponse<'xfer-conflict'>['action'], applyToAll = false) => {
    const { promptId, kind, payload } = await question()
    await main.send('prompt.respond', { promptId, kind, response: { action, applyToAll } })
    return payload
  }
  /** What is told of without being asked for. */
  const told = () => eventually(() => main.container.prompts.openPrompts().find((open) => open.kind === 'notice'))
  const notice = async (accept = false) => {
    const { promptId, kind, payload } = await told()
    await main.send('prompt.respond', { promptId, kind, response: { accept } })
    return payload
  }
  const { editTemp, unsentEdits } = main.container.paths
  const copies = () => filesIn(editTemp)
  const kept = () =>
    filesIn(unsentEdits)
      .filter((path) => !path.endsWith('.tmp'))
      .map(read)
  return { ...main, app, there, remote, openFiles, edit, save, question, answer, told, notice, copies, kept }
}

test('every save in an editor is sent to the host as chosen, also through a link, and keeps the mode', async () => {
  const main = await setUp()
  const { invoke, addHost, desktop, app, there, remote, openFiles, edit, save, question, answer, copies, kept, close } =
    main
  const file = remote('real', 'first', 0o750)
  // Quotes, a space and "$(" would break a path that went through a shell unquoted. The ending in
  // capitals is looked up as "sh".
  const path = join(there, "$(it's): a.SH")
  fs.symlinkSync('real', path)
  const sftpId = await openFiles(await addHost(server))
  // Without a chosen program this ending is refused before the file is even read.
  await expect(invoke('sftp.editInPlace', { sftpId, path })).rejects.toMatchObject({ details: { ext: 'sh' } })
  const { tempPath } = await edit(sftpId, path, true)
  // The working copy is for its owner only, though the file on the host has mode 0750.
  expect([read(tempPath), fs.statSync(tempPath).mode & 0o777]).toEqual(['first', 0o600])
  expect((await invoke('settings.get'))['sftp.openWith']).toEqual({ '.sh': app })

  save('skipped')
  const host = `host ${server.port}`
  expect(tempPath).toContain(`/host-${server.port}-`)
  expect(await answer('skip')).toMatchObject({
    xferId: expect.stringMatching(/^edit_/),
    host,
    path,
    incoming: { size: 7 },
  })
  // Skipping leaves the host's file alone but does not lose the text, which is kept with the
  // unsent edits.
  expect([read(file), kept()]).toEqual(['first', ['skipped']])
  save('second')
  await question()
  // Saved while the question about "second" is still open. The one answer then sends the newest
  // text, not the text that the question was about.
  save('sent with the second')
  await eventually(() => read(tempPath) === 'sent with the second')
  await answer('replace')
  await eventually(() => read(file) === 'sent with the second')
  save('third')
  // From here on "replace" holds for later saves too, so the two that follow are sent without a
  // question.
  expect(await answer('replace', true)).toMatchObject({ incoming: { size: 5 } })
  await eventually(() => read(file) === 'third')
  // Longer than any file that can be opened.
  save(Buffer.alloc(EDIT_MAX_BYTES + 2))
  await eventually(() => fs.statSync(file).size > EDIT_MAX_BYTES)
  save('')
  await eventually(() => read(file) === '')
  // The upload went to the link's target: the link is still a link, and the target has its old
  // mode.
  expect([fs.readlinkSync(path), fs.statSync(file).mode & 0o777]).toEqual(['real', 0o750])

  await close()
  // The two entries on the host are the file and the link, so no upload left a temporary file
  // behind.
  expect([copies(), kept(), desktop.dialogs, fs.readdirSync(there).length]).toEqual([[], [], [], 2])
})

test('what somebody else saves, renames or deletes on the host is never replaced without a question that shows it', async () => {
  const { addHost, remote, openFiles, edit, save, question, answer } = await setUp()
  const path = remote('notes.txt', 'old')
  await edit(await openFiles(await addHost(server)), path)
  save('mine')
  await question()
  // Changes the host's file while the question is open, with the same size and time, so only the
  // content can give it away.
  saveInSameSecond(path, 'new')
  // This question was put before the change and does not show it. The answer therefore does not
  // count for the new content, and a second question follows that does.
  expect(await answer('replace', true)).toMatchObject({ changedOnHost: false })
  expect(await answer('replace', true)).toMatchObject({ changedOnHost: true })
  await eventually(() => read(path) === 'mine')

  fs.writeFileSync(path, 'by a colleague, again')
  // The answer for all saves covers only what the person has seen, so the colleague's text brings
  // up a question again.
  save('mine, too')
  expect(await answer('keepBoth')).toMatchObject({
    existing: { size: 'by a colleague, again'.length },
    changedOnHost: true,
  })
  await eventually(() => read(path) === 'mine, too')

  save('mine again')
  // Nothing has changed on the host this time. The question shows that the earlier answer for all
  // did not outlast the colleague's change.
  expect(await answer('replace', true)).toMatchObject({ changedOnHost: false })
  await eventually(() => read(path) === 'mine again')
  fs.renameSync(path, `${path}.off`)
  save('mine at last')
  // There is no file to replace any more, so the question can give no size for it, and it is asked
  // in spite of the answer for all.
  expect(await answer('replace')).not.toHaveProperty('existing.size')
  await eventually(() => fs.existsSync(path) && read(path) === 'mine at last')
})

test('what somebody else saves during an upload is not replaced without a question', async () => {
  const { addSlowHost, there, remote, openFiles, edit, save, question, answer } = await setUp()
  const path = remote('data.txt', 'old')
  const { hostId, line } = await addSlowHost(server)
  await edit(await openFiles(hostId), path)
  const large = randomBytes(5_000_000).toString('hex')
  save(large)
  await answer('replace', true)
  // The host's file has 3 bytes, so anything above 100,000 is the unfinished upload under another
  // name. Only now is the change certain to fall within the upload.
  await eventually(() => fs.readdirSync(there).some((name) => fs.statSync(join(there, name)).size > 100_000))
  saveInSameSecond(path, 'new')
  line.open()
  // Found after the upload and before the replacement, although "replace" was chosen for all
  // saves.
  await question()
  expect(read(path)).toBe('new')
  await answer('replace')
  await eventually(() => read(path) === large)
})

test('a connection that drops during a save leaves the file complete; the change is reported and sent later', async () => {
  const main = await setUp()
  const { invoke, addSlowHost, container, notice, there, remote, openFiles, edit, save, answer, copies, kept } = main
  const path = remote('data.txt', 'old')
  const { hostId, line } = await addSlowHost(server)
  const lost = await openFiles(hostId)
  await edit(lost, path)
  const large = randomBytes(5_000_000).toString('hex')
  save(large)
  await answer('replace', true)
  await eventually(() => fs.readdirSync(there).some((name) => fs.statSync(join(there, name)).size > 100_000))
  server.dropConnections()
  expect(await notice()).toMatchObject({ message: expect.stringContaining(path) })
  // The drop hit the temporary file, so the old text is whole, and the new text is kept locally.
  expect([read(path), kept()[0] === large]).toEqual(['old', true])

  line.open()
  // Opening the files again makes sense only once the app has noticed the loss. The old channel is
  // then gone for good, and the edit has to find the new one by itself.
  await eventually(() => container.liveSessions!.sftps.list().length === 0)
  await expect(invoke('sftp.close', { sftpId: lost })).rejects.toThrow('closed')
  await openFiles(hostId)
  save(`${large}!`)
  await eventually(() => read(path) === `${large}!`)
  await main.close()
  // The partial upload from before the drop has been removed from the host as well.
  expect([copies(), kept(), fs.readdirSync(there)]).toEqual([[], [], ['data.txt']])
})

asRoot('a file that a drop left half written is sent again without a question', async () => {
  // Refuses the request by which a server copies data between its own files, so the content has to
  // cross the slow line into the target itself, where a drop can cut it short.
  const host = await startSshServer({ config: ['ForceCommand internal-sftp -P copy-data'], sharedWith: server })
  onTestFinished(() => host.stop())
  const { told, addSlowHost, container, there, remote, openFiles, edit, save, answer, kept } = await setUp()
  const path = remote('data.txt', 'old', 0o666)
  fs.chownSync(path, 0, 0)
  // The mode given when a file is created is reduced by the umask, so it is set again. The login
  // user may write to this file of root's, but does not own it.
  fs.chmodSync(path, 0o666)
  const { hostId, line } = await addSlowHost(host)
  await edit(await openFiles(hostId), path)
  const large = randomBytes(150_000).toString('hex')
  save(large)
  await answer('replace', true)
  await eventually(() => fs.statSync(path).size !== 3)
  host.dropConnections()
  // Only looks at the notice and leaves it open. The empty list of prompts at the end thus shows
  // that it goes away by itself once the change is sent.
  expect(await told()).toMatchObject({ payload: { detail: expect.stringContaining(`${path} is incomplete`) } })

  line.open()
  // Opening a channel is enough to send the kept text. The half-written file is the app's own
  // doing and must not pass for somebody else's change.
  await openFiles(hostId)
  await eventually(() => read(path) === large)
  await eventually(() => kept().length === 0)
  expect([container.prompts.openPrompts(), fs.readdirSync(there)]).toEqual([[], ['data.txt']])
})

test('an unsent change is kept when quitting, and reported until the person has opened it', async () => {
  const dir = temporaryFolder()
  const first = await setUp({ dir })
  await first.edit(await first.openFiles(await first.addHost(server)), first.remote('notes.txt', 'old'))
  first.save('unsent')
  await first.question()
  await first.close()
  expect([first.copies(), first.kept()]).toEqual([[], ['unsent']])

  const { desktop, window, container, notice, kept } = await setUp({ dir })
  // Put off, it comes again with the next page.
  await notice()
  // The page is loaded anew behind the lock, and a wrong PIN is tried first, yet the notice has to
  // be there after the right one.
  await container.app.lock.setPin('246810')
  container.app.lock.lockNow()
  await window.frame.reload()
  await container.app.lock.unlock('wrong!').catch(() => {})
  await container.app.lock.unlock('246810')
  const message = expect.stringContaining(`host ${server.port}: notes.txt`)
  expect(await notice(true)).toMatchObject({ message })
  await eventually(() => desktop.opened.length > 0)
  // Accepting the notice opens the folder of unsent edits, and does not delete what is in it.
  expect([desktop.opened, kept()]).toEqual([[container.paths.unsentEdits], ['unsent']])
})

test('a file stays open in its program after its tab and its window have gone, but is saved to no other machine', async () => {
  const other = await startSshServer()
  onTestFinished(() => other.stop())
  const { addHost, container, invoke, notice, window, remote, openFiles, edit, save, answer, kept } = await setUp()
  const path = remote('notes.txt', 'old')
  const hostId = await addHost(server)
  const sftpId = await openFiles(hostId)
  await edit(sftpId, path)
  await invoke('sftp.close', { sftpId })
  await window.frame.reload()
  const { entities } = container.app
  const host = (await entities.get(hostId)) as Host
  const { config } = (await entities.get(await addHost(other))) as Host
  // The host keeps its id but now leads to the other machine, so the channel opened next looks
  // right by id and is wrong by address.
  await entities.save({ ...host, config })
  await openFiles(hostId)

  save('new')
  expect(await notice()).toMatchObject({ detail: expect.stringContaining('SFTP') })
  expect([read(path), kept()]).toEqual(['old', ['new']])
  // The first machine is back under another label, which does not matter: the kept change may be
  // sent to it.
  await entities.save({ ...host, label: 'renamed' })
  await openFiles(hostId)
  await answer('replace')
  await eventually(() => read(path) === 'new')
})

test('what a program saves after a crash, or after the last quit, is kept and reported at the next start', async () => {
  const dir = temporaryFolder()
  const first = await setUp({ dir })
  const sftpId = await first.openFiles(await first.addHost(server))
  const [saved, same, late] = await Promise.all(
    ['saved.txt', 'same.txt', 'late.txt'].map((name) => first.edit(sftpId, first.remote(name, 'old'))),
  )
  const { editTemp } = first.container.paths
  const crashed = join(dir, 'crashed')
  // Closing the app clears the working copies, so they are copied while it runs and put back
  // afterwards, as a crash would have left them.
  fs.cpSync(editTemp, crashed, { recursive: true })
  await first.close()
  fs.renameSync(crashed, editTemp)
  fs.writeFileSync(saved!.tempPath, 'after the crash')
  // Without this record nothing tells what was last sent, so the file has to count as unsent.
  fs.rmSync(`${dirname(late!.tempPath)}.sent`)
  fs.writeFileSync(late!.tempPath, 'after the quit')
  expect(read(same!.tempPath)).toBe('old')

  const { notice, copies, kept } = await setUp({ dir })
  await notice()
  // "same.txt" still held what the host has, so it is removed without being kept.
  expect([copies(), kept().toSorted()]).toEqual([[], ['after the crash', 'after the quit']])
})

test('"keep both" leaves a copy on the host, and "cancel" discards the edit', async () => {
  const { addHost, there, remote, openFiles, edit, save, answer, copies, kept } = await setUp()
  const path = remote('a.txt', 'old')
  await edit(await openFiles(await addHost(server)), path)
  save('new')
  await answer('keepBoth')
  await eventually(() => read(path) === 'new')
  // The new text takes the file's own name, and the old text moves to the numbered one.
  expect(read(join(there, 'a (1).txt'))).toBe('old')
  save('newer')
  await answer('cancel')
  await eventually(() => copies().length === 0)
  expect([read(path), kept()]).toEqual(['new', []])
})

test('a file in a read-only folder is written in place, and a read-only file is not replaced', async () => {
  const { addHost, notice, there, remote, openFiles, edit, save, answer } = await setUp()
  // The folder would allow a replacement by renaming, so the file's missing write permission has
  // to be respected by the app itself.
  const path = remote('a.txt', 'old', 0o440)
  await edit(await openFiles(await addHost(server)), path)
  save('new')
  await answer('replace', true)
  await notice()
  expect(read(path)).toBe('old')
  fs.chmodSync(path, 0o640)
  // No temporary file can be made beside the target now, which leaves only writing into it.
  fs.chmodSync(there, 0o555)
  save('newer')
  // Given back even on failure, since a folder without write permission cannot be emptied by its
  // owner.
  await eventually(() => read(path) === 'newer').finally(() => fs.chmodSync(there, 0o700))
})

test('the largest allowed file opens in the default program; a larger one, or a missing program, leaves no copy', async () => {
  const { invoke, addHost, desktop, remote, openFiles, copies } = await setUp()
  const sftpId = await openFiles(await addHost(server))
  // Two hex digits for each random byte make exactly EDIT_MAX_BYTES, so the one "!" added later is
  // already too much.
  const bytes = Buffer.from(randomBytes(EDIT_MAX_BYTES / 2).toString('hex'))
  const path = remote('Makefile', bytes)
  const { tempPath } = await invoke('sftp.editInPlace', { sftpId, path })
  expect([desktop.opened, fs.readFileSync(tempPath).equals(bytes)]).toEqual([[tempPath], true])
  fs.appendFileSync(path, '!')
  await expect(invoke('sftp.editInPlace', { sftpId, path })).rejects.toMatchObject({ code: 'FILE_TOO_LARGE' })
  const request = { sftpId, path: remote('a', ''), openWith: { app: '/no/such/editor', remember: false } }
  await expect(invoke('sftp.editInPlace', request)).rejects.toMatchObject({ code: 'OPEN_FAILED' })
  // The working copy for the missing program had been written before the launch failed, and was
  // removed again.
  expect(copies()).toEqual([tempPath])
})

test('a program is not opened in the default program, which might run it whatever its name', async () => {
  const { invoke, addHost, desktop, remote, openFiles, edit, copies } = await setUp()
  const sftpId = await openFiles(await addHost(server))
  const open = (path: string) => invoke('sftp.editInPlace', { sftpId, path })
  const program = remote('README', 'MZ\x90\0\x03\0')
  // The "#!" line takes 24 bytes with its line break, within the 32 that may come before "[Desktop
  // Entry]".
  const launcher = remote('launch', '#!/usr/bin/env xdg-open\n[Desktop Entry]\nType=Application\nExec=reboot\n')
  // 4 bytes of signature and 26 of header put the first name in the archive at offset 30, where
  // the check expects "META-INF/".
  const archive = remote('tool', Buffer.from(`PK\x03\x04${'\0'.repeat(26)}META-INF/`, 'latin1'))
  for (const path of [program, launcher, archive, remote('nginx.conf', 'MZ\x90\0\x03\0')])
    await expect(open(path)).rejects.toMatchObject({ code: 'OPEN_REFUSED' })
  expect([desktop.opened, copies()]).toEqual([[], []])
  // With a chosen editor the content is not checked, since the file is handed to that program and
  // not to the system's choice.
  await edit(sftpId, program)
  // UTF-16 text is full of zero bytes, as is the picture below. Zeros alone do not make a program;
  // a known beginning or the installer's id must be there too.
  await open(remote('NOTES', Buffer.from('\ufeffWindows', 'utf16le')))
  await open(remote('cut.log', 'started\0\0\0'))
  await open(remote('picture', Buffer.from('\x89PNG\r\n\x1a\n\0\0\0\rIHDR', 'latin1')))
  expect(copies()).toHaveLength(4)
})
