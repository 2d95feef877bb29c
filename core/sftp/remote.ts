import { posix } from 'node:path'
import { unlessMissing } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { RpcError } from '#rpc/errors'
import {
  changedError,
  type Changes,
  type Child,
  type Facts,
  fileError,
  type FileSystem,
  type FolderCommands,
  type Found,
  hasKind,
  isUnchanged,
  type OpenFile,
  type Opening,
  typeOf,
} from '../files/file-system.ts'
import { Lister } from '../files/listing.ts'
import { pathBytes, pathText } from '../files/names.ts'
import { forEachAtOnce } from '../files/walk.ts'
import { inGroups } from '../in-groups.ts'
import type { SshReader } from '../ssh/wire.ts'
import type { Reply, SftpClient } from './client.ts'
import type { HostShell } from './host-shell.ts'
import { ResponseType, type Field, AttributeFlag, readChildren, readFacts, Request, Status } from './packets.ts'
import { errorBy } from './shell-files.ts'
import { StagedWrites, type Staging } from './staged-writes.ts'

const LIMITS = 'limits@openssh.com'
const POSIX_RENAME = 'posix-rename@openssh.com'
const SPACE = 'statvfs@openssh.com'
/** Between two open files, without sending the data. OpenSSH has it since version 9. */
const COPY_DATA = 'copy-data'
const READ_ONLY = 1
/** Follows no link. */
const CHANGE_ITSELF = 'lsetstat@openssh.com'
const WINDOWS_HOME = /^\/?[a-z]:/i
/** The size that every server accepts, and the largest that OpenSSH accepts. */
const CHUNK_BYTES = { safe: 32 * 1024, largest: 255 * 1024 }
/** A batch is empty if it holds only "." or invalid names. After this many, the listing counts as endless. */
const MOST_EMPTY_BATCHES = 1000

/** In bytes, on nearly every file system. OpenSSH calls a longer one a "bad message". */
const LONGEST_NAME = 255

const OWNER_ONLY = 0o600

const [READ, WRITE, APPEND, CREATE, TRUNCATE, EXCLUSIVE] = [1, 2, 4, 8, 16, 32]
const FLAGS: Record<Opening, number> = {
  read: READ,
  create: WRITE | CREATE | EXCLUSIVE,
  replace: WRITE | CREATE | TRUNCATE,
  append: WRITE | CREATE | APPEND,
}

type Commands = Pick<HostShell, 'sha256' | 'overwrite' | 'isAlike' | 'complaint'>

/** The files of a host, through its SFTP server. */
export class RemoteFiles implements FileSystem {
  readonly paths = posix
  readonly sha256: FileSystem['sha256']
  home = ''
  chunkBytes = CHUNK_BYTES.safe
  folders?: FolderCommands
  /** Opens the same files over another channel. */
  openExtra?: (signal: AbortSignal) => Promise<{ files: FileSystem; close: () => void }>
  readonly #client: SftpClient
  readonly #commands: Commands
  readonly #extensions: ReadonlySet<string>
  #isLinkFirst: Promise<boolean> | undefined
  /** Only one file at a time gets any. */
  #extraChannels = 0
  /** Whether the host has set permissions without following a link. */
  #changesModes = false
  /** The open files that were found before. */
  readonly #found = new WeakMap<OpenFile, Found & { handle: Buffer }>()

  static async open(client: SftpClient, commands: Commands): Promise<RemoteFiles> {
    const files = new RemoteFiles(client, await client.greeted, commands)
    await Promise.all([files.#learnHome(), files.#learnLimits()])
    return files
  }

  private constructor(client: SftpClient, extensions: ReadonlySet<string>, commands: Commands) {
    this.#client = client
    this.#extensions = extensions
    this.#commands = commands
    this.sha256 = commands.sha256
  }

  stat(path: string): Promise<Facts> {
    return this.#get(path, Request.STAT, [wirePath(path)], ResponseType.ATTRS, readFacts)
  }

  lstat(path: string): Promise<Facts> {
    return this.#get(path, Request.LSTAT, [wirePath(path)], ResponseType.ATTRS, readFacts)
  }

  async list(path: string, takeBatch: (batch: Child[]) => void): Promise<void> {
    const handle = await this.#get(path, Request.OPENDIR, [wirePath(path)], ResponseType.HANDLE, readString)
    let emptyBatches = 0
    /** Resolves to false at the end of the listing. */
    const next = async (): Promise<boolean> => {
      const reply = await this.#client.ask(Request.READDIR, [handle])
      if (isEnd(reply)) return false
      const batch = take(path, reply, ResponseType.NAME, readChildren)
      if (batch.length > 0) takeBatch(batch)
      else if (++emptyBatches > MOST_EMPTY_BATCHES) throw fileError('SFTP_FAILURE', path, 'The list has no end')
      return true
    }
    try {
      // A reply holds about a hundred names, so for long listings more and more requests are sent ahead.
      for (let ahead = 2; ; ahead = Math.min(2 * ahead, 32)) {
        if ((await Promise.all(Array.from({ length: ahead }, next))).includes(false)) return
      }
    } finally {
      // Nothing was written, so a failed close loses nothing.
      this.#do(path, Request.CLOSE, [handle]).catch(() => {})
    }
  }

  realpath(path: string): Promise<string> {
    return this.#get(path, Request.REALPATH, [wirePath(path)], ResponseType.NAME, readName)
  }

  readlink(path: string): Promise<string> {
    return this.#get(path, Request.READLINK, [wirePath(path)], ResponseType.NAME, readName)
  }

  async symlink(targetPath: string, linkPath: string): Promise<void> {
    const [target, link] = [wirePath(targetPath), wirePath(linkPath)]
    const learn = (): Promise<boolean> => this.#learnLinkOrder(linkPath)
    // A detection that failed in another folder says nothing about this one.
    const isLinkFirst = await (this.#isLinkFirst = this.#isLinkFirst?.catch(learn) ?? learn())
    return this.#making(linkPath, this.#do(linkPath, Request.SYMLINK, isLinkFirst ? [link, target] : [target, link]))
  }

  mkdir(path: string, mode?: number): Promise<void> {
    return this.#making(path, this.#do(path, Request.MKDIR, [wirePath(path), ...modeFields(mode)]))
  }

  async open(path: string, opening: Opening, mode?: number): Promise<OpenFile> {
    const opened = this.#openHandle(path, FLAGS[opening], mode)
    const handle = await (opening === 'create' ? this.#making(path, opened) : opened)
    return this.#openFile(path, handle, FLAGS[opening])
  }

  async openFound(found: Found, access: 'read' | 'write'): Promise<OpenFile> {
    const { path } = found
    const flags = access === 'read' ? READ : WRITE
    const handle = await this.#openHandle(path, flags)
    const file = this.#openFile(path, handle, flags)
    this.#found.set(file, { ...found, handle })
    await this.#requireUnchanged(found, handle).catch(async (error: unknown) => {
      await file.close().catch(() => {})
      throw error
    })
    return file
  }

  #openHandle(path: string, flags: number, mode?: number): Promise<Buffer> {
    const fields = [wirePath(path), flags, ...modeFields(mode)]
    const opened = this.#get(path, Request.OPEN, fields, ResponseType.HANDLE, readString)
    return flags === READ || (flags & EXCLUSIVE) !== 0 ? opened : this.#writing(path, opened)
  }

  #openFile(path: string, handle: Buffer, flags: number): OpenFile {
    const isRead = flags === READ
    const close = (): Promise<void> => this.#do(path, Request.CLOSE, [handle])
    const write: OpenFile['write'] = (position, bytes) =>
      this.#do(path, Request.WRITE, [handle, BigInt(position)], bytes)
    const openStaging = (signal: AbortSignal): Promise<Staging> => this.#openStaging(path, handle, signal)
    const canCopy = !isRead && (flags & APPEND) === 0 && this.#extensions.has(COPY_DATA)
    const staged = canCopy ? new StagedWrites(write, openStaging, this.chunkBytes) : undefined
    let failure: Promise<unknown> | undefined
    return {
      read: async (position, length) => {
        const reply = await this.#client.ask(Request.READ, [handle, BigInt(position)], length)
        return isEnd(reply) ? Buffer.of() : take(path, reply, ResponseType.DATA, readString).subarray(0, length)
      },
      write: (position, bytes) => {
        const wantsExtra = this.#client.isHeldUp && this.#extraChannels === 0 && this.openExtra !== undefined
        const written = staged ? staged.write(position, bytes, wantsExtra) : write(position, bytes)
        return written.catch(async (error: unknown) => {
          throw await (failure ??= this.#explain(path, error, bytes.length))
        })
      },
      stat: () => this.#statOpen(path, handle),
      change: async (changes) => {
        const reply = await this.#client.ask(Request.FSETSTAT, [handle, ...changeFields(changes)])
        if (reply.status?.code === Status.UNSUPPORTED) await this.changeItself(path, changes)
        else if (reply.status?.code !== Status.OK) throw failureOf(path, reply)
      },
      async close() {
        staged?.close()
        const closing = close()
        // Nothing was written, so a failed close loses nothing.
        if (isRead) closing.catch(() => {})
        else await closing
      },
    }
  }

  /** The name of the staging file is deleted at once, so that nothing is left of it after a drop. */
  async #openStaging(path: string, target: Buffer, signal: AbortSignal): Promise<Staging> {
    const name = posix.join(posix.dirname(path), `.velmarch-${newId()}`)
    const ends: (() => void)[] = [() => this.#extraChannels--]
    const close = (): void => ends.splice(0).forEach((end) => end())
    this.#extraChannels++
    let created: OpenFile | undefined
    // An account that may not delete files is refused even where there is none, and would keep the staging file.
    const mayDelete = this.unlink(name).catch((error: unknown) => hasKind(error, 'SFTP_NO_SUCH_FILE'))
    try {
      const extra = await this.openExtra!(signal)
      ends.push(extra.close)
      if ((await mayDelete) === false) throw fileError('SFTP_PERMISSION_DENIED', name)
      const staged = await extra.files.open(name, 'create', OWNER_ONLY)
      created = staged
      const [facts, source] = await Promise.all([this.lstat(name), this.#openHandle(name, READ)])
      ends.push(() => void this.#do(name, Request.CLOSE, [source]).catch(() => {}))
      await Promise.all([this.#requireUnchanged({ path: name, facts }, source), this.unlink(name)])
      // Not before, so that the name is deleted in any case.
      signal.throwIfAborted()
      signal.addEventListener('abort', close)
      const copy: Staging['copy'] = (at, position, length) => {
        const fields = [source, BigInt(at), BigInt(length), target, BigInt(position)]
        return this.#do(path, Request.EXTENDED, [Buffer.from(COPY_DATA), ...fields])
      }
      return { write: (at, bytes) => staged.write(at, bytes), copy }
    } catch (error) {
      await created?.close().catch(() => {})
      close()
      // Windows neither opens a file again that is being written, nor deletes it before it is closed.
      if (created) this.unlink(name).catch(() => {})
      // Nor would the next file get one.
      if (!signal.aborted) this.openExtra = undefined
      throw error
    }
  }

  rmdir(path: string): Promise<void> {
    return this.#do(path, Request.RMDIR, [wirePath(path)]).catch(async (error: unknown) => {
      if (hasKind(error, 'SFTP_FAILURE')) {
        await this.list(path, () => {
          throw fileError('SFTP_NOT_EMPTY', path)
        })
      }
      throw await this.#explain(path, error)
    })
  }

  unlink(path: string): Promise<void> {
    return this.#writing(path, this.#do(path, Request.REMOVE, [wirePath(path)]))
  }

  rename(from: string, to: string): Promise<void> {
    return this.#making(to, this.#do(from, Request.RENAME, [wirePath(from), wirePath(to)]))
  }

  async replace(from: string, to: string): Promise<void> {
    if (this.#extensions.has(POSIX_RENAME)) {
      const fields = [Buffer.from(POSIX_RENAME), wirePath(from), wirePath(to)]
      return this.#writing(to, this.#do(from, Request.EXTENDED, fields))
    }
    try {
      await this.rename(from, to)
    } catch (error) {
      if (!hasKind(error, 'SFTP_EXISTS') || typeOf(await this.lstat(to)) === 'dir') throw error
      // The old file is deleted only once the new one is in its place. Both are renamed by one packet, since a drop in
      // between would leave no file of this name.
      const aside = `${from}.${newId()}`
      const [old, replaced] = await Promise.allSettled([this.rename(to, aside), this.rename(from, to)])
      if (old.status === 'rejected') throw old.reason
      if (replaced.status === 'rejected') {
        await this.rename(aside, to)
        throw replaced.reason
      }
      await this.unlink(aside)
    }
  }

  change(path: string, changes: Changes): Promise<void> {
    return this.#writing(path, this.#do(path, Request.SETSTAT, [wirePath(path), ...changeFields(changes)]))
  }

  async changeItself(path: string, changes: Changes): Promise<void> {
    if (!this.#extensions.has(CHANGE_ITSELF)) return this.change(path, changes)
    try {
      const fields = [Buffer.from(CHANGE_ITSELF), wirePath(path), ...changeFields(changes)]
      await this.#writing(path, this.#do(path, Request.EXTENDED, fields))
      this.#changesModes ||= changes.mode !== undefined
    } catch (error) {
      // Older C libraries cannot set permissions in this way. Where it has worked, the path was a link for a moment.
      if (this.#changesModes || typeOf(await this.lstat(path)) === 'symlink') throw error
      await this.change(path, changes)
    }
  }

  async isAlike(part: string, path: string): Promise<boolean> {
    return (await this.#commands.isAlike(part, path)) ?? this.#isBare(path)
  }

  readonly #isBare = inGroups(async (paths: [string][]) => {
    const others = new Set<string>()
    const folders = [...new Set(paths.map(([path]) => posix.dirname(path)))]
    const { signal } = new AbortController()
    const lister = new Lister(this, signal)
    await forEachAtOnce(folders, signal, (folder) =>
      lister
        .read(folder, ({ name, hasMore }) => hasMore && others.add(posix.join(folder, name)))
        // Some folders may be written, but not listed.
        .catch(() => {}),
    )
    return paths.map(([path]) => !others.has(path))
  })

  async overwrite(from: OpenFile, to: OpenFile): Promise<boolean> {
    const [source, target] = [this.#found.get(from), this.#found.get(to)]
    if (!source || !target) return false
    if (!this.#extensions.has(COPY_DATA)) return this.#commands.overwrite(source, target)
    const { size } = source.facts
    // In one packet, so that a drop leaves no mixture of the two.
    const steps = [
      this.#do(target.path, Request.EXTENDED, [Buffer.from(COPY_DATA), source.handle, 0n, 0n, target.handle, 0n]),
      this.#do(target.path, Request.FSETSTAT, [target.handle, ...changeFields({ size })]),
    ]
    return (await Promise.allSettled(steps)).every(({ status }) => status === 'fulfilled')
  }

  /** The protocol always follows links, and somebody who may change the folder could put one there at any moment. */
  async #requireUnchanged({ path, facts }: Found, handle: Buffer): Promise<void> {
    const opened = await this.#statOpen(path, handle).catch(() => undefined)
    if (opened && isUnchanged(facts, opened)) return
    // Some servers tell nothing about open files, and others something else.
    const isExact = opened && this.#extensions.has(CHANGE_ITSELF) && !WINDOWS_HOME.test(this.home)
    if (isExact || !isUnchanged(facts, await this.lstat(path))) throw changedError(path)
  }

  #statOpen(path: string, handle: Buffer): Promise<Facts> {
    return this.#get(path, Request.FSTAT, [handle], ResponseType.ATTRS, readFacts)
  }

  async #learnHome(): Promise<void> {
    this.home = await this.realpath('.')
  }

  async #learnLimits(): Promise<void> {
    if (!this.#extensions.has(LIMITS)) return
    const limits = await this.#get('', Request.EXTENDED, [Buffer.from(LIMITS)], ResponseType.EXTENDED, (reader) => {
      reader.uint64() // Of a whole packet.
      return [reader.uint64(), reader.uint64()].map((limit) => Number(limit) || CHUNK_BYTES.safe)
    })
    this.chunkBytes = Math.min(...limits, CHUNK_BYTES.largest)
  }

  /**
   * The standard puts the link path first, OpenSSH and compatible servers the target, and no server says which it uses.
   * So a test link is created between two unused names in the same folder, which is harmless in either order.
   */
  async #learnLinkOrder(linkPath: string): Promise<boolean> {
    const unused = (): string => posix.join(posix.dirname(linkPath), `.velmarch-${newId()}`)
    const [first, second] = [unused(), unused()]
    // All in one packet, so that a drop leaves no link behind.
    const [made, ...removed] = await Promise.allSettled([
      this.#do(linkPath, Request.SYMLINK, [wirePath(first), wirePath(second)]),
      this.#do(first, Request.REMOVE, [wirePath(first)]),
      this.#do(second, Request.REMOVE, [wirePath(second)]),
    ])
    if (made.status === 'rejected') throw made.reason
    if (removed.some(({ status }) => status === 'fulfilled')) return removed[0]!.status === 'fulfilled'
    // An account that may not delete files can still create links.
    return (await unlessMissing(this.lstat(first))) !== undefined
  }

  /**
   * The protocol has no error codes for a full disk, a used-up quota or a read-only file system. Adds the reason, if it
   * can be found out. `newBytes` is the size of what could not be written.
   */
  async #explain(path: string, error: unknown, newBytes?: number): Promise<unknown> {
    if (!hasKind(error, 'SFTP_FAILURE') || (error as RpcError).details?.variant) return error
    const folder = posix.dirname(path)
    const { isReadOnly, freeBytes } = await this.#space(folder)
    if (isReadOnly) return fileError('SFTP_FAILURE', path, 'The file system is read-only', 'EROFS')
    if (newBytes === undefined) return error
    if (freeBytes < newBytes) return fileError('SFTP_FAILURE', path, 'No space left on the disk', 'ENOSPC')
    const complaint = errorBy((await this.#commands.complaint(folder, newBytes)) ?? '', path)
    return complaint.details?.variant ? complaint : error
  }

  async #space(folder: string): Promise<{ isReadOnly?: boolean; freeBytes: number }> {
    const unknown = { freeBytes: Infinity }
    if (!this.#extensions.has(SPACE)) return unknown
    const fields = [Buffer.from(SPACE), wirePath(folder)]
    return this.#get(folder, Request.EXTENDED, fields, ResponseType.EXTENDED, (reader) => {
      const [, blockBytes, , , freeBlocks, , , , , flags] = Array.from({ length: 10 }, () => Number(reader.uint64()))
      return { isReadOnly: (flags! & READ_ONLY) !== 0, freeBytes: blockBytes! * freeBlocks! }
    }).catch(() => unknown)
  }

  async #get<Value>(
    path: string,
    request: number,
    fields: Field[],
    answer: number,
    read: (reader: SshReader) => Value,
  ): Promise<Value> {
    return take(path, await this.#client.ask(request, fields), answer, read)
  }

  async #do(path: string, request: number, fields: Field[], data?: Buffer): Promise<void> {
    const reply = await this.#client.ask(request, fields, data)
    if (reply.status?.code !== Status.OK) throw failureOf(path, reply)
  }

  #writing<Value>(path: string, writing: Promise<Value>): Promise<Value> {
    return writing.catch(async (error: unknown) => {
      throw await this.#explain(path, error)
    })
  }

  /** The protocol has no error code for "already exists", so this checks for the path after a failure. */
  #making<Value>(path: string, making: Promise<Value>): Promise<Value> {
    return making.catch(async (error: unknown) => {
      const exists = hasKind(error, 'SFTP_FAILURE') && (await this.lstat(path).catch(() => undefined))
      throw exists ? fileError('SFTP_EXISTS', path) : await this.#explain(path, error, 1)
    })
  }
}

function wirePath(path: string): Buffer {
  // OpenSSH's server would exit.
  if (path.includes('\0')) throw fileError('SFTP_FAILURE', path, 'Not a path')
  return pathBytes(path)
}

function modeFields(mode: number | undefined): Field[] {
  return mode === undefined ? [0] : [AttributeFlag.MODE, mode]
}

function changeFields({ size, uid, gid, mode, mtime }: Changes): Field[] {
  let flags = 0
  const values: Field[] = []
  const set = (flag: number, ...fields: Field[]): void => {
    flags |= flag
    values.push(...fields)
  }
  if (size !== undefined) set(AttributeFlag.SIZE, BigInt(size))
  if (uid !== undefined && gid !== undefined) set(AttributeFlag.OWNER, uid, gid)
  if (mode !== undefined) set(AttributeFlag.MODE, mode)
  // The access time comes first.
  if (mtime !== undefined) set(AttributeFlag.TIMES, secondsOf(Date.now()), secondsOf(mtime))
  return [flags, ...values]
}

function secondsOf(ms: number): number {
  return Math.min(Math.floor(ms / 1000), 0xffffffff)
}

function readString(reader: SshReader): Buffer {
  return reader.string()
}

function readName(reader: SshReader): string {
  reader.uint32() // There is one.
  return pathText(reader.string())
}

function take<Value>(path: string, reply: Reply, type: number, read: (reader: SshReader) => Value): Value {
  if (reply.type !== type) throw failureOf(path, reply)
  try {
    return read(reply.reader)
  } catch {
    throw fileError('SFTP_FAILURE', path, 'The answer of the server is cut off')
  }
}

function isEnd(reply: Reply): boolean {
  return reply.status?.code === Status.END
}

function failureOf(path: string, { status }: Reply): RpcError {
  if (status?.code === Status.NO_SUCH_FILE) return fileError('SFTP_NO_SUCH_FILE', path)
  if (status?.code === Status.PERMISSION_DENIED) return fileError('SFTP_PERMISSION_DENIED', path)
  if (status?.code === Status.BAD_MESSAGE && pathBytes(posix.basename(path)).length > LONGEST_NAME)
    return fileError('SFTP_FAILURE', path, 'The name is too long', 'ENAMETOOLONG')
  return fileError('SFTP_FAILURE', path, status?.message || undefined)
}
