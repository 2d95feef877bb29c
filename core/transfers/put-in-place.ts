import { hash } from 'node:crypto'
import pLimit from 'p-limit'
import { unlessMissing } from '#core-model/errors'
import { RpcError, toRpcError } from '#rpc/errors'
import { appendTo, readContents, withFile } from '../files/contents.ts'
import { type Facts, type FileSystem, hasKind, type OpenFile, PERMISSION_BITS, reasonOf } from '../files/file-system.ts'
import { pathBytes, shownName } from '../files/names.ts'
import { Pace } from './pace.ts'
import { pump } from './pump.ts'

// How a file gets a new content, whoever sends it: the content is written to a part file beside it, which then takes
// its place, so that nobody ever finds half a file.

export const PART_SUFFIX = '.velmarchpart'
const NEEDED_SUFFIX = `.needed${PART_SUFFIX}`
/** The setuid, setgid and sticky bits are not copied: the copy may have another owner. */
export const COPIED_BITS = 0o777
const OWNER_MAY_WRITE = 0o600
/** In bytes. A name can have 255, of which all that is added takes up to 75. */
const LONGEST_STEM = 180
/** In characters, of up to three bytes each. */
const SHORT_STEM = 50
/** Where the content has to be sent again. A lost connection leaves that many files incomplete. */
const WRITTEN_AT_ONCE = 4
const MOST_IN_MEMORY_BYTES = 64 * 1024 * 1024

/** Each file always has the same one, since two copies that write it at once would leave a mixture. */
const queues = Array.from({ length: WRITTEN_AT_ONCE }, () => pLimit(1))

/** The mark is that of the copy: two copies never have the same part file, and each finds its own again. */
export function partPath({ paths }: FileSystem, path: string, mark: string): string {
  const { dir, base } = paths.parse(path)
  const isLong = pathBytes(base).length > LONGEST_STEM
  const stem = isLong ? `${base.slice(0, SHORT_STEM)}~${hash('sha256', pathBytes(base)).slice(0, 8)}` : base
  return paths.join(dir, `${stem}.${mark}${PART_SUFFIX}`)
}

/** The name that a part file gets while the file itself is being written, which stays incomplete without it. */
export function neededPath(part: string): string {
  return isNeeded(part) ? part : part.slice(0, -PART_SUFFIX.length) + NEEDED_SUFFIX
}

export function isNeeded(part: string): boolean {
  return part.endsWith(NEEDED_SUFFIX)
}

/** In the home folder, files of the same name from several folders must not meet. */
export function pathAtHome({ paths, home }: FileSystem, path: string): string {
  return paths.join(home, `${paths.basename(path)}~${hash('sha256', pathBytes(path)).slice(0, 8)}`)
}

/**
 * Creates the part file of a file, which `partOf` names. If the folder of an existing file takes no new ones, it goes to
 * the home folder.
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
    return create(files, partOf(pathAtHome(files, path)), mode)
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

/**
 * Gives an existing file the content of a complete part file by writing the file itself, which keeps all that hangs on
 * it. Cannot be stopped, since that would leave half a file. If it fails halfway, as "TRANSFER_INCOMPLETE", the part file
 * has to stay.
 *
 * `write` is used where the host cannot copy the content by itself.
 */
export async function writeItself(
  files: FileSystem,
  part: string,
  path: string,
  existing: Facts,
  mtime?: number,
  write = () => pour(files, files.open(part, 'reread'), path),
): Promise<void> {
  const mode = existing.mode & PERMISSION_BITS
  const isLocked = await isReadOnly(files, path)
  if (isLocked) await files.changeItself(path, { mode: mode | OWNER_MAY_WRITE })
  try {
    const inTurn = queues[hash('sha256', pathBytes(path), 'buffer')[0]! % WRITTEN_AT_ONCE]!
    if (!(await files.overwrite(part, path))) await inTurn(write)
  } catch (error) {
    const isWhole = isFull(toRpcError(error)) && (await writeFromMemory(files, part, path).catch(() => false))
    if (!isWhole) throw incomplete(part, path, toRpcError(error))
  } finally {
    // Writing removes special bits. Only the owner may set the mode and the date.
    if (isLocked || (mode & ~COPIED_BITS) !== 0) await files.changeItself(path, { mode }).catch(() => {})
  }
  await unlessMissing(files.unlink(part)).catch((error: unknown) => {
    // Some accounts may not delete anything.
    if (!hasKind(error, 'SFTP_PERMISSION_DENIED')) throw error
  })
  // Comes last: a file with this date counts as copied.
  if (mtime !== undefined) await files.changeItself(path, { mtime }).catch(() => {})
}

/** Writes all of an open file into another one. */
export async function pour(
  files: FileSystem,
  opening: Promise<OpenFile>,
  path: string,
  onWritten: (position: number) => void = () => {},
): Promise<void> {
  const { leastChunkBytes: leastChunk = 0, chunkBytes: largestChunk } = files
  await withFile(opening, async (source) => {
    const { size } = await source.stat()
    // Before the old content goes, the new one has to survive a power cut.
    await source.flush?.()
    await withFile(files.open(path, 'continue'), async (part) => {
      await part.change({ size: 0 })
      const end = await pump({ source, part, from: 0, size, leastChunk, largestChunk, pace: new Pace(), onWritten })
      if (end < size) throw new RpcError('TRANSFER_FAILED', `Only ${end} of ${size} bytes could be read`)
      // The other one may be deleted next.
      await part.flush?.()
    })
  })
}

/** Where the disk is full, the part file takes up the space that the file needs. Returns false for a large one. */
async function writeFromMemory(files: FileSystem, part: string, path: string): Promise<boolean> {
  const { bytes, truncated } = await readContents(files, part, 0, MOST_IN_MEMORY_BYTES)
  if (truncated) return false
  await files.unlink(part)
  await withFile(files.open(path, 'continue'), (file) => file.change({ size: 0 }))
  await appendTo(files, path, bytes)
  return true
}

export function isFull({ details }: RpcError): boolean {
  return details?.variant === 'ENOSPC' || details?.variant === 'EDQUOT'
}

async function isReadOnly(files: FileSystem, path: string): Promise<boolean> {
  try {
    await (await files.open(path, 'append')).close()
    return false
  } catch (error) {
    if (!hasKind(error, 'SFTP_PERMISSION_DENIED')) throw error
    return true
  }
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
