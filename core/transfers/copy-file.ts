import { createHash } from 'node:crypto'
import { unlessMissing } from '#core-model/errors'
import { RpcError } from '#rpc/errors'
import type { Params } from '#rpc/methods'
import { readContents, withFile } from '../files/contents.ts'
import { type FileSystem, hasKind, type OpenFile, typeOf } from '../files/file-system.ts'
import { shownName } from '../files/names.ts'
import type { Pace } from './pace.ts'
import type { Ends, Item, Place } from './plan.ts'
import { pump } from './pump.ts'

export const PART_SUFFIX = '.velmarchpart'
/** The setuid, setgid and sticky bits are not copied: the copy may have another owner. */
export const COPIED_BITS = 0o777
const OWNER_MAY_WRITE = 0o600
/** Up to this size, reading a file back is faster than computing its hash on the host. */
const READ_BACK_BYTES = 256 * 1024

export type Check = NonNullable<Params<'xfer.done'>['verified']>
export type CopyOptions = Pick<Params<'xfer.start'>, 'preserveMode' | 'resume' | 'checksum' | 'verify'>

export interface CopyContext extends Ends {
  options: CopyOptions
  pace: Pace
  signal?: AbortSignal
  /** Called after each write. From the first call on, the part file belongs to this copy. */
  onWritten: (position: number) => void
}

/** Copies into the part file, verifies it and renames it. Returns the result of the verification, if there was one. */
export async function copyFile(item: Item, place: Place, context: CopyContext): Promise<Check | undefined> {
  const { dst, options } = context
  const partPath = place.path + PART_SUFFIX
  const begun = options.resume || item.written !== undefined ? await unlessMissing(dst.lstat(partPath)) : undefined
  const from = begun && typeOf(begun) === 'file' && begun.size <= item.facts.size ? begun.size : 0
  let check = await fill(item, partPath, from, context)
  // The part file began another file, or an older version of this one.
  if (check === 'differs' && from > 0) check = await fill(item, partPath, 0, context)
  if (check === 'differs') throw new RpcError('TRANSFER_FAILED', `The copy differs from ${shownName(item.from)}`)

  const { existing } = place
  if (existing && typeOf(existing) === 'file') {
    // A replaced file keeps its owner, if we may set that, and its permissions.
    const { uid, gid, mode } = existing
    if (uid !== undefined && gid !== undefined) await dst.chown(partPath, uid, gid).catch(() => {})
    if (!options.preserveMode) await dst.chmod(partPath, mode & COPIED_BITS).catch(() => {})
  }
  if (options.preserveMode) await dst.chmod(partPath, item.facts.mode & COPIED_BITS)
  await (existing ? dst.replace(partPath, place.path) : dst.rename(partPath, place.path))
  return check
}

async function fill(
  item: Item,
  partPath: string,
  from: number,
  context: CopyContext,
): Promise<Check | 'differs' | undefined> {
  const { src, dst, options, pace, signal } = context
  const { size, mode } = item.facts
  let written = from
  const onWritten = (position: number): void => context.onWritten((written = position))
  if (from > 0) onWritten(from)
  await withFile(src.open(item.from, 'read'), (source) =>
    withFile(from > 0 ? dst.open(partPath, 'continue') : create(dst, partPath, mode), async (part) => {
      onWritten(written)
      const largestChunk = Math.min(src.chunkBytes, dst.chunkBytes)
      const leastChunk = Math.max(src.leastChunkBytes ?? 0, dst.leastChunkBytes ?? 0)
      try {
        await pump({ source, part, from, size, leastChunk, largestChunk, pace, signal, onWritten })
      } catch (error) {
        // A write after the failed one may have left a hole. If truncating fails too, the checksum will reveal it.
        if (hasKind(error, 'SFTP_FAILURE')) await dst.truncate(partPath, written).catch(() => {})
        throw error
      }
    }),
  )
  // Always checked: another transfer of the same file may have replaced our part file.
  if ((await dst.lstat(partPath)).size !== written) return 'differs'
  if (!options.verify && from === 0) return undefined
  if (options.verify || options.checksum) {
    const [theirs, ours] = await Promise.all([
      hashOf(src, item.from, written, signal),
      hashOf(dst, partPath, written, signal),
    ])
    if (theirs && ours) return theirs === ours ? 'sha256' : 'differs'
  }
  return (await src.stat(item.from)).size === written ? 'size' : 'differs'
}

/** Never opens an existing file, which could be a link planted by somebody else. */
async function create(files: FileSystem, path: string, mode: number): Promise<OpenFile> {
  const open = (): Promise<OpenFile> => files.open(path, 'create', (mode & COPIED_BITS) | OWNER_MAY_WRITE)
  return open().catch(async (error: unknown) => {
    if (!hasKind(error, 'SFTP_EXISTS')) throw error
    await files.unlink(path)
    return open()
  })
}

async function hashOf(
  files: FileSystem,
  path: string,
  size: number,
  signal = new AbortController().signal,
): Promise<string | undefined> {
  if (size > READ_BACK_BYTES) return files.sha256(path, signal)
  const { bytes } = await readContents(files, path, 0, size + 1)
  return createHash('sha256').update(bytes).digest('hex')
}
