/*
 * Runs the file requests against a real SSH server whose home folder lies on this machine, so that
 * tests can prepare and check files with shell lines on the server or directly on disk. One
 * server, one container and one host are shared; before each test the folder is emptied and a new
 * SFTP channel is opened, which is closed afterwards. The tests cover channels and their windows,
 * the trash, deletion, reading and writing text, and the installation of keys.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import type { Host } from '#core-model/hosts/hosts'
import { addTrustedHost, startContainer, type TestContainer } from '../../../test/main/container.ts'
import { keyIn } from '../../../test/profile/records.ts'
import { eventually, openRequest } from '../../../test/core/sessions.ts'
import { makeKey, runOn, type SshServer, startSshServer } from '../../../test/servers/sshd.ts'
import { asRoot } from '../../../test/system/as-root.ts'

const MIB = 1024 * 1024

let server: SshServer
let main: TestContainer
let host: Host
/** The server's home folder, with its keys. The account's real home is shared with other tests. */
let home: string
let sftpId: string
beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'velmarch-home-'))
  // A new temporary folder is closed to others, but the account that logs in may be another one
  // than that of the tests.
  chmodSync(home, 0o777)
  // Two key files, because tests delete and rewrite .ssh/authorized_keys: the login of the tests
  // stays in .first-key.
  const config = [`AuthorizedKeysFile ${home}/.ssh/authorized_keys ${home}/.first-key`]
  ;[server, main] = await Promise.all([startSshServer({ sftp: `internal-sftp -d ${home}`, config }), startContainer()])
  writeFileSync(join(home, '.first-key'), server.publicKey)
  host = await addTrustedHost(main, server)
})
beforeEach(async () => {
  shell('rm -rf ./* .ssh .velmarch-trash')
  ;({ sftpId } = await main.invoke('sftp.open', { hostId: host.id }))
  // Vitest runs the returned function after the test.
  return () => main.invoke('sftp.close', { sftpId })
})
afterAll(async () => {
  await Promise.all([main.close(), server.stop()])
  rmSync(home, { recursive: true })
})

const shell = (line: string) => runOn(server, `cd ${home} && ${line}`)
const entriesOf = async (path: string) =>
  (await main.invoke('fs.list', { target: { kind: 'sftp', sftpId }, path, showHidden: true })).entries.map((entry) => ({
    path: `${path}/${entry.name}`,
    ...entry,
  }))
const trashed = async () => (await main.invoke('sftp.trash.list', { sftpId })).items

test('files use the login of a terminal; closing a window closes its own channels, but not those of a session', async () => {
  const window = await main.openWindow()
  const { sessionId } = await main.invoke('session.open', openRequest({ hostId: host.id }))
  await main.until('session.state', ({ state }) => state === 'ready')
  // Counted once the terminal is ready; if the number stays the same, the later channels share its
  // login.
  const logins = server.accepted()
  expect(await window.invoke('sftp.open', { sessionId })).toMatchObject({ home })
  await window.invoke('sftp.open', { hostId: host.id, progressId: 'pane' })
  const kept = await window.invoke('session.openSftp', { sessionId })
  expect(server.accepted()).toBe(logins)

  const sessions = main.container.liveSessions!
  // Still being opened when the window closes: a channel that comes up too late must be closed as
  // well.
  const late = window.invoke('sftp.open', { sessionId })
  await new Promise(setImmediate)
  window.frame.close()
  await Promise.allSettled([late])
  await eventually(() => sessions.sftps.list().length === 2)
  // What is left is the channel of the main window and the one that belongs to the session.
  expect(sessions.sftps.list().map((channel) => channel.sftpId)).toEqual([sftpId, kept.sftpId])
  await main.invoke('sftp.close', kept)
  await main.invoke('session.close', { sessionId })
})

asRoot('where the home folder takes no trash, the window learns what it may offer to delete', async () => {
  // Others may no longer write here, so the server's account cannot create the trash.
  chmodSync(home, 0o755)
  onTestFinished(() => chmodSync(home, 0o777))
  const entry = { path: '/tmp/a', name: 'a', type: 'file', size: 0 } as const
  await expect(main.invoke('sftp.trash.move', { sftpId, entries: [entry] })).rejects.toMatchObject({
    code: 'TRASH_MOVE_FAILED',
    details: { path: '/tmp/a' },
  })
})

test('a file in the place of the trash leaves it to the person whether to delete', async () => {
  shell('touch .velmarch-trash a')
  onTestFinished(() => void shell('rm .velmarch-trash a'))
  const entry = { path: join(home, 'a'), name: 'a', type: 'file', size: 0 } as const
  const move = main.invoke('sftp.trash.move', { sftpId, entries: [entry] })
  await expect(move).rejects.toMatchObject({ code: 'TRASH_MOVE_FAILED', details: { path: entry.path } })
})

test('a long deletion reports its progress, and can be stopped', async () => {
  // So many files that the deletion is still running when the request to stop arrives.
  shell('mkdir many && cd many && seq 60000 | xargs touch')
  const target = { kind: 'sftp', sftpId } as const
  const removal = main.invoke('fs.remove', { target, path: join(home, 'many'), recursive: true, workId: 'w' })
  // The expectation is attached at once, so the rejection has a handler while the test waits for
  // progress.
  const isStopped = expect(removal).rejects.toMatchObject({ code: 'CANCELLED' })
  await main.until('fs.removing', ({ workId, removed }) => workId === 'w' && removed > 0)
  await main.invoke('files.stopRemoving', { workId: 'w' })
  await isStopped
  expect((await entriesOf(join(home, 'many'))).length).toBeGreaterThan(0)
})

test('saving a file keeps its mode, even through a link', async () => {
  shell('touch script secret && chmod 755 script && chmod 600 secret && ln -s secret link')
  // One character but two bytes in UTF-8, hence the size of 2.
  for (const name of ['script', 'link'])
    expect(await main.invoke('sftp.writeText', { sftpId, path: join(home, name), text: 'é' })).toEqual({ size: 2 })
  // The link must still be a link, and the text must have gone into the file behind it.
  expect(shell('stat -c "%a %s %F" script secret; readlink link')).toBe(
    '755 2 regular file\n600 2 regular file\nsecret\n',
  )
  // 524,289 characters of two bytes each are 1,048,578 bytes, two more than a megabyte: the limit
  // counts bytes, not characters.
  const tooLong = main.invoke('sftp.writeText', { sftpId, path: join(home, 'script'), text: 'é'.repeat(MIB / 2 + 1) })
  await expect(tooLong).rejects.toMatchObject({ code: 'FILE_TOO_LARGE' })
})

test('saving a file keeps the mark at its beginning, which the editor does not show', async () => {
  const path = join(home, 'profile.ps1')
  shell(`printf '\\357\\273\\277old\\r\\n' > profile.ps1`)
  // The old text is sent as the editor has it, without the three bytes of the mark, which must
  // still be in the file afterwards.
  await main.invoke('sftp.writeText', { sftpId, path, text: 'new\r\n', before: 'old\r\n' })
  expect(readFileSync(path, 'utf8')).toBe('\ufeffnew\r\n')
})

test('the editor opens only text of up to a megabyte', async () => {
  const path = join(home, 'file')
  const read = (bytes: Buffer) => {
    writeFileSync(path, bytes)
    return main.invoke('sftp.readText', { sftpId, path })
  }
  // Three bytes of mark and two of é: the size counts both, the text has just the letter.
  expect(await read(Buffer.from('\ufeffé'))).toMatchObject({ text: 'é', size: 5 })
  expect((await read(Buffer.alloc(MIB, 'a'))).size).toBe(MIB)
  await expect(read(Buffer.alloc(MIB + 1, 'a'))).rejects.toMatchObject({ code: 'FILE_TOO_LARGE' })
  // In Latin-1 é is the single byte E9, which is not complete UTF-8.
  await expect(read(Buffer.from('é', 'latin1'))).rejects.toThrow('not UTF-8')
  // A zero byte is valid UTF-8, so it is refused for another reason.
  await expect(read(Buffer.from('a\0'))).rejects.toThrow('binary')
})

test('files with unusual names are moved to the trash and restored unchanged', async () => {
  // Nine names, among them an option, shell syntax, a line break, a byte that is not UTF-8 and the
  // name of the trash's own metadata file. String.raw leaves the backslashes to the shell.
  const names = String.raw`-rf 'a b' '$(touch hit)' "it's" '*' $'line\nend' $'caf\xe9' 'back\slash' .velmarch-trash.json`
  shell(`mkdir -p old/deep/tree && cd old/deep && for name in ${names} tree/leaf; do echo "$name" > "./$name"; done`)
  shell('ln -s nowhere old/deep/link')
  // %i is the inode: if it is the same afterwards, the items were moved and not copied.
  const picture = () => shell(`find old/deep -mindepth 1 -printf '%p %y %m %i %s\\n' | LC_ALL=C sort`)
  const before = picture()
  const entries = await entriesOf(join(home, 'old/deep'))
  // Nine files, the folder tree and the link make 11; the leaf goes along inside its folder.
  expect(await main.invoke('sftp.trash.move', { sftpId, entries })).toEqual({ moved: 11 })
  // rmdir fails on a folder that still has something in it, and with both folders gone the restore
  // has to make them again. uniq leaves a single line only if the trash and the folders in it all
  // have mode 700.
  expect(shell('rmdir old/deep old && stat -c %a .velmarch-trash .velmarch-trash/* | uniq')).toBe('700\n')

  for (const item of await trashed()) await main.invoke('sftp.trash.restore', { sftpId, item })
  expect(picture()).toBe(before)
  expect(shell('ls -A .velmarch-trash')).toBe('')
})

test('a name that was taken meanwhile is not overwritten', async () => {
  shell('mkdir -p in/logs.old && echo first > in/notes.txt && touch in/.rc')
  await main.invoke('sftp.trash.move', { sftpId, entries: await entriesOf(join(home, 'in')) })
  // Takes the old names again, and for notes.txt the first substitute too, so the restore has to
  // go on to number 2.
  shell('mkdir in/logs.old && touch in/notes.txt "in/notes (restored).txt" in/.rc')
  for (const item of await trashed()) await main.invoke('sftp.trash.restore', { sftpId, item })
  // The addition goes before the extension of a file, but to the end for a folder and for a name
  // whose only dot is its first character.
  expect(shell('cd in && cat "notes (restored 2).txt" && ls -d "logs.old (restored)" ".rc (restored)"')).toMatch(
    /^first/,
  )
})

test('a move stops at the first item that cannot be moved, and the trash cannot be moved into itself', async () => {
  const move = (...names: string[]) => {
    const entries = names.map((name) => ({ path: join(home, name), name, type: 'file', size: 0 }) as const)
    return main.invoke('sftp.trash.move', { sftpId, entries })
  }
  // Moving nothing must not even create the trash, which the listing below would show.
  await move()
  expect([await trashed(), shell('touch a c; ls -A')]).toEqual([[], '.first-key\na\nc\n'])
  // There is no b: by then a has been moved, and c is not tried any more.
  await expect(move('a', 'b', 'c')).rejects.toMatchObject({ code: 'TRASH_MOVE_FAILED', details: { path: `${home}/b` } })
  expect(shell('ls; ls .velmarch-trash | wc -l')).toBe('c\n1\n')
  await expect(move('.velmarch-trash')).rejects.toThrow('it is in the trash already')
})

asRoot("deleting as administrator leaves the trash to the home's owner", async () => {
  const [own, app] = await Promise.all([startSshServer({ sudo: 'NOPASSWD: ALL' }), startContainer()])
  onTestFinished(() => app.close().finally(own.stop))
  const { id: hostId } = await addTrustedHost(app, own)
  runOn(own, 'touch first second')
  // The administrator goes first and finds no trash yet; if the new one did not belong to the
  // owner of the home, the second move would fail.
  for (const [name, asRoot] of [
    ['first', true],
    ['second', false],
  ] as const) {
    const channel = await app.invoke('sftp.open', { hostId, asRoot })
    const entries = [{ path: join(channel.home, name), name, type: 'file', size: 0 } as const]
    await app.invoke('sftp.trash.move', { sftpId: channel.sftpId, entries })
    // The list must hold this one item, so what the administrator deleted is not in the owner's
    // list.
    expect((await app.invoke('sftp.trash.list', { sftpId: channel.sftpId })).items).toMatchObject([{ name }])
  }
})

test('a trashed item with missing or forged metadata is listed from its folder', async () => {
  shell('mkdir -p .velmarch-trash/{lost,lying,empty} && cd .velmarch-trash && touch lost/a lying/b stray')
  const lie = JSON.stringify({ name: '../../.first-key', originalPath: '/tmp/key' })
  writeFileSync(join(home, '.velmarch-trash/lying/.velmarch-trash.json'), lie)
  const items = await trashed()
  // The names come from what lies in the folders, and nothing of the forged metadata is used. The
  // empty folder and the stray file are not listed.
  expect(items).toMatchObject(['a', 'b'].map((name) => ({ name, originalPath: null, deletedAt: null })))
  const item = items[0]!
  await expect(main.invoke('sftp.trash.restore', { sftpId, item })).rejects.toThrow('It is not known where a was')
  // Through this link the trash has another path, which must be recognized too, even for a folder
  // that does not exist yet.
  shell('ln -s .velmarch-trash bin')
  for (const dir of ['.velmarch-trash/lost', 'bin/lost', 'bin/lost/new']) {
    const restoring = main.invoke('sftp.trash.restore', { sftpId, item, dir: join(home, dir) })
    await expect(restoring).rejects.toThrow('Items cannot be restored into the trash')
  }
  expect(await main.invoke('sftp.trash.restore', { sftpId, item, dir: home })).toEqual({ path: join(home, 'a') })
  expect(await main.invoke('sftp.trash.empty', { sftpId })).toEqual({ count: 1 })
  expect(await trashed()).toEqual([])
})

test('an installed key can log in, and existing lines of the file are kept', async () => {
  const { entities, vaults } = main.container.app
  const file = join(home, '.ssh/authorized_keys')
  const install = async (publicKey: string) => {
    const { id: keyId } = await entities.save(keyIn(await vaults.personal(), { publicKey }))
    return main.invoke('keys.installOnHost', { keyId, hostId: host.id })
  }
  const line = readFileSync(`${makeKey(join(server.folder, 'new'))}.pub`, 'utf8').trim()
  // The new key must fail at first, or the login after the installation would prove nothing.
  expect(() => runOn(server, 'true', 'new')).toThrow()
  // The extra spaces and the second line must not reach the file.
  const padded = `${line.replace(' ', '   ')}\nssh-rsa second line`
  expect(await install(padded)).toEqual({ outcome: 'added', createdDir: true, createdFile: true })
  expect(runOn(server, 'echo in', 'new')).toBe('in\n')
  expect([join(home, '.ssh'), file].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600])
  expect(readFileSync(file, 'utf8')).toBe(`${line}\n`)

  // The same key counts as present despite options before it, another comment and a Windows line
  // end.
  writeFileSync(file, `from="10.0.0.1" ${line} of old\r\n`)
  expect((await install(line)).outcome).toBe('present')
  // A commented line is no installed key. It also lacks a line break at its end, so one must be
  // added or the new key would become part of the comment.
  writeFileSync(file, `# ${line}`)
  expect(await install(line)).toEqual({ outcome: 'added', createdDir: false, createdFile: false })
  expect(readFileSync(file, 'utf8')).toBe(`# ${line}\n${line}\n`)

  await expect(install(' ')).rejects.toThrow('no public half')
  // Options before a key would take effect on the server, so a line that has them is refused.
  await expect(install(`command="id" ${line}`)).rejects.toThrow('not a plain OpenSSH public key line')
  writeFileSync(file, Buffer.alloc(MIB + 1, '#'))
  await expect(install(line)).rejects.toThrow('larger than 1 MiB')
})
