/*
 * Runs file transfers end to end against a real core process and real SSH servers, and checks the
 * outcome on disk. The core and one shared server start once, while a new source folder and a new
 * destination folder are made before each test. A typical test fills both with shell scripts,
 * sends a request through RPC, answers conflict questions through a reverse handler, and compares
 * the folders with what it expects. The hosts use folders of this same machine, so a test can read
 * with plain file calls what went over SSH. Slow lines, dropped connections and small disks stop
 * copies midway, and a second attempt then has to finish them. The last test needs no server, as
 * it feeds simulated timings to `Pace`.
 */
import { execFileSync, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { createInterface } from 'node:readline'
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import type { Params, Result } from '#rpc/methods'
import type { FsTarget } from '#rpc/types'
import { connectTo, filesOf, readStream, startCore, startTransfer } from '../../test/core/core.ts'
import { startFarLine, startSlowLine } from '../../test/servers/servers.ts'
import { asRoot } from '../../test/system/as-root.ts'
import { homeOf, makeFolder, type SshServer, startSshServer, WITHOUT_SFTP } from '../../test/servers/sshd.ts'
import { localFiles } from '../files/local.ts'
import { Pace } from './pace.ts'
import { partPath } from './begun.ts'

const LOCAL = { kind: 'local' } as const
/**
 * Random bytes do not repeat, so a chunk that is lost, doubled or put in the wrong place shows up
 * when the copy is compared with this buffer.
 */
const LARGE = randomBytes(24_000_000)
/**
 * Goes into each request unless a test overrides it, and appears in the names of part files. That
 * is how `begunIn` finds them and how `xfer.discard` is told which ones to delete.
 */
const MARK = '0123456789ab'
type Request = Params<'xfer.start'>

let core: CoreClient
let server: SshServer
let remote: FsTarget
let from: string
let to: string
// `RekeyLimit 2M` makes the SSH connection agree on new keys about every 2 MB, so one copy of the
// 24 MB buffer passes through several key exchanges.
beforeAll(async () => {
  ;[core, server] = await Promise.all([startCore(), startSshServer({ config: ['RekeyLimit 2M'] })])
  remote = await filesOf(core, server)
})
// Hooks of inner `describe` blocks run after this one, so they can already write into the new
// folders. A test may also change `to`, since the next test gets another one.
beforeEach(() => void ([from, to] = [makeFolder(server), makeFolder(server)]))
afterAll(async () => {
  core.close()
  await server.stop()
})

/**
 * Runs a script in a folder and then gives everything there, the folder itself included, one fixed
 * date and the login as owner. `-h` makes both commands act on links instead of their targets.
 * Because the dates are set last, whatever a test writes afterwards counts as newer, and
 * `prepare(to, 'true')` does nothing but reset dates and owners.
 */
const prepare = (cwd: string, script: string): void =>
  void execFileSync(
    'sh',
    ['-ec', `umask 022; ${script}; find . -exec touch -hd @1600000000 {} +; chown -hR ${server.username}: .`],
    { cwd },
  )
/**
 * Names are taken relative to `from`. `more` is spread last, so it can replace a whole `src` or
 * `dst`, which is why some tests pass an empty list of names together with their own `src`. `mark:
 * undefined` takes the shared mark out again.
 */
const request = (src: FsTarget, dst: FsTarget, names: string[], more?: Partial<Request>): Request => ({
  src: { target: src, paths: names.map((name) => `${from}/${name}`) },
  dst: { target: dst, dir: to },
  conflict: 'ask',
  mark: MARK,
  ...more,
})
/** The part file of a source, whose date is that of `prepare`. */
const partOf = (name: string): string => {
  // The source has to exist by now, because its size is read here, and `prepare` must have dated
  // it, because the date is assumed rather than read. Tests therefore fill `from` before they use
  // this in a script for `to`.
  const path = `${from}/${name}`
  const facts = { size: statSync(path).size, mtime: 1_600_000_000_000, mode: 0 }
  return partPath(localFiles, `${to}/${name}`, MARK, { from: path, facts })
}
const begunIn = (folder: string): string[] => readdirSync(folder).filter((name) => name.includes(`.${MARK}.`))
/**
 * Waits for the end of the transfer, not just its start. A transfer that fails still resolves,
 * with the failure in `status` and `error`, so tests inspect the result instead of catching.
 */
const upload = async (names: string[], more?: Partial<Request>): Promise<Params<'xfer.done'>> =>
  (await startTransfer(core, request(LOCAL, remote, names, more))).done
/**
 * Reads each entry as a file and follows links, so it throws if the folder holds another folder.
 */
const contents = (folder: string): Record<string, string> =>
  Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(`${folder}/${name}`, 'utf8')]))
/** Type, permissions, date, link target and checksum of everything in a folder. */
const survey = (cwd: string): string => {
  // Pipes are left out because a copy skips them, and links show no date. Folders do show theirs,
  // so adding or replacing an entry in one changes the survey. The final `sort` removes the order
  // in which `find` met the entries.
  const look = "find . -mindepth 1 ! -type p -printf '%p %y %m %l ' \\( -type l -o -printf %T@ \\) -printf '\\n'"
  // Decoding as latin1 maps each byte to one character, so names that are not valid UTF-8 stay
  // distinguishable. As UTF-8, different invalid bytes would all turn into the same replacement
  // character.
  return execFileSync('sh', ['-c', `${look} -type f -exec cksum {} + | sort`], { cwd, encoding: 'latin1' })
}

test.each([
  ['up', 'local', 'sftp'],
  ['down', 'sftp', 'local'],
  ['from host to host', 'sftp', 'sftp'],
  ['on this computer', 'local', 'local'],
])('a tree is copied %s', async (_, ...kinds) => {
  // Each `sftp` end calls `filesOf` for itself, so a copy from host to host gets two targets even
  // though both lead to the same server.
  const [src, dst] = await Promise.all(kinds.map(async (kind) => (kind === 'local' ? LOCAL : filesOf(core, server))))
  // The apostrophe in the name would end a quoted string in any shell command that did not escape
  // it. The odd size makes the last chunk an incomplete one.
  writeFileSync(`${from}/large's`, LARGE.subarray(0, 5_000_001))
  // File `n` is padded to 9n bytes, so sizes run from 9 to 900. The folder `sub` ends up with mode
  // 550, so a copy has to fill it before it takes the write permission away. The byte 351 (octal)
  // makes a name that is not valid UTF-8, and `sub/up` is a link that would lead in circles if
  // followed.
  prepare(
    from,
    `mkdir -p tree/empty tree/sub; cd tree; for n in $(seq 100); do printf %$((9 * n))s $n > sub/$n; done; touch nothing
    echo latin > "$(printf 'caf\\351')"; ln -s .. sub/up; mkfifo pipe; chmod 751 sub/1; chmod 550 sub; cd ..`,
  )
  // Neither of these two folders exists, so the copy has to create them.
  to += '/not/there'
  const options = { preserveMode: true, verify: true }
  const { done } = await startTransfer(core, request(src!, dst!, ['tree/', "large's"], options))
  // The one skipped entry is the pipe, which `survey` ignores on both sides.
  expect(await done).toMatchObject({ status: 'ok', skipped: 1, verified: 'sha256' })
  expect(survey(to)).toBe(survey(from))
})

// The first column is either a fixed policy or the list of answers to give, in order. A list is
// expected to be used up exactly: with `applyToAll` one answer must serve both files, and after
// `cancel` there must be no second question.
test.each<[Request['conflict'] | Result<'xfer.conflict'>[], Record<string, string>, object]>([
  ['replace', { 'a.txt': 'new', b: 'new' }, { status: 'ok', skipped: 0 }],
  ['skip', { 'a.txt': 'old', b: 'old' }, { status: 'ok', skipped: 2 }],
  ['keepBoth', { 'a.txt': 'old', b: 'old', 'a (1).txt': 'new', 'b (1)': 'new' }, { status: 'ok' }],
  [[{ action: 'replace', applyToAll: true }], { 'a.txt': 'new', b: 'new' }, { status: 'ok' }],
  [
    [
      { action: 'skip', applyToAll: false },
      { action: 'replace', applyToAll: false },
    ],
    { 'a.txt': 'old', b: 'new' },
    { skipped: 1 },
  ],
  [[{ action: 'cancel', applyToAll: false }], { 'a.txt': 'old', b: 'old' }, { status: 'cancelled' }],
])('names that exist: %j', async (policy, result, outcome) => {
  prepare(from, 'printf new | tee a.txt b')
  // `b` gets mode 700 while the new file has 644, so the last check can tell that a replaced file
  // keeps its own mode.
  prepare(to, 'printf old | tee a.txt b; chmod 700 b')
  // The handler removes answers as it gives them, so it works on a copy and leaves the table row
  // intact.
  const answers = typeof policy === 'string' ? [] : [...policy]
  core.setReverseHandler('xfer.conflict', ({ path, existing, incoming }) => {
    expect([existing.path, incoming.path]).toEqual([path, path.replace(to, from)])
    return answers.shift()!
  })
  expect(await upload(['a.txt', 'b'], { conflict: typeof policy === 'string' ? policy : 'ask' })).toMatchObject(outcome)
  expect([contents(to), answers, statSync(`${to}/b`).mode & 0o777]).toEqual([result, [], 0o700])
})

// While `b` waits for an answer, nobody can know whether its bytes will be sent, so `etaMs` has to
// be null even though `a` is moving and the rate is known. The handler holds its answer back until
// two such reports have come in.
test('while a question waits for its answer, no time is foretold', async () => {
  writeFileSync(`${from}/a`, LARGE)
  writeFileSync(`${from}/b`, LARGE)
  prepare(to, 'touch b')
  const estimates: (number | null)[] = []
  core.setReverseHandler('xfer.conflict', async () => {
    // The first file is still under way.
    await new Promise<void>((resolve) =>
      onTestFinished(
        core.onNotification('xfer.progress', ({ etaMs, rateBps }) => {
          if (rateBps > 0 && estimates.push(etaMs) === 2) resolve()
        }),
      ),
    )
    return { action: 'skip', applyToAll: false }
  })
  // At 5 MB per second the 24 MB of `a` take about five seconds, long enough for two progress
  // reports before the question is answered.
  const line = await startSlowLine(server.port, 5_000_000)
  onTestFinished(line.stop)
  const host = await filesOf(core, { ...server, port: line.port })
  const { done } = await startTransfer(core, request(LOCAL, host, ['a', 'b']))
  await done
  // Later reports are ignored, because they may come after the answer, when an estimate is allowed
  // again.
  expect(estimates.slice(0, 2)).toEqual([null, null])
})

test('two sources with the same name are both kept, and neither gets the name of a third', async () => {
  // The first `a` keeps its name. The second would become `a (1)`, but the third source has that
  // name, so it has to move on to `a (2)`.
  prepare(from, 'mkdir 1 2; printf one > 1/a; printf two > 2/a; printf three > "a (1)"')
  expect(await upload(['1/a', '2/a', 'a (1)'], { conflict: 'keepBoth' })).toMatchObject({ status: 'ok' })
  expect(contents(to)).toEqual({ a: 'one', 'a (2)': 'two', 'a (1)': 'three' })
})

// `-P copy-data` forbids the SFTP request with which a server copies data between its own files,
// and `ForceCommand` rules out shell commands. The second row thus leaves the copy with ordinary
// reads, writes and renames.
test.each([
  ['with a shell', {}],
  ['with SFTP alone', { config: ['ForceCommand internal-sftp -P copy-data'] }],
])('a folder whose copy is cut off and given up has whole files, and nothing else, %s', async (_, options) => {
  const host = await startSshServer({ ...options, sharedWith: server })
  const line = await startSlowLine(host.port, 500_000)
  onTestFinished(async () => {
    line.stop()
    await host.stop()
  })
  // Both versions are 9,000 bytes long, so a file mixed from the two would have the right size and
  // only its content would tell.
  const [old, fresh] = ['old'.repeat(3000), 'new'.repeat(3000)]
  prepare(from, `mkdir -p site/in; for n in $(seq 300); do printf ${fresh} > site/in/$n; done`)
  // `1.velmarchpart` and `1.velmarchbackup` look like leftovers of a copy but do not carry the
  // mark of this one. Giving up must leave them alone.
  prepare(
    to,
    `mkdir -p site/in; for n in $(seq 300) 1.velmarchpart 1.velmarchbackup; do printf ${old} > site/in/$n; done`,
  )
  const names = Object.keys(contents(`${to}/site/in`))
  const dst = { target: await filesOf(core, { ...host, port: line.port }), dir: to }
  const { done } = await startTransfer(core, request(LOCAL, remote, ['site'], { dst, conflict: 'replace' }))
  // 300 files of 9,000 bytes are 2.7 MB, over five seconds on this line. Once the first is seen to
  // be new, the drop comes with most of the folder still to be copied.
  await expect.poll(() => readFileSync(`${to}/site/in/1`, 'utf8'), { timeout: 20_000 }).toBe(fresh)
  host.dropConnections()
  expect(await done).toMatchObject({ hasRemains: true })
  expect(readdirSync(`${to}/site/in`).length).toBeGreaterThan(names.length)
  // Goes through `remote`, because the connection of the copy itself has just been cut. Both
  // servers see the same folders.
  await core.methods['xfer.discard']({ target: remote, paths: [`${to}/site`], mark: MARK })
  const left = contents(`${to}/site/in`)
  expect(Object.keys(left)).toEqual(names)
  // Exactly these two contents may occur. An empty, shortened or mixed file would add a third
  // member to the set.
  expect(new Set(Object.values(left))).toEqual(new Set([old, fresh]))
})

test('giving up a copy deletes what it has begun, and changes nothing else', async () => {
  // One marked part file lies beside `page` and the other inside the folder `in`. The call names
  // only `page` and `in`, so it has to look beside a file and within a folder.
  prepare(
    to,
    `mkdir in; printf newer | tee page in/page; printf old | tee page.${MARK}.needed.velmarchpart in/page.${MARK}.1.velmarchpart`,
  )
  await core.methods['xfer.discard']({ target: remote, paths: [`${to}/page`, `${to}/in`], mark: MARK })
  expect([readdirSync(to), contents(`${to}/in`), readFileSync(`${to}/page`, 'utf8')]).toEqual([
    ['in', 'page'],
    { page: 'newer' },
    'newer',
  ])
})

test('a file that is named like the part file of another is copied too, and so are the longest names', async () => {
  // 127 letters of two bytes each make 254, and one more letter gives 255, the longest name that
  // common Linux file systems accept. Nothing can be appended to such a name for a part file, and
  // the two names differ only in their last byte, so shortening them alone would make them
  // collide.
  const long = 'é'.repeat(127)
  prepare(from, `printf whole | tee a ${long}a ${long}b; printf left > a.velmarchpart`)
  const names = ['a.velmarchpart', 'a', `${long}a`, `${long}b`]
  // `a.velmarchpart` is asked for by name here and so must be copied. Inside a folder that is
  // copied, a file with this ending is left out.
  expect(await upload(names, { conflict: 'replace' })).toMatchObject({ status: 'ok' })
  expect(contents(to)).toEqual(contents(from))
})

test('a folder is copied without what other copies have begun in it', async () => {
  prepare(from, 'mkdir dir; printf whole > dir/a; printf half > dir/b.velmarchpart')
  expect(await upload(['dir'])).toMatchObject({ status: 'ok', skipped: 0 })
  expect(contents(`${to}/dir`)).toEqual({ a: 'whole' })
})

test('what a host sends follows no link out of the destination, and no folder is replaced by a file', async () => {
  const outside = makeFolder(server)
  // `from` has to be filled before the links are laid, because `partOf` reads the size of `file`
  // there.
  prepare(from, 'mkdir dir; echo new | tee dir/file file other rc near profile')
  prepare(to, 'echo older > inside; mkdir -p other/kept; ln -s inside near')
  prepare(outside, 'echo old > rc')
  // Each link is a different way out: `dir` is a whole folder elsewhere, `profile` leads there
  // through `dir`, `rc` is a single file, and the last one sits where the part file of `file`
  // would be. `near`, laid above, stays inside the destination.
  prepare(
    to,
    `ln -s ${outside} dir; ln -s dir/profile profile; ln -s ${outside}/laid ${partOf('file')}; ln -s ${outside}/rc rc`,
  )
  // With `resume` the copy looks for an earlier part file, and so comes upon the link that lies in
  // its place.
  const download = async (names: string[]): Promise<Params<'xfer.done'>> =>
    (await startTransfer(core, request(remote, LOCAL, names, { conflict: 'replace', resume: true }))).done
  expect(await download(['dir', 'file', 'rc', 'near', 'profile'])).toMatchObject({ status: 'ok' })
  expect(await download(['other'])).toMatchObject({ error: { kind: 'SFTP_EXISTS' } })
  // Nothing was added or changed outside, while the link `near`, which stays inside, was kept and
  // its target received the new content.
  expect([contents(outside), existsSync(`${to}/other/kept`)]).toEqual([{ rc: 'old\n' }, true])
  expect([readlinkSync(`${to}/near`), readFileSync(`${to}/inside`, 'utf8')]).toEqual(['inside', 'new\n'])
})

test.each([
  ['here', () => LOCAL],
  ['on a host', () => remote],
])('a link that somebody has put in place of a part file %s changes and reveals nothing', async (_, target) => {
  prepare(to, 'printf old > file; printf private > other; chmod 600 other; ln -s other part')
  const before = survey(to)
  const part = { target: target(), path: `${to}/part` }
  // Following the link here would overwrite `other`. In the replacement below it would give `file`
  // the private content, or turn it into a link.
  const filling = core.request('fs.fillPart', { ...part, data: btoa('new') })
  await expect(filling).rejects.toThrow()
  const replacing = core.request('fs.replace', { target: target(), path: `${to}/file`, part })
  await expect(replacing).rejects.toThrow()
  expect(survey(to)).toBe(before)
})

describe.each([
  ['SFTP', {}],
  ['SFTP alone', { config: ['ForceCommand internal-sftp'] }],
  ['commands', WITHOUT_SFTP],
])('by %s', (_, options) => {
  // Some files can be swapped for a new one and others must be written in place, and the result
  // has to look the same: new content, with owner, group, mode and links as they were.
  asRoot('a replaced file keeps its owner, group, mode and the links to it', async () => {
    const host = await startSshServer({ ...options, sharedWith: server })
    onTestFinished(host.stop)
    prepare(from, 'mkdir closed sticky site; echo new | tee group root closed/log sticky/theirs enabled site/page mine')
    prepare(to, 'mkdir closed sticky www; echo old | tee group root closed/log sticky/theirs avail www/page mine')
    // `closed` belongs to root, so the login can write `log` but create nothing beside it. In the
    // sticky folder it may write `theirs`, which belongs to daemon, but not rename or delete it.
    // `mine` is its own but read-only, and `enabled` and `site` are links to what has to be
    // changed.
    execFileSync(
      'sh',
      [
        '-ec',
        `ln -s avail enabled; ln -s www site; chmod 640 group; chgrp daemon group; chmod 444 mine; chmod 600 avail
        chown 0:0 root closed; chmod 666 root; chown 0:0 sticky; chmod 1777 sticky
        chown daemon: sticky/theirs; chmod 666 sticky/theirs`,
      ],
      { cwd: to },
    )
    const look = (): string[] =>
      execFileSync('find', ['.', '-printf', '%p %u %g %m %l\\n'], { cwd: to, encoding: 'utf8' }).split('\n').toSorted()
    const before = look()
    const names = ['group', 'root', 'closed', 'sticky', 'enabled', 'site', 'mine']
    const dst = { target: await filesOf(core, host), dir: to }
    expect(await upload(names, { dst, conflict: 'replace', preserveMode: true })).toMatchObject({ status: 'ok' })
    // `preserveMode` was asked for, yet the modes of the replaced files win: `group` stays 640
    // although its source has 644. The equal lists also show that no part file was left.
    expect(look()).toEqual(before)
    expect(execFileSync('find', ['.', '-type', 'f', '-exec', 'cat', '{}', '+'], { cwd: to, encoding: 'utf8' })).toBe(
      'new\n'.repeat(7),
    )
    // Nothing may be left in the home folder of the login either.
    expect(readdirSync(homeOf(host))).toEqual([])
  })
})

/**
 * The files that are tried on a host with SFTP alone. The longer list adds those that have access
 * lists, extended attributes or a mount on them.
 */
const SEEN_BY_SFTP = ['link', 'bits', 'locked', 'plain']
const HANGING = ['list', 'note', 'label', 'bo und', 'in', ...SEEN_BY_SFTP]
asRoot.each([
  ['by SFTP', HANGING, {}],
  ['by SFTP alone', SEEN_BY_SFTP, { config: ['ForceCommand internal-sftp'] }],
  ['by commands', HANGING, WITHOUT_SFTP],
  ['on this computer', HANGING, undefined],
])('a replaced file keeps all that is seen to hang on it, and is never half where nothing is, %s', async (...row) => {
  // The row for this computer has no server options, so `host` is undefined there and the
  // destination is local.
  const [, names, options] = row
  const host = options && (await startSshServer({ ...options, sharedWith: server }))
  onTestFinished(async () => host?.stop())
  prepare(from, 'mkdir in; echo new | tee list note label link bits "bo und" locked in/herits plain')
  prepare(to, 'mkdir in; echo old | tee list note label link bits "bo und" locked in/herits plain; touch view')
  // Each file gets one thing that a freshly made replacement would lack: a second hard link,
  // special mode bits, an access list or an extended attribute. `herits` is the reverse case: its
  // folder hands an access list to new files, which this older file does not have and must not
  // gain.
  const script = `ln link other; chmod 4751 bits; chmod 640 in/herits; chmod 2440 locked
    setfacl -m u:daemon:r,g::- list; setfacl -d -m u:daemon:r in; setfattr -n user.note -v kept note
    setfattr -n security.selinux -v system_u:object_r:etc_t:s0 label`
  execFileSync('sh', ['-ec', script], { cwd: to })
  // As a container does that mounts a single file.
  const container = spawn('unshare', ['-m', 'sh', '-ec', 'mount --bind "bo und" view; echo ready; read go; cat view'], {
    cwd: to,
  })
  // `ready` means that the mount is in place. It shows the file that `bo und` was at that moment,
  // so if the copy put another file under that name, `view` would go on showing the old content.
  const output = createInterface(container.stdout)[Symbol.asyncIterator]()
  expect(await output.next()).toMatchObject({ value: 'ready' })
  // Dates are left out, since new content changes them. `%h` is the number of hard links, so a
  // broken link would show.
  const marks = `getfacl "$@"; getfattr -dm- "$@"; stat -c '%n %U %G %a %h' "$@"`
  const look = (): string =>
    execFileSync('sh', ['-c', 'find . -print0 | sort -z | xargs -0 sh -ec "$0" -', marks], {
      cwd: to,
      encoding: 'utf8',
    })
  const before = look()
  // Nothing hangs on `plain`, so it should be swapped for a complete new file. A different inode
  // number afterwards proves that it was not overwritten in place, where a reader could have met
  // half of it.
  const { ino } = statSync(`${to}/plain`)
  const dst = { target: host ? await filesOf(core, host) : LOCAL, dir: to }
  expect(await upload(names, { dst, conflict: 'replace' })).toMatchObject({ status: 'ok' })
  expect(look()).toBe(before)
  // `in` stands for the file within it. `other` was not copied itself, but is the second name of
  // `link` and must show the new content too.
  const files = [...names, 'other'].map((name) => (name === 'in' ? 'in/herits' : name))
  expect(files.map((name) => readFileSync(`${to}/${name}`, 'utf8'))).toEqual(files.map(() => 'new\n'))
  expect(statSync(`${to}/plain`).ino).not.toBe(ino)
  // Ends the `read`, upon which the process prints what it sees through the mount. With the
  // shorter list `bo und` was not copied, so the old content is right there.
  container.stdin.end('\n')
  expect(await output.next()).toMatchObject({ value: names === HANGING ? 'new' : 'old' })
})

asRoot('an administrator also keeps the attributes that the login may not see', async () => {
  const host = await startSshServer({ sudo: 'NOPASSWD: ALL' })
  onTestFinished(host.stop)
  const { sftpId } = await core.methods['sftp.open']({ connId: await connectTo(core, host), sudo: {} })
  prepare(from, 'echo new > key')
  // With `umask 077` the file is readable by its owner alone, so the login itself cannot read the
  // attribute. It has to be kept through the `sudo` channel.
  execFileSync('sh', ['-ec', 'umask 077; echo old > key; setfattr -n user.note -v kept key'], { cwd: to })
  const dst = { target: { kind: 'sftp', sftpId }, dir: to } as const
  expect(await upload(['key'], { dst, conflict: 'replace' })).toMatchObject({ status: 'ok' })
  expect(readFileSync(`${to}/key`, 'utf8')).toBe('new\n')
  expect(execFileSync('getfattr', ['-d', 'key'], { cwd: to, encoding: 'utf8' })).toContain('user.note="kept"')
})

test('two copies to one folder at the same time do not disturb each other', async () => {
  writeFileSync(`${from}/large`, LARGE)
  const again = await filesOf(core, server)
  // The mark is dropped from both requests, so nothing in them tells the two copies apart. Since
  // they bring the same content, it does not matter which one finishes last.
  const ends = await Promise.all(
    [remote, again].map((target) =>
      upload(['large'], { dst: { target, dir: to }, conflict: 'replace', mark: undefined }),
    ),
  )
  expect(ends).toMatchObject([{ status: 'ok' }, { status: 'ok' }])
  expect([readdirSync(to), readFileSync(`${to}/large`).equals(LARGE)]).toEqual([['large'], true])
})

// The first attempt fails on what the login may not read but copies the rest. The second must
// fetch what was missing, without asking about `2` again or making another copy of it.
asRoot('a tree is copied as far as possible, and a second attempt copies only the rest', async () => {
  prepare(from, 'mkdir -p tree/secret; for n in 1 2 3 4 5; do echo new > tree/$n; done; echo new > tree/secret/6')
  prepare(to, 'mkdir tree; echo old > tree/2')
  // The locked folder counts as one entry in `leftOut`, not by the files in it.
  const locked = [`${from}/tree/3`, `${from}/tree/secret`]
  execFileSync('chown', ['0:0', ...locked])
  execFileSync('chmod', ['700', ...locked])
  const asked: string[] = []
  core.setReverseHandler('xfer.conflict', ({ path }) => {
    asked.push(path)
    return { action: 'keepBoth', applyToAll: false }
  })
  const download = async (more?: Partial<Request>): Promise<Params<'xfer.done'>> =>
    (await startTransfer(core, request(remote, LOCAL, ['tree'], { preserveMode: true, ...more }))).done
  const error = expect.objectContaining({ kind: 'SFTP_PERMISSION_DENIED' })
  expect(await download()).toMatchObject({
    status: 'failed',
    leftOut: { count: 2, files: expect.arrayContaining(locked.map((path) => ({ path, error }))) },
  })
  execFileSync('chown', [server.username, ...locked])
  expect(await download({ resume: true })).toMatchObject({ status: 'ok', skipped: 0 })
  // One question in both attempts together: the second one recognises `2 (1)` as already done.
  expect(asked).toEqual([`${to}/tree/2`])
  expect(contents(`${to}/tree/secret`)).toEqual({ 6: 'new\n' })
  // Writing `6` into the folder changed its date, so the date has to be set after the content.
  expect(statSync(`${to}/tree/secret`).mtimeMs).toBe(1_600_000_000_000)
  expect(readdirSync(`${to}/tree`)).toEqual(['1', '2', '2 (1)', '3', '4', '5', 'secret'])
})

// The first copy turns `old` into a link to its neighbour `site`, which is fine. Replacing `site`
// by a link to itself would destroy the only content, so that has to be refused. Copying `current`
// onto itself succeeds and changes nothing.
test('a link replaces a file, but not its own target or itself', async () => {
  prepare(to, 'mkdir conf; echo only | tee conf/site conf/old; ln -s conf current')
  prepare(from, 'mkdir conf; ln -s site conf/old')
  expect(await upload(['conf'], { conflict: 'replace' })).toMatchObject({ status: 'ok' })
  expect(readlinkSync(`${to}/conf/old`)).toBe('site')

  // Resets the dates, because the replacement above changed that of `conf` and the survey records
  // it.
  prepare(to, 'true')
  const before = survey(to)
  prepare(from, `ln -s ${to}/conf/site conf/site`)
  expect(await upload(['conf'], { conflict: 'replace' })).toMatchObject({ error: { kind: 'SFTP_EXISTS' } })
  const src = { target: remote, paths: [`${to}/current`] }
  expect(await upload([], { src, conflict: 'replace' })).toMatchObject({ status: 'ok' })
  // Forgets the dates of the folders, in which a link was replaced.
  prepare(to, 'true')
  expect(survey(to)).toBe(before)
})

// Files under `/proc` report a size of 0, and those under `/sys` usually report 4,096 bytes
// however few they hold. A copy that trusted the size would be empty in the first case and look
// cut off in the second.
test.each(['/proc/version', '/sys/class/net/lo/mtu'])(
  'a file is copied to its real end, whatever its size says: %s',
  async (path) => {
    const src = { target: remote, paths: [path] }
    expect(await upload([], { src })).toMatchObject({ status: 'ok' })
    expect(Object.values(contents(to))).toEqual([readFileSync(path, 'utf8')])
  },
)

test('a file that is much larger than reported can be cancelled', async () => {
  prepare(from, 'printf small > log')
  prepare(to, 'touch log')
  // The empty `log` in the destination exists to provoke this question. By then the source has
  // been looked up with its 5 bytes, and only now does it grow to 1 GB, which at 500,000 bytes per
  // second would take over half an hour.
  core.setReverseHandler('xfer.conflict', () => {
    truncateSync(`${from}/log`, 1e9)
    return { action: 'replace', applyToAll: false }
  })
  const line = await startSlowLine(server.port, 500_000)
  onTestFinished(line.stop)
  const host = await filesOf(core, { ...server, port: line.port })
  const { xferId, done } = await startTransfer(core, request(host, LOCAL, ['log']))
  await expect.poll(() => begunIn(to)).toHaveLength(1)
  await core.methods['xfer.cancel']({ xferId })
  await done
  await expect.poll(() => readdirSync(to)).toEqual(['log'])
})

// The part file is written in capitals, so the result shows where its bytes came from. `FIRST and
// second` means that the first 5 bytes were kept and the copy went on from there; lower case
// throughout means that it began anew.
test.each([
  ['is continued', 'first', { resume: true }, 'FIRST and second', 'size'],
  ['of another file is found out', 'first', { resume: true, checksum: true }, 'first and second', undefined],
  ['that is too long begins anew', 'first and second and third', { resume: true }, 'first and second', undefined],
  ['is not continued unasked', 'first', {}, 'first and second', undefined],
])('a part file %s', async (_, part, options, result, verified) => {
  prepare(from, 'printf "first and second" > file')
  prepare(to, `printf "${part.toUpperCase()}" > ${partOf('file')}`)
  const outcome = await upload(['file'], options)
  expect([outcome.status, outcome.verified, contents(to)]).toEqual(['ok', verified, { file: result }])
})

test.each([
  ['an older version is not continued', (source: string) => utimesSync(source, 1, 1)],
  ['a read-only file begins anew', (_: string, part: string) => chmodSync(part, 0o444)],
])('what was begun of %s, and is gone afterwards', async (_, change) => {
  prepare(from, 'printf "first and second" > file')
  // The name is worked out before `change` runs. In the first row the source then gets another
  // date, so the part file belongs to a version that no longer exists.
  const part = partOf('file')
  prepare(to, `printf FIRST > ${part}; printf old > file`)
  change(`${from}/file`, part)
  expect(await upload(['file'], { resume: true, conflict: 'replace' })).toMatchObject({ status: 'ok' })
  // `FIRST and second` would mean that the part file was used after all. The exact match also
  // shows that it is gone.
  expect(contents(to)).toEqual({ file: 'first and second' })
})

test.each([
  ['mended by somebody', 'mended', 'mended', 1],
  ['written in part by the first attempt', 'first and', 'first and second', 0],
  ['written by the first attempt, which could not set its date', 'first and second', 'first and second', 0],
])('a file that was %s is replaced unasked only if nothing is lost', async (_, there, result, questions) => {
  prepare(from, 'printf "first and second" > file; printf new > old')
  prepare(to, 'printf older > old')
  // Written after `prepare`, so its date is the present and falls after `since`, whereas `old`
  // keeps the early date and is replaced in every row. What matters for `file` is whether its
  // content is a beginning of the source: `first and` is and may be overwritten, `mended` is not
  // and needs a question.
  writeFileSync(`${to}/file`, there)
  execFileSync('chown', [server.username, `${to}/file`])
  const asked: string[] = []
  core.setReverseHandler('xfer.conflict', ({ path }) => {
    asked.push(path)
    return { action: 'skip', applyToAll: true }
  })
  const options = { resume: true, conflict: 'replace', since: Date.now() - 60_000 } as const
  expect(await upload(['file', 'old'], options)).toMatchObject({ status: 'ok', skipped: questions })
  expect([contents(to), asked.length]).toEqual([{ file: result, old: 'new' }, questions])
})

test('a copy says as soon as it writes since when others may have changed something', async () => {
  prepare(from, 'printf new > page')
  // Subscribes before the copy starts and keeps the first report, which must carry `since` while
  // no file is done yet. A later report would not prove that it was told in time.
  const first = new Promise((resolve) => onTestFinished(core.onNotification('xfer.progress', resolve)))
  expect(await upload(['page'])).toMatchObject({ status: 'ok' })
  expect(await first).toMatchObject({ filesDone: 0, since: expect.any(Number) })
})

// `page (1)` has the content and date of the source, so a retry of `keepBoth` takes it for the
// finished copy and makes no `page (2)`. For `replace` it is an unrelated file, and `page` itself
// still has to be replaced.
test('a retry counts a copy beside a file only where both were to be kept', async () => {
  prepare(from, 'printf new > page')
  prepare(to, 'printf older > page; printf new > "page (1)"')
  const retry = (conflict: Request['conflict']) => upload(['page'], { resume: true, conflict, preserveMode: true })
  expect(await retry('keepBoth')).toMatchObject({ status: 'ok' })
  expect(contents(to)).toEqual({ page: 'older', 'page (1)': 'new' })
  expect(await retry('replace')).toMatchObject({ status: 'ok' })
  expect(contents(to)).toEqual({ page: 'new', 'page (1)': 'new' })
})

// The 40 links all lead to `page`, so 41 sources are written to one file. The copies must not trip
// over each other's part files, and the links must stay links.
test('several names that lead to one place are all copied', async () => {
  const names = Array.from({ length: 40 }, (_, index) => `${index}`)
  prepare(from, `printf new | tee page ${names.join(' ')}`)
  prepare(to, `printf old > page; for n in ${names.join(' ')}; do ln -s page $n; done`)
  expect(await upload(['page', ...names], { conflict: 'replace' })).toMatchObject({ status: 'ok' })
  expect([readFileSync(`${to}/page`, 'utf8'), readlinkSync(`${to}/0`), begunIn(to)]).toEqual(['new', 'page', []])
})

asRoot('a file is written where its folder takes no other one, and is named if that was cancelled', async () => {
  const host = await startSshServer({ config: ['ForceCommand internal-sftp'] })
  onTestFinished(host.stop)
  const dir = makeFolder(host)
  // The login owns `app.ini` but not its folder, so it can write the file but neither create a
  // part file beside it nor rename one over it.
  execFileSync('sh', ['-c', `printf old > app.ini; chown ${host.username}: app.ini; chown 0:0 .; chmod 755 .`], {
    cwd: dir,
  })
  prepare(from, 'printf new > app.ini')
  const target = await filesOf(core, host)
  const dst = { target, dir }
  expect(await upload(['app.ini'], { dst, conflict: 'replace' })).toMatchObject({ status: 'ok' })
  expect(contents(dir)).toEqual({ 'app.ini': 'new' })
  // The part has a target of its own, as it cannot lie beside the file. It is filled and then
  // handed to `fs.replace`, which also has to remove it.
  const part = await core.methods['fs.part']({ target, path: `${dir}/app.ini`, name: '.velmarch-part.tmp' })
  await core.methods['fs.fillPart']({ target: part.target, path: part.path, data: btoa('newer') })
  await core.methods['fs.replace']({ target, path: `${dir}/app.ini`, part })
  expect([contents(dir), existsSync(part.path)]).toEqual([{ 'app.ini': 'newer' }, false])

  writeFileSync(`${from}/app.ini`, LARGE)
  const line = await startSlowLine(host.port, 500_000)
  onTestFinished(line.stop)
  const slow = { target: await filesOf(core, { ...host, port: line.port }), dir }
  const { xferId, done } = await startTransfer(
    core,
    request(LOCAL, remote, ['app.ini'], { dst: slow, conflict: 'replace' }),
  )
  // By this, a later attempt tells what others have changed meanwhile.
  const since = new Promise<number>((resolve) =>
    onTestFinished(core.onNotification('xfer.progress', (note) => note.since && resolve(note.since))),
  )
  // The file itself is growing here, so its old content is already lost when the cancel comes.
  await expect.poll(() => statSync(`${dir}/app.ini`).size).toBeGreaterThan(100_000)
  expect(await since).toBeGreaterThan(Date.now() - 60_000)
  await core.methods['xfer.cancel']({ xferId })
  // A cancel cannot bring the old file back, so the transfer ends as failed and names the damaged
  // file. `part` points to the source, which is where the whole content can be found.
  const error = { kind: 'TRANSFER_INCOMPLETE', details: { path: `${dir}/app.ini`, part: `${from}/app.ini` } }
  expect(await done).toMatchObject({ status: 'failed', error })
  expect(await upload(['app.ini'], { dst, conflict: 'replace', resume: true })).toMatchObject({ status: 'ok' })
  expect(readFileSync(`${dir}/app.ini`).equals(LARGE)).toBe(true)
})

test('a destination that runs out of space keeps an exact beginning of the file', async () => {
  // `prlimit` makes any write beyond 1,000,000 bytes fail. Ignoring the signal that goes with it
  // keeps the SFTP server alive, so the client gets an error instead of a broken connection.
  const full = await startSshServer({
    sharedWith: server,
    sftp: 'env --ignore-signal=XFSZ prlimit --fsize=1000000 /usr/lib/openssh/sftp-server',
  })
  onTestFinished(full.stop)
  writeFileSync(`${from}/large`, LARGE)
  const outcome = await upload(['large'], { dst: { target: await filesOf(core, full), dir: to } })
  expect(outcome).toMatchObject({ status: 'failed', error: { kind: 'SFTP_FAILURE' }, hasRemains: true })
  // What is left has to be a true beginning of the source, because a later attempt continues from
  // its length.
  const begun = readFileSync(`${to}/${begunIn(to)[0]}`)
  expect([readdirSync(to).length, begun.length > 0, begun.equals(LARGE.subarray(0, begun.length))]).toEqual([
    1,
    true,
    true,
  ])
})

// `page` belongs to root but anyone may write it. A new file under its name would belong to the
// login, so the content has to be written into the old one, which leaves it half done for a while.
describe('a file that only its owner may replace, without commands on the host,', () => {
  const content = LARGE.subarray(0, 300_000)
  beforeEach(() => {
    writeFileSync(`${from}/page`, content)
    writeFileSync(`${to}/page`, 'old')
    execFileSync('sh', ['-c', 'chown 0:0 page; chmod 666 page'], { cwd: to })
  })

  /** Resolves when the file itself is being written. */
  async function begin(
    more?: Partial<Request>,
  ): Promise<Awaited<ReturnType<typeof startTransfer>> & { host: SshServer }> {
    // Without commands and without `copy-data` the new content has to cross the slow line to get
    // into the file. That makes the critical moment last long enough to be hit: 300,000 bytes take
    // about 0.6 seconds.
    const host = await startSshServer({ config: ['ForceCommand internal-sftp -P copy-data'], sharedWith: server })
    const line = await startSlowLine(host.port, 500_000)
    onTestFinished(async () => {
      line.stop()
      await host.stop()
    })
    // Read anew for each call, because an earlier drop may have left `page` at some size in
    // between. A change from that size shows that writing has begun.
    const { size } = statSync(`${to}/page`)
    const target = await filesOf(core, { ...host, port: line.port })
    const options = { dst: { target, dir: to }, conflict: 'replace', resume: true, ...more } as const
    const transfer = await startTransfer(core, request(LOCAL, remote, ['page'], options))
    await expect.poll(() => statSync(`${to}/page`).size, { interval: 5 }).not.toBe(size)
    return { ...transfer, host }
  }

  asRoot('is not left half by a cancel', async () => {
    const { xferId, done } = await begin()
    await core.methods['xfer.cancel']({ xferId })
    // The cancel comes too late to keep the old file, so the copy is finished instead and reports
    // `ok`.
    expect(await done).toMatchObject({ status: 'ok' })
    expect(readdirSync(to)).toEqual(['page'])
    expect(readFileSync(`${to}/page`).equals(content)).toBe(true)
  })

  asRoot('has all of its new content beside it after each drop, which is said', async () => {
    for (let drop = 0; drop < 2; drop++) {
      const { done, host } = await begin()
      // Looked up while the file is being written. By then the part file is complete, so it can
      // serve as the source of a repair after each drop.
      const part = `${to}/${begunIn(to)[0]}`
      host.dropConnections()
      const error = { kind: 'TRANSFER_INCOMPLETE', details: { path: `${to}/page`, part } }
      expect(await done).toMatchObject({ status: 'failed', error, hasRemains: true })
      expect(readFileSync(part).equals(content)).toBe(true)
    }
    expect(await upload(['page'], { resume: true, conflict: 'replace' })).toMatchObject({ status: 'ok' })
    expect([readdirSync(to), readFileSync(`${to}/page`).equals(content)]).toEqual([['page'], true])
  })

  asRoot('gets no mixture if its source changes meanwhile', async () => {
    const { done } = await begin()
    // Same length, other bytes. If the rest were read from the source again, the file would begin
    // with one version and end with the other.
    writeFileSync(`${from}/page`, LARGE.subarray(1_000_000, 1_300_000))
    expect(await done).toMatchObject({ status: 'ok' })
    expect(readFileSync(`${to}/page`).equals(content)).toBe(true)
  })

  asRoot('gets no mixture from two copies', async () => {
    const { done, host } = await begin()
    const other = makeFolder(server)
    // 200,000 bytes against the 300,000 of the first copy, so a missing truncation would leave a
    // tail of the first behind. The second copy has to come after the first, and its content must
    // be what remains.
    writeFileSync(`${other}/page`, LARGE.subarray(1_000_000, 1_200_000))
    const src = { target: LOCAL, paths: [`${other}/page`] }
    const dst = { target: await filesOf(core, host), dir: to }
    const second = upload([], { src, dst, conflict: 'replace', mark: undefined })
    expect(await Promise.all([done, second])).toMatchObject([{ status: 'ok' }, { status: 'ok' }])
    expect([readdirSync(to), readFileSync(`${to}/page`).equals(readFileSync(`${other}/page`))]).toEqual([
      ['page'],
      true,
    ])
  })

  asRoot('is named if the copy is cancelled after a drop, and whole once that goes on', async () => {
    const { xferId, done, host } = await begin({ outlivesChannels: true })
    // Subscribed before the drop, so that the report cannot be missed. `outlivesChannels` keeps
    // the transfer going without a connection, and the cancel has to come in that state.
    const isCutOff = new Promise<void>((resolve) =>
      onTestFinished(core.onNotification('xfer.progress', (note) => note.isCutOff && resolve())),
    )
    host.dropConnections()
    await isCutOff
    await core.methods['xfer.cancel']({ xferId })
    const error = { kind: 'TRANSFER_INCOMPLETE', details: { path: `${to}/page` } }
    expect(await done).toMatchObject({ status: 'failed', hasRemains: true, error })
    // This attempt does not ask for `replace`, so the conflict policy is still `ask`. It must
    // recognise the half-written file as its own and finish it.
    expect(await upload(['page'], { resume: true, since: 0 })).toMatchObject({ status: 'ok' })
    expect([readdirSync(to), readFileSync(`${to}/page`).equals(content)]).toEqual([['page'], true])
  })
})

asRoot.each([
  ['full', 'size=1m', 'ENOSPC'],
  ['read-only', 'ro', 'EROFS'],
])('a disk that is %s is called so, and gets its space back', async (_, option, variant) => {
  // Mounted over the destination, so its limits apply to this folder alone. 24 MB cannot fit into
  // 1 MB.
  execFileSync('mount', ['-t', 'tmpfs', '-o', `${option},mode=777`, 'tmpfs', to])
  onTestFinished(() => void execFileSync('umount', ['-l', to]))
  writeFileSync(`${from}/large`, LARGE)
  // The error names the file the user asked for, not the part file on which writing failed.
  expect(await upload(['large'])).toMatchObject({ error: { details: { variant, path: `${to}/large` } } })
  expect(readdirSync(to)).toEqual([])
})

asRoot.each([
  ['on a host', () => remote],
  ['on this computer', () => LOCAL],
])('a file that has to be written itself is whole though the disk runs full meanwhile, %s', async (_, end) => {
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=1m,mode=777', 'tmpfs', to])
  onTestFinished(() => void execFileSync('umount', ['-l', to]))
  // There is no space for twice the new content.
  writeFileSync(`${from}/page`, LARGE.subarray(0, 600_000))
  // The old 100,000 bytes and a part file of 600,000 fit into 1,048,576. Writing the file itself
  // then needs 500,000 more, 1,200,000 in all, so the disk runs full in the middle. The access
  // list set below is what keeps the file from simply being swapped.
  writeFileSync(`${to}/page`, LARGE.subarray(0, 100_000))
  execFileSync('sh', ['-c', `chown ${server.username} page; setfacl -m u:daemon:r page`], { cwd: to })
  const outcome = await upload(['page'], { dst: { target: end(), dir: to }, conflict: 'replace' })
  expect([outcome.status, readdirSync(to)]).toEqual(['ok', ['page']])
  expect(readFileSync(`${to}/page`).equals(LARGE.subarray(0, 600_000))).toBe(true)
})

test('a host without SFTP can upload, download and resume', async () => {
  const router = await startSshServer({ ...WITHOUT_SFTP, sharedWith: server })
  onTestFinished(router.stop)
  const { sftpId, transport } = await core.methods['sftp.open']({ connId: await connectTo(core, router) })
  const host = { kind: 'sftp', sftpId } as const
  writeFileSync(`${from}/large`, LARGE.subarray(0, 700_000))
  prepare(from, 'mkdir dir; echo small > dir/small; chmod 710 dir/small')
  // A genuine beginning, 400,000 of 700,000 bytes, so the checksum must accept it. `from` was
  // prepared first because the part file is named by the size and date of its source.
  prepare(to, `head -c 400000 ${from}/large > ${partOf('large')}`)
  const options = { resume: true, checksum: true, preserveMode: true }
  const { done } = await startTransfer(core, request(host, host, ['large', 'dir'], options))
  expect([transport, await done]).toMatchObject(['scp', { status: 'ok', verified: 'sha256' }])
  expect(survey(to)).toBe(survey(from))
})

test('a file copied into its own folder gets a new name', async () => {
  prepare(from, 'mkdir dir; printf a > dir/a.tar.gz; chmod 600 dir/a.tar.gz')
  const duplicate = async (name: string): Promise<string> =>
    (await core.methods['fs.duplicate']({ target: remote, path: `${from}/${name}` })).path
  // The number goes before the whole ending `.tar.gz`, and a slash after a folder name does not
  // end up in the new name. The calls run one after the other, so `dir (1)` also contains the
  // duplicate made first.
  expect([await duplicate('dir/a.tar.gz'), await duplicate('dir/')]).toEqual([
    `${from}/dir/a (1).tar.gz`,
    `${from}/dir (1)`,
  ])
  expect(survey(`${from}/dir (1)`)).toBe(survey(`${from}/dir`))
})

describe.each(['up', 'down'])('in mid-copy, %s', (way) => {
  const along = (host: FsTarget, more?: Partial<Request>): Request =>
    way === 'up' ? request(LOCAL, host, ['large'], more) : request(host, LOCAL, ['large'], more)
  // Resolves with the first report that `isWanted` accepts. Call it before the action that causes
  // the report, since earlier reports are not looked at.
  const reported = (
    client: CoreClient,
    isWanted: (snapshot: Params<'xfer.progress'>) => unknown,
  ): Promise<Params<'xfer.progress'>> =>
    new Promise((resolve) =>
      onTestFinished(client.onNotification('xfer.progress', (snapshot) => isWanted(snapshot) && resolve(snapshot))),
    )

  /** Starts a transfer over a connection on which the file would take most of a minute. */
  async function begin(
    client: CoreClient,
    host = server,
  ): Promise<Awaited<ReturnType<typeof startTransfer>> & { sftpId: string }> {
    writeFileSync(`${from}/large`, LARGE)
    const line = await startSlowLine(host.port, 500_000)
    onTestFinished(line.stop)
    const target = await filesOf(client, { ...host, port: line.port })
    const transfer = await startTransfer(client, along(target))
    // Bytes have arrived by now, so whatever a test does next really interrupts a copy that is
    // under way.
    expect(await reported(client, ({ bytesDone }) => bytesDone)).toMatchObject({ totalBytes: LARGE.length })
    return { ...transfer, sftpId: target.sftpId }
  }

  // Checks that the part file is a shortened but exact beginning, then lets the shared core finish
  // the copy over the fast connection. `checksum` makes it compare what is there before going on.
  async function expectResumed(): Promise<void> {
    const begun = readFileSync(`${to}/${begunIn(to)[0]}`)
    expect(begun.length > 0 && begun.length < LARGE.length && begun.equals(LARGE.subarray(0, begun.length))).toBe(true)
    const { done } = await startTransfer(core, along(remote, { resume: true, checksum: true }))
    const { status, verified, error } = await done
    expect({ status, verified, error }).toEqual({ status: 'ok', verified: 'sha256' })
    expect([readdirSync(to), readFileSync(`${to}/large`).equals(LARGE)]).toEqual([['large'], true])
  }

  test('a core that is killed leaves an exact beginning of the file', async () => {
    // A core of its own, so that killing it does not end the one the other tests share. The shell
    // it opens prints the process number of its parent, which is the core; the angle brackets show
    // that the number has arrived in full.
    const doomed = await startCore()
    const { sid } = await doomed.methods['pty.open']({
      cols: 80,
      rows: 24,
      termType: 'dumb',
      shell: '/bin/sh',
      args: ['-c', 'echo "<$PPID>"'],
    })
    const [, pid] = /<(\d+)>/.exec(await readStream(doomed.stream(sid)).until('>'))!
    await begin(doomed)
    process.kill(Number(pid), 'SIGKILL')
    await new Promise((resolve) => doomed.onClose(resolve))
    await expectResumed()
  })

  test('a connection that breaks fails the transfer, which leaves its part file', async () => {
    const frail = await startSshServer({ sharedWith: server })
    onTestFinished(frail.stop)
    const { done } = await begin(core, frail)
    frail.dropConnections()
    expect(await done).toMatchObject({ status: 'failed', error: { kind: 'TRANSFER_FAILED' }, hasRemains: true })
    await expectResumed()
  })

  test('a paused transfer resumes on another channel', async () => {
    const { xferId, sftpId, done } = await begin(core)
    // Subscribed before the pause is requested, as the report may come before that call returns.
    const paused = reported(core, ({ paused }) => paused)
    await core.methods['xfer.pause']({ xferId })
    expect(await paused).toMatchObject({ rateBps: 0, etaMs: null })
    await core.methods['sftp.close']({ sftpId })
    // Replaces the end whose channel was just closed. Which one that is depends on the direction.
    await core.methods['xfer.resume']({ xferId, [way === 'up' ? 'dst' : 'src']: remote })
    expect(await done).toMatchObject({ status: 'ok', verified: 'size' })
    expect([readdirSync(to), readFileSync(`${to}/large`).equals(LARGE)]).toEqual([['large'], true])
  })

  test.each([
    ['shorter', Buffer.from('short')],
    ['as long', LARGE.toReversed()],
  ])('a file that was written anew during a pause, and is %s, is copied from the start', async (_, content) => {
    const { xferId, done, sftpId } = await begin(core)
    await core.methods['xfer.pause']({ xferId })
    writeFileSync(`${from}/rotated`, content)
    // Hosts tell only whole seconds.
    utimesSync(`${from}/rotated`, 1, 1)
    // Renaming puts a finished file in place in one step, so neither the paused copy nor the
    // resumed one can see it half written.
    renameSync(`${from}/rotated`, `${from}/large`)
    await core.methods['sftp.close']({ sftpId })
    await core.methods['xfer.resume']({ xferId, [way === 'up' ? 'dst' : 'src']: remote })
    expect(await done).toMatchObject({ status: 'ok' })
    expect([readdirSync(to), readFileSync(`${to}/large`).equals(content)]).toEqual([['large'], true])
  })

  // By the time the cancel call returns, the part file has to be gone, even before `done` has been
  // awaited.
  test('a cancelled transfer leaves nothing behind', async () => {
    const { xferId, done } = await begin(core)
    await core.methods['xfer.cancel']({ xferId })
    // Whoever has cancelled may close the channel now.
    expect(readdirSync(to)).toEqual([])
    expect(await done).toEqual({
      xferId,
      status: 'cancelled',
      skipped: 0,
      error: expect.objectContaining({ kind: 'TRANSFER_CANCELLED' }),
    })
    await expect(core.methods['xfer.resume']({ xferId })).rejects.toMatchObject({ code: 'NOT_FOUND' })
  })
})

test('an upload to a far server takes more channels, and leaves an exact beginning of the file if it breaks', async () => {
  // Repeats every 999,999 bytes. That number is odd, so chunks displaced by a multiple of 1 KiB do
  // not match by accident, which a round period could allow.
  const content = Buffer.alloc(80_000_000, LARGE.subarray(0, 999_999))
  writeFileSync(`${from}/large`, content)
  const frail = await startSshServer({ sharedWith: server })
  onTestFinished(frail.stop)
  const line = await startFarLine(frail.port, 100)
  onTestFinished(line.stop)
  const far = await filesOf(core, { ...frail, port: line.port })
  const { done } = await startTransfer(core, request(LOCAL, far, ['large']))
  // Each opened SFTP channel leaves one such line in the server's log. Three of them show that the
  // copy took further channels for itself.
  await expect.poll(() => frail.log().match(/subsystem 'sftp'/g), { timeout: 10_000 }).toHaveLength(3)
  const part = `${to}/${begunIn(to)[0]}`
  await expect.poll(() => statSync(part).size, { timeout: 20_000 }).toBeGreaterThan(35_000_000)
  frail.dropConnections()
  expect(await done).toMatchObject({ status: 'failed', hasRemains: true })
  const begun = readFileSync(part)
  // Several channels can finish their chunks out of order, so a break may leave gaps. The file
  // must end before the first gap, as the next attempt trusts its length.
  expect([readdirSync(to), begun.equals(content.subarray(0, begun.length))]).toEqual([begunIn(to), true])
  expect(await upload(['large'], { resume: true })).toMatchObject({ status: 'ok' })
  expect([readdirSync(to), readFileSync(`${to}/large`).equals(content)]).toEqual([['large'], true])
})

// The columns are the speed in bytes per millisecond, the round trip in milliseconds, and the
// bounds for the bytes under way. Filling a line takes speed times round trip: 20,000 × 150 gives
// the 3,000,000 of the second row. The slow line would need just 2,000 but is still granted at
// least 64 KiB.
test.each([
  ['a slow line gets little', 100, 20, 64 * 1024, 100_000],
  ['a long, fast line is filled', 20_000, 150, 3_000_000, Infinity],
  ['a near server gets no more than it can take', 1_000_000, 1, 3_000_000, 5_000_000],
])('%s', (_, bytesPerMs, roundTripMs, least, most) => {
  const pace = new Pace()
  for (let count = 0; count < 500; count++) {
    // Simulates a line: a chunk takes one round trip, or longer if the bytes ahead of it need more
    // time to drain. With 100,000 bytes ahead at 100 per millisecond that is 1,000 ms instead of
    // 20.
    pace.note(pace.chunkBytes(255 * 1024), Math.max(roundTripMs, pace.aheadBytes / bytesPerMs))
    // One tiny piece that takes the bare round trip, so that `Pace` sees once what the line needs
    // without a queue.
    if (count === 0) pace.note(1, roundTripMs)
  }
  expect(pace.aheadBytes).toBeGreaterThanOrEqual(least)
  expect(pace.aheadBytes).toBeLessThan(most)
})
