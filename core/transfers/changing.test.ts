/*
 * Runs transfers and other file operations over SFTP, mostly while the files change under them.
 * The callback given to `startChangingServer` sees the type and path of a request and changes the
 * disk at a chosen one, such as the fifth read, so that a race does not depend on timing. The
 * tests share one core and one main server, but each works in fresh folders. They judge by the
 * reported outcome, by what is on the disk afterwards, or by both.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import { filesOf, startCore, startTransfer } from '../../test/core/core.ts'
import { startChangingServer } from '../../test/servers/changing-files.ts'
import { makeFolder, type SshServer, startSshServer } from '../../test/servers/sshd.ts'
import { Request } from '../sftp/packets.ts'

// What a host has answered may be different a moment later.

let core: CoreClient
let sshd: SshServer
beforeAll(async () => {
  ;[core, sshd] = await Promise.all([startCore(), startSshServer()])
})
afterAll(async () => {
  core.close()
  await sshd.stop()
})

test('a file that is cut off while it is copied does not replace the one from before', async () => {
  const [from, to] = [makeFolder(sshd), makeFolder(sshd)]
  writeFileSync(`${from}/log`, Buffer.alloc(5_000_000, 'new'))
  writeFileSync(`${to}/log`, 'old')
  let reads = 0
  const server = await startChangingServer(sshd, (type) => {
    // By the fifth read the copy is under way with a listed size of 5000000, which the source can
    // no longer supply.
    if (type === Request.READ && ++reads === 5) truncateSync(`${from}/log`, 0)
  })
  const { done } = await startTransfer(core, {
    src: { target: await filesOf(core, server), paths: [`${from}/log`] },
    dst: { target: { kind: 'local' }, dir: to },
    conflict: 'replace',
  })
  expect(await done).toMatchObject({
    status: 'failed',
    error: { message: expect.stringContaining('of 5000000 bytes') },
  })
  expect(readFileSync(`${to}/log`, 'utf8')).toBe('old')
})

test.each([
  ['rewritten', 'printf other | dd of=log conv=notrunc', true],
  ['continued', 'printf more >> log', false],
])('a file that is %s while it is copied is named only if the copy may be a mixture', async (_, script, isMixed) => {
  const [from, to] = [makeFolder(sshd), makeFolder(sshd)]
  writeFileSync(`${from}/log`, Buffer.alloc(5_000_000, 'new'))
  // An old date makes sure that the change shows. A file written and changed within the same
  // second could otherwise keep the same date in whole seconds.
  utimesSync(`${from}/log`, 1, 1)
  let reads = 0
  const server = await startChangingServer(sshd, (type) => {
    if (type === Request.READ && ++reads === 5) execFileSync('sh', ['-c', script], { cwd: from, stdio: 'ignore' })
  })
  const { done } = await startTransfer(core, {
    src: { target: await filesOf(core, server), paths: [`${from}/log`] },
    dst: { target: { kind: 'local' }, dir: to },
    conflict: 'replace',
  })
  const outcome = await done
  // `dd` with `notrunc` replaces the first five bytes and keeps the size, so the copy may hold old
  // and new parts. Appending leaves the first 5000000 bytes as they were, so the copy is a true
  // earlier version and `mixed` stays undefined.
  expect([outcome.status, outcome.mixed]).toEqual(['ok', isMixed ? [`${from}/log`] : undefined])
})

test('a file is copied from a host that tells nothing about open files', async () => {
  // `-P fstat` makes the server refuse to describe an open file. The copy then has no dates to
  // compare and must still succeed.
  const host = await startSshServer({ config: ['ForceCommand internal-sftp -P fstat'], sharedWith: sshd })
  onTestFinished(host.stop)
  const [from, to] = [makeFolder(sshd), makeFolder(sshd)]
  writeFileSync(`${from}/log`, Buffer.alloc(5_000_000, 'new'))
  const { done } = await startTransfer(core, {
    src: { target: await filesOf(core, host), paths: [`${from}/log`] },
    dst: { target: { kind: 'local' }, dir: to },
    conflict: 'replace',
  })
  expect(await done).toMatchObject({ status: 'ok' })
})

test('a link that somebody puts in place of an upload does not give away its target', async () => {
  const [from, to] = [makeFolder(sshd), makeFolder(sshd)]
  execFileSync('sh', ['-c', 'mkdir -m 755 site; touch site/page; chmod 644 site/page'], { cwd: from })
  execFileSync('sh', ['-c', 'mkdir -m 700 private; touch private/key; chmod 600 private/key'], { cwd: to })
  const replace = (path: string, target: string): void => {
    // The second check makes each swap happen once, as the original stays beside the link as
    // `.mine`.
    if (!existsSync(path) || existsSync(`${path}.mine`)) return
    renameSync(path, `${path}.mine`)
    symlinkSync(target, path)
  }
  const seen: string[] = []
  const server = await startChangingServer(sshd, (type, path) => {
    // Attributes can be changed by path, by open handle, or by the OpenSSH extension that does not
    // follow links. All three are watched, so the test holds whichever one the core picks.
    if (type !== Request.SETSTAT && type !== Request.FSETSTAT && path !== 'lsetstat@openssh.com') return
    const part = `${to}/site/${readdirSync(`${to}/site`).find((name) => name !== 'page')}`
    // The first change finds a link to the private key in place of the part file. A later one
    // finds the whole folder replaced by a link to the private folder.
    if (seen.push(path) === 1) replace(part, `${to}/private/key`)
    else replace(`${to}/site`, `${to}/private`)
  })
  const { done } = await startTransfer(core, {
    src: { target: { kind: 'local' }, paths: [`${from}/site`] },
    dst: { target: await filesOf(core, server), dir: to },
    conflict: 'replace',
    mark: '0123456789ab',
    preserveMode: true,
  })
  expect(await done).toMatchObject({ status: 'failed' })
  // With a single change seen, the folder would never have been swapped, and the modes below would
  // prove less.
  expect(seen.length).toBeGreaterThan(1)
  expect([`${to}/private`, `${to}/private/key`].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600])
})

test('a folder that somebody swaps while a file in it is written itself leads to no other file', async () => {
  const [from, to] = [makeFolder(sshd), makeFolder(sshd)]
  // Two links to the old file, so that no other takes its place.
  const script =
    'mkdir site private; printf old > site/page; ln site/page site/same; printf key > private/page; touch -d @1 private/page'
  // `old` and `key` are both three bytes long, so the size does not tell the two pages apart. The
  // date set to 1 does.
  execFileSync('sh', ['-c', script], { cwd: to })
  writeFileSync(`${from}/page`, 'new')
  let opened = 0
  const server = await startChangingServer(sshd, (type, path) => {
    // Only the first opening of the page triggers the swap, but each one is counted. The 1
    // expected at the end shows that the core did not try the path again.
    if (type !== Request.OPEN || path !== `${to}/site/page` || opened++ > 0) return
    renameSync(`${to}/site`, `${to}/mine`)
    symlinkSync(`${to}/private`, `${to}/site`)
  })
  const { done } = await startTransfer(core, {
    src: { target: { kind: 'local' }, paths: [`${from}/page`] },
    dst: { target: await filesOf(core, server), dir: `${to}/site` },
    conflict: 'replace',
  })
  expect(await done).toMatchObject({ status: 'failed', error: { kind: 'FILE_CHANGED' } })
  expect([opened, readFileSync(`${to}/private/page`, 'utf8')]).toEqual([1, 'key'])
})

test('a link that somebody puts into a tree whose permissions are changed does not give away its target', async () => {
  const folder = makeFolder(sshd)
  const script = 'mkdir -m 700 private tree; touch private/key tree/file; chmod 600 private/key'
  execFileSync('sh', ['-c', script], { cwd: folder })
  let changes = 0
  const server = await startChangingServer(sshd, (type, path) => {
    const isChange = type === Request.SETSTAT || path === 'lsetstat@openssh.com'
    // The first is that of the folder.
    if (!isChange || ++changes !== 2) return
    // The swap comes with the change meant for `file`, after the folder was listed, so the core
    // still takes the name for a plain file.
    renameSync(`${folder}/tree/file`, `${folder}/tree/mine`)
    symlinkSync(`${folder}/private/key`, `${folder}/tree/file`)
  })
  const request = { target: await filesOf(core, server), path: `${folder}/tree`, recursive: true, mode: 0o777 }
  // Success and failure are both accepted here. What counts is that the key keeps 600, as
  // following the link would have made it 777.
  await core.methods['fs.chmod'](request).catch(() => {})
  expect(statSync(`${folder}/private/key`).mode & 0o777).toBe(0o600)
})

test('a folder is deleted, whatever somebody else deletes in it meanwhile', async () => {
  const folder = makeFolder(sshd)
  execFileSync('sh', ['-c', 'mkdir -p tree/a/b tree/c; touch tree/a/b/file tree/file tree/other'], { cwd: folder })
  const server = await startChangingServer(sshd, (type, path) => {
    // One folder vanishes when it is about to be listed, and each file when its deletion is
    // requested. Finding nothing there must count as deleted.
    if (type === Request.OPENDIR && path.endsWith('/tree/c')) rmSync(path, { recursive: true })
    if (type === Request.REMOVE) rmSync(path)
  })
  await core.methods['fs.remove']({ target: await filesOf(core, server), path: `${folder}/tree`, recursive: true })
  expect(existsSync(`${folder}/tree`)).toBe(false)
})

test('the new content of a private file is private while it arrives', async () => {
  const [from, to] = [makeFolder(sshd), makeFolder(sshd)]
  writeFileSync(`${from}/key`, 'new', { mode: 0o644 })
  writeFileSync(`${to}/key`, 'old', { mode: 0o600 })
  const modes: number[] = []
  const server = await startChangingServer(sshd, (type) => {
    // Each write records the modes of everything in the folder: the old file and the part file.
    // Two entries of 600 therefore stand for a single write, during which the new content did not
    // have the 644 of its source.
    if (type === Request.WRITE) modes.push(...readdirSync(to).map((name) => statSync(`${to}/${name}`).mode & 0o777))
  })
  const { done } = await startTransfer(core, {
    src: { target: { kind: 'local' }, paths: [`${from}/key`] },
    dst: { target: await filesOf(core, server), dir: to },
    conflict: 'replace',
    mark: '0123456789ab',
  })
  expect([await done, modes]).toMatchObject([{ status: 'ok' }, [0o600, 0o600]])
})

test('a host cannot leave files that others here may change', async () => {
  const [from, to] = [makeFolder(sshd), makeFolder(sshd)]
  const script = 'mkdir dir; cd dir; touch open tool; chmod 666 open; chmod 4755 tool; chmod 777 .'
  execFileSync('sh', ['-c', script], { cwd: from })
  const { done } = await startTransfer(core, {
    src: { target: await filesOf(core, sshd), paths: [`${from}/dir`] },
    dst: { target: { kind: 'local' }, dir: to },
    conflict: 'replace',
    preserveMode: true,
  })
  expect(await done).toMatchObject({ status: 'ok' })
  // The mask includes the setuid, setgid and sticky bits, so that a setuid bit copied from `tool`
  // would show up.
  const modes = ['dir', 'dir/open', 'dir/tool'].map((name) => statSync(`${to}/${name}`).mode & 0o7777)
  // With a umask of 022 this expects 755, 644 and 755. With 002 the group keeps its write
  // permission: 775, 664 and 755.
  expect(modes).toEqual([0o777, 0o666, 0o755].map((mode) => mode & ~(process.umask() & 0o022)))
})
