/*
 * Drives the file methods of a running core against a real folder and checks the outcome on disk.
 * The large block runs once for each of three kinds of target: this computer, a server with SFTP
 * and one without. All three see the same folder, so a test can prepare it with a shell script,
 * call the core, and then look at the files directly. The core and both servers are shared by all
 * tests and live until the end, while the folder is new for each test.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import type { FsTarget } from '#rpc/types'
import { filesOf, startCore } from '../../test/core/core.ts'
import { makeFolder, type SshServer, startSshServer, WITHOUT_SFTP } from '../../test/servers/sshd.ts'
import { asRoot } from '../../test/system/as-root.ts'
import { pathBytes, pathText } from './names.ts'

let core: CoreClient
let server: SshServer
let router: SshServer
let folder: string
beforeAll(async () => {
  ;[core, server] = await Promise.all([startCore(), startSshServer()])
  // Needs the running first server as `sharedWith`, so it cannot join the `Promise.all` above.
  router = await startSshServer({ ...WITHOUT_SFTP, sharedWith: server })
})
// A new folder each time lets tests compare whole listings and use names such as `file` again.
beforeEach(() => void (folder = makeFolder(server)))
afterAll(async () => {
  core.close()
  await Promise.all([server.stop(), router.stop()])
})

/**
 * The umask fixes the modes that tests count on: 644 for new files and 755 for folders. With `-e`,
 * a failing command ends the script and makes `execFileSync` throw. The last step gives everything
 * to the server's account, as the core may act under it. `-h` changes links themselves, not what
 * they lead to.
 */
const prepare = (script: string): void =>
  void execFileSync('sh', ['-ec', `umask 022; ${script}; chown -hR ${server.username}: .`], { cwd: folder })
/**
 * Follows links, and drops the file type: 0o100644 becomes "644".
 */
const modesOf = (...names: string[]): string[] =>
  names.map((name) => (statSync(`${folder}/${name}`).mode & 0o7777).toString(8))
const fails = (asked: Promise<unknown>, code: string): Promise<void> => expect(asked).rejects.toMatchObject({ code })

describe.each(['local', 'sftp', 'scp'])('%s', (kind) => {
  let target: FsTarget
  // Done in a hook because the body of `describe` runs while tests are collected, before the core
  // and the servers have started.
  beforeAll(
    async () => void (target = kind === 'local' ? { kind } : await filesOf(core, kind === 'sftp' ? server : router)),
  )
  // Joins the text without resolving it, so that `dir/../` or a slash at the end reaches the core
  // as written.
  const at = (name: string): { target: FsTarget; path: string } => ({ target, path: `${folder}/${name}` })

  test('a listing describes each entry', async () => {
    prepare(`mkdir dir; printf abc > file; touch -d @1700000000 file; touch .dot; mkfifo pipe
      ln -s dir to-dir; ln -s file to-file; ln -s gone broken; ln -s round about; ln -s about round`)
    // An absolute path is resolved before it is listed, so `dir/../` comes back as the folder
    // itself, without the slash. `.dot` is left out below, since hidden entries must be asked for.
    const { path, entries } = await core.methods['fs.list'](at('dir/../'))
    expect(path).toBe(folder)
    // For a link, this takes what it ends at. `broken` leads to a name that cannot be read as a
    // link or found. `about` leads to `round` and back to `about`, which was passed already, hence
    // a loop.
    expect(Object.fromEntries(entries.map((entry) => [entry.name, entry.linkTargetType ?? entry.type]))).toEqual({
      dir: 'dir',
      file: 'file',
      pipe: 'other',
      'to-dir': 'dir',
      'to-file': 'file',
      broken: 'broken',
      about: 'loop',
      round: 'loop',
    })
    const file = { type: 'file', size: 3, mode: 0o100644, mtime: 1_700_000_000_000, hidden: false }
    expect((await core.methods['fs.stat']({ ...at('to-file'), follow: true })).entry).toMatchObject(file)
    expect((await core.methods['fs.stat'](at('to-file'))).entry).toMatchObject({ type: 'symlink', linkTarget: 'file' })
    const all = await core.methods['fs.list']({ ...at(''), showHidden: true })
    expect(all.entries.filter(({ hidden }) => hidden)).toMatchObject([{ name: '.dot' }])
    await fails(core.methods['fs.stat'](at('gone')), 'SFTP_NO_SUCH_FILE')
    // Nobody writes to this pipe, so opening it would hang. It has to be refused by its type
    // first.
    await fails(core.methods['fs.readFile'](at('pipe')), 'SFTP_FAILURE')
  })

  test('no name is read as a command or an option', async () => {
    const names = ['-rf', "it's $(touch made) `x` \\!", 'two\nlines\n', '*', '..x']
    // Each file holds its own name, so its size must equal the length of the name: 3 for `-rf`.
    for (const name of names) await core.methods['fs.writeFile']({ ...at(name), data: btoa(name), overwrite: false })
    const { entries } = await core.methods['fs.list']({ ...at(''), showHidden: true })
    expect(entries.map(({ name, size }) => [name, size])).toEqual(
      expect.arrayContaining(names.map((name) => [name, name.length])),
    )
    // The check above tolerates further entries. This one does not: had a shell run `touch made`,
    // there would be a file called `made`.
    expect(readdirSync(folder).toSorted()).toEqual(names.toSorted())
  })

  test('a name that is not UTF-8 leads back to its file', async () => {
    prepare(`printf latin > "$(printf 'caf\\351')"`)
    const { entries } = await core.methods['fs.list'](at(''))
    expect(entries).toMatchObject([{ name: 'caf\\xe9', nameB64: 'Y2Fm6Q==' }])
    // The shown name is only a readable form and would not find the file. The entry's `path` keeps
    // the odd byte in a form that `pathBytes` can turn back.
    expect(await core.methods['fs.readFile']({ target, path: entries[0]!.path! })).toMatchObject({
      data: btoa('latin'),
    })
  })

  test('a long listing is complete, however long its path is', async () => {
    // 12 folders of 251 characters make 3012, within the 4096 that Linux allows for a path. Were
    // the path repeated for each of the 3000 entries, it would add some 9 MB.
    const deep = `${'n'.repeat(250)}/`.repeat(12)
    prepare(`mkdir -p ${deep}; (cd ${deep}; seq 3000 | xargs touch)`)
    expect((await core.methods['fs.list'](at(deep))).entries).toHaveLength(3000)
  })

  // By commands, following the links would take minutes.
  test.skipIf(kind === 'scp')('a listing that is too long for a message fails with that reason', async () => {
    // Each target has 3000 characters and counts with 120 more for its entry, so 3000 links exceed
    // 9.3 million, above the limit of 8 million. Links are added up after the folder has been
    // read, so the error can give the full count.
    for (let name = 0; name < 3000; name++) symlinkSync('gone/'.repeat(600), `${folder}/${name}`)
    await expect(core.methods['fs.list'](at(''))).rejects.toThrow('holds 3000 entries')
  })

  test('files are written, added to and read in pieces', async () => {
    const bytes = randomBytes(7_000_000)
    const write = (data: Buffer, how: { overwrite: boolean; append?: boolean; mode?: number }): Promise<unknown> =>
      core.methods['fs.writeFile']({ ...at('file'), data: data.toString('base64'), ...how })
    // Appending creates the file if it is missing, and takes precedence over `overwrite: false`.
    await write(bytes.subarray(0, 4e6), { overwrite: false, append: true, mode: 0o666 })
    await write(bytes.subarray(4e6), { overwrite: false, append: true })
    await fails(write(Buffer.of(1), { overwrite: false }), 'SFTP_EXISTS')
    expect(modesOf('file')).toEqual(['666'])
    // The first read is cut to the 6,000,000 bytes allowed at once, and the second fetches the
    // rest. The next two end exactly at the end of the file, which must not count as truncated. At
    // or beyond the end, a read returns nothing and does not fail.
    for (const [offset, maxBytes, length, truncated] of [
      [0, 20e6, 6e6, true],
      [6e6, 20e6, 1e6, false],
      [7e6 - 4096, 4097, 4096, false],
      [7e6 - 4096, 4096, 4096, false],
      [5, 4097, 4097, true],
      [7e6, 1, 0, false],
      [8e6, 1, 0, false],
    ] as const) {
      const read = await core.methods['fs.readFile']({ ...at('file'), offset, maxBytes })
      const isRight = Buffer.from(read.data, 'base64').equals(bytes.subarray(offset, offset + length))
      // The offset is compared only so that a failure shows which row it belongs to.
      expect([offset, isRight, read.truncated]).toEqual([offset, true, truncated])
    }
    await write(Buffer.from('short'), { overwrite: true, mode: 0o600 })
    expect([readFileSync(`${folder}/file`, 'utf8'), ...modesOf('file')]).toEqual(['short', '600'])
    // This looks like a regular file, but reading it fails. The error must arrive, not empty
    // content.
    await fails(core.methods['fs.readFile']({ target, path: '/sys/class/net/lo/speed' }), 'SFTP_FAILURE')
    const { data } = await core.methods['fs.readFile']({ target, path: '/proc/version' })
    expect(atob(data)).toBe(readFileSync('/proc/version', 'latin1'))
  })

  test('nothing is replaced unless requested', async () => {
    prepare('echo a > a; echo b > b; mkdir dir empty')
    const move = { target, from: `${folder}/a`, to: `${folder}/b` }
    await fails(core.methods['fs.rename'](move), 'SFTP_EXISTS')
    await expect(core.methods['fs.rename'](move)).rejects.toMatchObject({ details: { path: move.to } })
    // A plain rename on Linux would let a folder take the place of an empty one, so this needs a
    // refusal of its own.
    await fails(core.methods['fs.rename']({ target, from: `${folder}/dir`, to: `${folder}/empty` }), 'SFTP_EXISTS')
    await fails(core.methods['fs.mkdir'](at('a')), 'SFTP_EXISTS')
    await fails(core.methods['fs.symlink']({ target, linkPath: move.to, targetPath: 'a' }), 'SFTP_EXISTS')
    await fails(core.methods['fs.mkdir'](at('no/parent')), 'SFTP_NO_SUCH_FILE')
    const tooLong = { details: { variant: 'ENAMETOOLONG' } }
    // The limit of 255 counts bytes: 128 characters of two bytes each make 256.
    await expect(core.methods['fs.mkdir'](at('é'.repeat(128)))).rejects.toMatchObject(tooLong)
    await core.methods['fs.rename']({ ...move, overwrite: true })
    await core.methods['fs.symlink']({ target, linkPath: move.from, targetPath: 'b' })
    await core.methods['fs.mkdir']({ ...at('open'), mode: 0o777 })
    // `a` is now a link to `b`, which holds what was in `a` before.
    expect([readFileSync(move.from, 'utf8'), ...modesOf('open')]).toEqual(['a\n', '777'])
    expect(await core.methods['fs.realpath'](at('a'))).toEqual({ path: move.to })
  })

  test('removing follows no link', async () => {
    prepare('mkdir -p tree/sub kept; touch tree/sub/file kept/file; ln -s ../kept tree/link; ln -s kept link')
    await fails(core.methods['fs.remove']({ ...at('tree'), recursive: false }), 'SFTP_NOT_EMPTY')
    await fails(core.methods['fs.remove']({ ...at('tree/..'), recursive: true }), 'SFTP_FAILURE')
    // The file, `sub`, the link and `tree` itself make 4. What is behind the link is neither
    // counted nor touched.
    expect(await core.methods['fs.remove']({ ...at('tree'), recursive: true })).toEqual({ removed: 4 })
    // With the slash, the path would usually mean the folder behind the link. Only the link may
    // go.
    expect(await core.methods['fs.remove']({ ...at('link/'), recursive: true })).toEqual({ removed: 1 })
    expect([readdirSync(folder), existsSync(`${folder}/kept/file`)]).toEqual([['kept'], true])
  })

  asRoot('bits and owners change in a tree, and not behind its links', async () => {
    prepare('mkdir -p tree/sub; touch tree/sub/file outside; chmod 600 tree/sub/file; ln -s ../outside tree/link')
    const modes = (): string[] => modesOf('tree/sub', 'tree/sub/file', 'outside')
    const tree = { ...at('tree'), recursive: true }
    // The mask limits the change to the execute bits: 600 becomes 711, while 755 stays. The count
    // covers `tree`, `sub` and the file, even where the mode was right already, but not the link.
    expect(await core.methods['fs.chmod']({ ...tree, mode: 0o755, mask: 0o111 })).toEqual({ changed: 3 })
    expect(modes()).toEqual(['755', '711', '644'])
    // An ordinary account cannot enter a folder of mode 0. So bits must be taken from inner
    // folders first, and given back to outer ones first in the next call.
    expect(await core.methods['fs.chmod']({ ...tree, mode: 0, only: 'dirs' })).toEqual({ changed: 2 })
    expect(await core.methods['fs.chmod']({ ...tree, mode: 0o750 })).toEqual({ changed: 3 })
    expect(await core.methods['fs.chmod']({ ...tree, mode: 0o640, only: 'files' })).toEqual({ changed: 1 })
    expect(modes()).toEqual(['750', '640', '644'])
    const { uid, gid } = statSync(folder)
    expect(await core.methods['fs.chown']({ ...tree, gid })).toEqual({ changed: 3 })
    expect(statSync(`${folder}/tree/sub/file`)).toMatchObject({ uid, gid })
  })
})

test('any bytes in a path survive the conversion to text and back', () => {
  for (const hex of ['', 'c3a9', 'e9', 'f09f9280ff', 'eda080', 'c3', '80f09f92', 'efbbbf41']) {
    // Names travel in JSON messages, so the text has to survive that as well.
    const text = JSON.parse(JSON.stringify(pathText(Buffer.from(hex, 'hex')))) as string
    expect(pathBytes(text).toString('hex')).toBe(hex)
  }
})

test('a host without `stat` returns the same listing as one with it', async () => {
  const programs = makeFolder(server)
  // 127 is what a shell returns for a command that it cannot find.
  writeFileSync(`${programs}/stat`, '#!/bin/sh\nexit 127\n', { mode: 0o755 })
  // Puts the fake `stat` first in the search path. This relies on `echo Welcome` being in the
  // configuration: without it, nothing is replaced and both hosts would work alike.
  const config = WITHOUT_SFTP.config!.map((line) => line.replace('echo Welcome', `PATH=${programs}:$PATH`))
  const small = await startSshServer({ ...WITHOUT_SFTP, sharedWith: server, config })
  onTestFinished(small.stop)
  // The second name has spaces, numbers and a line break, which could be mistaken for columns or
  // lines of a listing. The dot at its end protects the line break, since `$(...)` strips those at
  // the end.
  prepare(`mkdir .dir; printf abc > -f; chmod 4750 ./-f; touch "$(printf 'a 1 2 3 4 \\351\\n.')"`)
  const listOn = async (host: SshServer) =>
    (await core.methods['fs.list']({ target: await filesOf(core, host), path: folder, showHidden: true })).entries
  const entries = await listOn(small)
  // Without this, two empty lists would pass as equal.
  expect(entries).toHaveLength(3)
  expect(await listOn(router)).toEqual(entries)
})
