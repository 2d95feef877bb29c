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
} from '../files/file-system.ts'
import { pathBytes, shownName } from '../files/names.ts'
import { Pace } from './pace.ts'
import { pump } from './pump.ts'

// How a file gets a new content, whoever sends it: the content is written to a part file beside it, which then takes its
// place. Where something of the old file would be lost, that file itself is written, through one handle.

export const PART_SUFFIX = '.velmarchpart'
/** The setuid, setgid and sticky bits are not copied: the copy may have another owner. */
export const COPIED_BITS = 0o777
const OWNER_MAY_WRITE = 0o600
/** In bytes. In an encrypted folder, a name may have no more than 143, of which all that is added takes up to 73. */
const LONGEST_STEM = 70
/** In characters, of up to three bytes each. */
const SHORT_STEM = 20
/** Where the content has to be sent again. A lost connection leaves that many files incomplete. */
const WRITTEN_AT_ONCE = 4
const MOST_IN_MEMORY_BYTES = 64 * 1024 * 1024

/** Each file always has the same one, since two copies that write it at once would leave a mixture. */
const queues = Array.from({ length: WRITTEN_AT_ONCE }, () => pLimit(1))

/**
 * The mark is that of the copy, which finds by it all that it has begun. Each version of a source has a part file of its
 * own, so that none is continued with another.
 */
export function partPath(
  { paths }: FileSystem,
  path: string,
  mark: string,
  { from, facts }: { from: string; facts: Facts },
): string {
  const { dir, base } = paths.parse(path)
  const isLong = pathBytes(base).length > LONGEST_STEM
  const stem = isLong ? `${base.slice(0, SHORT_STEM)}~${shortHash(base)}` : base
  const version = shortHash(`${facts.size} ${facts.mtime} ${from}`)
  return paths.join(dir, `${stem}.${mark}.${version}${PART_SUFFIX}`)
}

/**
 * Creates the part file of a file, which `partOf` names. If the folder of an existing file takes no new ones, it goes to
 * the home folder, where files of the same name from several folders must not meet.
 */
export async function createPart(
  files: FileSystem,
  path: string,
  isThere: boolean,
  partOf: (path: string) => string,
  mode: number,
): Promise<OpenFile> {
  try {
    return await create(files, partOf(path), mode)
  } catch (error) {
    if (!isThere || !hasKind(error, 'SFTP_PERMISSION_DENIED')) throw error
    const { paths, home } = files
    return create(files, partOf(paths.join(home, `${paths.basename(path)}~${shortHash(path)}`)), mode)
  }
}

/** Gives a part file the owner, group and mode of the file that it replaces. Returns whether that is possible. */
export function resemble(part: OpenFile, made: Facts, { uid, gid, mode }: Facts, mtime?: number): Promise<boolean> {
  const owner = made.uid === uid && made.gid === gid ? {} : { uid, gid }
  return part.change({ ...owner, mode: mode & COPIED_BITS, mtime }).then(
    () => true,
    () => false,
  )
}

/** Puts a complete part file in the place of an existing file. Returns false if something of that would be lost. */
export async function takePlace(
  files: FileSystem,
  part: string,
  path: string,
  existing: Facts,
  isResembling: boolean,
): Promise<boolean> {
  const hasSpecialBits = (existing.mode & PERMISSION_BITS & ~COPIED_BITS) !== 0
  if (!isResembling || hasSpecialBits || !(await files.isAlike(part, path))) return false
  return files.replace(part, path).then(
    () => true,
    (error: unknown) => {
      // A mount point, or a folder that only another user may change.
      if (hasKind(error, 'SFTP_PERMISSION_DENIED') || hasKind(error, 'SFTP_FAILURE')) return false
      throw error
    },
  )
}

/** A file with the whole new content of another one. */
export interface Content extends Found {
  files: FileSystem
  /** Whether it is a part file, which is deleted once it is no longer needed. */
  isPart: boolean
}

/**
 * Gives a file that was found a new content by writing the file itself, which keeps all that hangs on it. Cannot be
 * stopped, since that would leave half a file. If it fails halfway, as "TRANSFER_INCOMPLETE", `content` has to stay.
 */
export async function writeItself(files: FileSystem, content: Content, found: Found, mtime?: number): Promise<void> {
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
  if (!content.isPart) return
  await unlessMissing(content.files.unlink(content.path)).catch((error: unknown) => {
    // Some accounts may not delete anything.
    if (!hasKind(error, 'SFTP_PERMISSION_DENIED')) throw error
  })
}

async function pour(files: FileSystem, source: OpenFile, content: Content, part: OpenFile): Promise<void> {
  const { leastChunkBytes: leastChunk = 0, chunkBytes: largestChunk } = files
  const { size } = content.facts
  const write = async (from: Pick<OpenFile, 'read'>): Promise<void> => {
    await part.change({ size: 0 })
    const how = { leastChunk, largestChunk, pace: new Pace(), onWritten: () => {} }
    const end = await pump({ source: from, part, from: 0, size, ...how })
    if (end < size) throw new RpcError('TRANSFER_FAILED', `Only ${end} of ${size} bytes could be read`)
    // The other one may be deleted next.
    await part.flush?.()
  }
  const readAll = async (): Promise<Pick<OpenFile, 'read'>> => {
    const bytes = await readFully(source, 0, size, size)
    return { read: async (position, length) => bytes.subarray(position, position + length) }
  }
  // Before the old content goes, the new one has to survive a power cut. A small one is read first, so that a lost
  // connection rarely leaves half a file.
  await source.flush?.()
  await write(size <= largestChunk ? await readAll() : source).catch(async (error: unknown) => {
    if (!content.isPart || !isFull(toRpcError(error)) || size > MOST_IN_MEMORY_BYTES) throw error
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

/** Replaces what an earlier attempt left. Never opens an existing file, which could be a link planted by somebody else. */
async function create(files: FileSystem, part: string, mode: number): Promise<OpenFile> {
  const open = (): Promise<OpenFile> => files.open(part, 'create', (mode & COPIED_BITS) | OWNER_MAY_WRITE)
  return open().catch(async (error: unknown) => {
    if (!hasKind(error, 'SFTP_EXISTS')) throw error
    await files.unlink(part)
    return open()
  })
}

function shortHash(text: string): string {
  return hash('sha256', pathBytes(text)).slice(0, 8)
}
