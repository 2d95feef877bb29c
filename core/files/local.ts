import { createHash } from 'node:crypto'
import * as fs from 'node:fs'
import { homedir } from 'node:os'
import paths from 'node:path'
import { getSystemErrorMessage } from 'node:util'
import { unlessMissing } from '#core-model/errors'
import type { RpcError } from '#rpc/errors'
import { LocalShells } from '#rpc/local-shells'
import { inGroups } from '../in-groups.ts'
import { spawnProgram } from '../programs.ts'
import {
  changedError,
  type Changes,
  type Facts,
  fileError,
  type FileErrorKind,
  type FileSystem,
  isUnchanged,
  type OpenFile,
  type Opening,
} from './file-system.ts'
import { likenessScript, readLikeness } from './likeness.ts'
import { pathBytes, pathText } from './names.ts'
import { orderedWrites } from './ordered-writes.ts'

const CHUNK_BYTES = 1024 * 1024
const BATCH_ENTRIES = 100
/** A network drive that no longer answers must not hold up every copy, and nothing that waits for it stays behind. */
const LIKENESS = { timeoutMs: 30_000, maxBytes: 1024 * 1024, signal: untilExit() }

const KINDS: Record<string, FileErrorKind> = {
  ENOENT: 'SFTP_NO_SUCH_FILE',
  ENOTDIR: 'SFTP_NO_SUCH_FILE',
  ELOOP: 'SFTP_NO_SUCH_FILE',
  EACCES: 'SFTP_PERMISSION_DENIED',
  EPERM: 'SFTP_PERMISSION_DENIED',
  EEXIST: 'SFTP_EXISTS',
  ENOTEMPTY: 'SFTP_NOT_EMPTY',
}

interface Ways<File> {
  truncate(file: File, size: number, done: fs.NoParamCallback): void
  chown(file: File, uid: number, gid: number, done: fs.NoParamCallback): void
  chmod(file: File, mode: number, done: fs.NoParamCallback): void
  utimes(file: File, atime: Date, mtime: number, done: fs.NoParamCallback): void
}
const BY_PATH: Ways<Buffer> = fs
const BY_HANDLE: Ways<number> = { truncate: fs.ftruncate, chown: fs.fchown, chmod: fs.fchmod, utimes: fs.futimes }

/** Windows lacks the last two, which then count as 0. There, only administrators can create links. */
const { O_RDONLY, O_WRONLY, O_NONBLOCK, O_NOFOLLOW } = fs.constants
const ACCESS = { read: O_RDONLY | O_NONBLOCK | O_NOFOLLOW, write: O_WRONLY | O_NONBLOCK | O_NOFOLLOW }
/** Finds a file without opening it, which needs no permission, and which no pipe or device notices. Node.js lacks it. */
const O_PATH = 0o10_000_000
const FLAGS: Record<Opening, string> = { read: 'r', create: 'wx', replace: 'w', append: 'a' }

const shells = new LocalShells(() => spawnProgram('sh', [], { detached: true }))

export const localFiles: FileSystem = {
  home: homedir(),
  paths,
  chunkBytes: CHUNK_BYTES,
  stat: async (path) => factsOf(await call<fs.Stats>(path, (done) => fs.stat(pathBytes(path), done))),
  lstat: async (path) => factsOf(await lstat(path)),
  async list(path, take) {
    // One character for each byte: 40,000 buffers would take 50 ms in one go.
    const names = await call<string[]>(path, (done) => fs.readdir(pathBytes(path), 'latin1', done))
    for (let start = 0; start < names.length; start += BATCH_ENTRIES) {
      const batch = names.slice(start, start + BATCH_ENTRIES).map((name) => pathText(Buffer.from(name, 'latin1')))
      const children = batch.map(async (name) => {
        const stats = await unlessMissing(lstat(paths.join(path, name)))
        return stats ? [{ name, facts: factsOf(stats) }] : []
      })
      take((await Promise.all(children)).flat())
    }
  },
  realpath: async (path) => pathText(await call(path, (done) => fs.realpath.native(pathBytes(path), 'buffer', done))),
  readlink: async (path) => pathText(await call(path, (done) => fs.readlink(pathBytes(path), 'buffer', done))),
  symlink: (target, link) => call(link, (done) => fs.symlink(pathBytes(target), pathBytes(link), done)),
  mkdir: (path, mode) => call(path, (done) => fs.mkdir(pathBytes(path), mode, done)),
  open: async (path, opening, mode) =>
    openFile(path, await call(path, (done) => fs.open(pathBytes(path), FLAGS[opening], mode, done))),
  async openFound({ path, facts }, access) {
    const file = openFile(path, await call(path, (done) => fs.open(pathBytes(path), ACCESS[access], done)))
    if (isUnchanged(facts, await file.stat())) return file
    await file.close()
    throw changedError(path)
  },
  rmdir: (path) => call(path, (done) => fs.rmdir(pathBytes(path), done)),
  unlink: (path) => call(path, (done) => fs.unlink(pathBytes(path), done)),
  async rename(from, to) {
    const existing = await unlessMissing(lstat(to))
    // On a case-insensitive file system, a rename that only changes the case finds the file itself as the existing one.
    const isItself = existing && from.toLowerCase() === to.toLowerCase() && existing.ino === (await lstat(from)).ino
    if (existing && !isItself) throw fileError('SFTP_EXISTS', to)
    await this.replace(from, to)
  },
  replace: (from, to) => call(from, (done) => fs.rename(pathBytes(from), pathBytes(to), done)),
  change: (path, changes) => change(path, pathBytes(path), changes, BY_PATH),
  async changeItself(path, changes) {
    if (process.platform !== 'linux') return localFiles.change(path, changes)
    const fd = await call<number>(path, (done) => fs.open(pathBytes(path), O_PATH | O_NOFOLLOW, done))
    try {
      const found = await call<fs.Stats>(path, (done) => fs.fstat(fd, done))
      if (found.isSymbolicLink()) throw fileError('SFTP_NO_SUCH_FILE', path)
      await change(path, Buffer.from(`/proc/self/fd/${fd}`), changes, BY_PATH)
    } finally {
      await call(path, (done) => fs.close(fd, done))
    }
  },
  overwrite: async () => false,
  isAlike: inGroups(async (files) => {
    const script = `export LC_ALL=C; ${likenessScript(files)}`
    const answer = await shells.runScript(script, LIKENESS).catch(() => undefined)
    const alike = readLikeness(answer?.stdout ?? '', files.length)
    return Promise.all(files.map(async ([, path], index) => alike[index] ?? (await lstat(path)).nlink === 1))
  }),
  async sha256(path, size, signal) {
    const hash = createHash('sha256')
    for await (const chunk of fs.createReadStream(pathBytes(path), {
      end: size - 1,
      highWaterMark: CHUNK_BYTES,
      signal,
    })) {
      hash.update(chunk as Buffer)
    }
    return hash.digest('hex')
  },
}

export function localRoots(): string[] {
  if (process.platform !== 'win32') return ['/']
  return Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ', (letter) => `${letter}:\\`).filter((root) => fs.existsSync(root))
}

function untilExit(): AbortSignal {
  const end = new AbortController()
  process.once('exit', () => end.abort())
  return end.signal
}

/** The owner comes first: changing it clears bits of the mode. */
async function change<File>(path: string, file: File, { size, mode, mtime, uid, gid }: Changes, by: Ways<File>) {
  if (size !== undefined) await call(path, (done) => by.truncate(file, size, done))
  if (uid !== undefined && gid !== undefined) await call(path, (done) => by.chown(file, uid, gid, done))
  if (mode !== undefined) await call(path, (done) => by.chmod(file, mode, done))
  if (mtime !== undefined) await call(path, (done) => by.utimes(file, new Date(), mtime / 1000, done))
}

function openFile(path: string, fd: number): OpenFile {
  let asked: Promise<unknown> = Promise.resolve()
  const inOrder = <Value>(work: () => Promise<Value>): Promise<Value> => {
    const done = asked.then(work)
    asked = done.catch(() => {})
    return done
  }
  return {
    async read(position, length) {
      const bytes = Buffer.allocUnsafe(length)
      return bytes.subarray(0, await call(path, (done) => fs.read(fd, bytes, 0, length, position, done)))
    },
    write: orderedWrites((position, pieces) => writeAll(path, fd, position, pieces)),
    stat: () => inOrder(async () => factsOf(await call<fs.Stats>(path, (done) => fs.fstat(fd, done)))),
    change: (changes) => inOrder(() => change(path, fd, changes, BY_HANDLE)),
    async close() {
      await asked
      await call(path, (done) => fs.close(fd, done))
    },
    async flush() {
      await call(path, (done) => fs.fsync(fd, done)).catch((error: RpcError) => {
        // Some file systems have nothing to flush.
        if (error.details?.variant !== 'EINVAL') throw error
      })
    },
  }
}

async function writeAll(path: string, fd: number, position: number, pieces: Buffer[]): Promise<void> {
  const written = await call<number>(path, (done) => fs.writev(fd, pieces, position, done))
  if (written === pieces.reduce((sum, { length }) => sum + length, 0)) return
  // A full disk first writes a part. Writing the rest then returns the error.
  await writeAll(path, fd, position + written, [Buffer.concat(pieces).subarray(written)])
}

function lstat(path: string): Promise<fs.Stats> {
  return call(path, (done) => fs.lstat(pathBytes(path), done))
}

function factsOf({ size, mode, mtimeMs, uid, gid }: fs.Stats): Facts {
  return { size, mode, mtime: Math.max(0, Math.floor(mtimeMs)), ...(process.platform !== 'win32' && { uid, gid }) }
}

/** Callback functions cost half as much as promises, which matters with many small files. */
function call<Value = void>(
  path: string,
  start: (done: (error: NodeJS.ErrnoException | null, value?: Value) => void) => void,
): Promise<Value> {
  return new Promise((resolve, reject) => {
    start((error, value) => {
      if (!error) return resolve(value as Value)
      const kind = KINDS[error.code ?? '']
      if (kind) reject(fileError(kind, path))
      else reject(fileError('SFTP_FAILURE', path, getSystemErrorMessage(error.errno!), error.code))
    })
  })
}
