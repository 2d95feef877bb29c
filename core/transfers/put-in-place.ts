import { hash } from 'node:crypto'
import pLimit from 'p-limit'
import { unlessMissing } from '#core-model/errors'
import { RpcError, toRpcError } from '#rpc/errors'
import { readFully, withFile } from '../files/contents.ts'
import {
  type Facts,
  type FileSystem,
  type Found,
  hasKind,
  type OpenFile,
  PERMISSION_BITS,
  reasonOf,
  typeOf,
} from '../files/file-system.ts'
import { pathBytes, shownName } from '../files/names.ts'
import { COPIED_BITS } from './begun.ts'
import { Pace } from './pace.ts'
import type { Place } from './plan.ts'
import { pump, type PumpOptions } from './pump.ts'

const OWNER_MAY_WRITE = 0o600
/** Where the content has to be sent again. A lost connection leaves that many files incomplete. */
const WRITTEN_AT_ONCE = 4
const MOST_IN_MEMORY_BYTES = 64 * 1024 * 1024

/** Each file always has the same one, since two copies that write it at once would leave a mixture. */
const queues = Array.from({ length: WRITTEN_AT_ONCE }, () => pLimit(1))

export interface Sending extends Pick<PumpOptions, 'pace' | 'signal' | 'onWritten'> {
  /** Called with what the host tells of a file that the copy has just begun to write. */
  onBegun?: ((begun: Facts) => void) | undefined
}

/** The whole new content of a file: a part file, which takes its place or is deleted once it is no longer needed. */
export interface Content extends Found {
  files: FileSystem
  /** Whether it has the owner, group and mode of the file that it is to replace: see `resemble`. */
  isAlike: boolean
  /** Set if it is the source itself, which is sent only now. That may be stopped, although it leaves half a file. */
  sending?: Sending
}

/** Gives a part file the owner, group and mode of the file that it replaces. Returns whether that is possible. */
export function resemble(part: OpenFile, made: Facts, { uid, gid, mode }: Facts, mtime?: number): Promise<boolean> {
  const owner = made.uid === uid && made.gid === gid ? {} : { uid, gid }
  return part.change({ ...owner, mode: mode & COPIED_BITS, mtime }).then(
    () => true,
    () => false,
  )
}

/**
 * How every file gets its new content, whoever sends it. The part file takes its place. Only if something of an existing
 * file would be lost, that itself is written: then `onWriting` is called, which may still refuse it.
 */
export async function putInPlace(
  files: FileSystem,
  content: Content,
  { path, existing }: Place,
  mtime?: number,
  onWriting?: () => void,
): Promise<void> {
  if (!existing) return files.rename(content.path, path)
  if (typeOf(existing) !== 'file') return files.replace(content.path, path)
  const hasSpecialBits = (existing.mode & PERMISSION_BITS & ~COPIED_BITS) !== 0
  if (content.isAlike && !hasSpecialBits && (await files.isAlike(content.path, path))) {
    const error = await files.replace(content.path, path).catch(toRpcError)
    if (!error) return
    // Otherwise, it is a mount point, or in a folder that only another user may change.
    if (!hasKind(error, 'SFTP_PERMISSION_DENIED') && !hasKind(error, 'SFTP_FAILURE')) throw error
  }
  onWriting?.()
  await writeItself(files, content, { path, facts: existing }, mtime)
  if (content.sending) return
  await unlessMissing(content.files.unlink(content.path)).catch((error: unknown) => {
    // Some accounts may not delete anything.
    if (!hasKind(error, 'SFTP_PERMISSION_DENIED')) throw error
  })
}

/**
 * Writes through one handle, which keeps all that hangs on the file. If that fails halfway, as "TRANSFER_INCOMPLETE",
 * `content` has to stay.
 */
async function writeItself(files: FileSystem, content: Content, found: Found, mtime?: number): Promise<void> {
  const mode = found.facts.mode & PERMISSION_BITS
  const open = (): Promise<OpenFile> => files.openFound(found, 'write')
  const unlock = async (error: unknown): Promise<OpenFile> => {
    if (!hasKind(error, 'SFTP_PERMISSION_DENIED')) throw error
    // Its owner may write it all the same.
    await withFile(files.openFound(found, 'read'), (file) => file.change({ mode: mode | OWNER_MAY_WRITE }))
    return open()
  }
  await withFile(content.files.openFound(content, 'read'), (source) =>
    withFile(open().catch(unlock), async (file) => {
      const inTurn = queues[hash('sha256', pathBytes(found.path), 'buffer')[0]! % WRITTEN_AT_ONCE]!
      let date: number | undefined
      try {
        if (!(await files.overwrite(source, file))) await inTurn(() => pour(files, source, content, file))
        // A file with this date counts as copied.
        date = mtime
      } catch (error) {
        throw incomplete(content.path, found.path, toRpcError(error))
      } finally {
        // Writing removes special bits. Only the owner may set the mode and the date.
        await file.change({ mode, mtime: date }).catch(() => {})
      }
    }),
  )
}

async function pour(files: FileSystem, source: OpenFile, content: Content, file: OpenFile): Promise<void> {
  const { leastChunkBytes: leastChunk = 0, chunkBytes: largestChunk } = files
  const { size } = content.facts
  const write = async (from: Pick<OpenFile, 'read'>): Promise<void> => {
    await file.change({ size: 0 })
    const sending: Sending = content.sending ?? { pace: new Pace(), onWritten: () => {} }
    if (sending.onBegun) void file.stat().then(sending.onBegun, () => {})
    const end = await pump({ source: from, part: file, from: 0, size, leastChunk, largestChunk, ...sending })
    if (end < size) throw new RpcError('TRANSFER_FAILED', `Only ${end} of ${size} bytes could be read`)
    // The other one may be deleted next.
    await file.flush?.()
  }
  const readAll = async (): Promise<Pick<OpenFile, 'read'>> => {
    const bytes = await readFully(source, 0, size, size)
    return { read: async (position, length) => bytes.subarray(position, position + length) }
  }
  // Before the old content goes, the new one has to survive a power cut. A small one is read first, so that a lost
  // connection rarely leaves half a file.
  await source.flush?.()
  await write(size <= largestChunk ? await readAll() : source).catch(async (error: unknown) => {
    if (content.sending || !isFull(toRpcError(error)) || size > MOST_IN_MEMORY_BYTES) throw error
    // The part file takes up the space that the file needs.
    const kept = await readAll()
    await withFile(content.files.openFound(content, 'write'), (full) => full.change({ size: 0 }))
    await write(kept)
  })
}

export function isFull({ details }: RpcError): boolean {
  return details?.variant === 'ENOSPC' || details?.variant === 'EDQUOT'
}

function incomplete(part: string, path: string, cause: RpcError): RpcError {
  const message = `${shownName(path)} is incomplete (${reasonOf(cause)}). All of its new content is in ${shownName(part)}`
  return new RpcError('TRANSFER_INCOMPLETE', message, { path, part, cause: cause.toData() })
}
