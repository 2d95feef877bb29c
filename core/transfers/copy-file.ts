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
import { claimPart, COPIED_BITS, createPart, releasePart, replaceContent } from './put-in-place.ts'

/** Up to this size, reading a file back is faster than computing its hash on the host. */
const READ_BACK_BYTES = 256 * 1024

export type Check = NonNullable<Params<'xfer.done'>['verified']>
export type CopyOptions = Pick<Params<'xfer.start'>, 'preserveMode' | 'resume' | 'partPath' | 'checksum' | 'verify'>

export interface CopyContext extends Ends {
  options: CopyOptions
  pace: Pace
  /** Stops the copy. Without it, the file is copied to its end. */
  signal?: AbortSignal
  /** Called after each write. From the first call on, the part file belongs to this copy. */
  onWritten: (position: number) => void
}

/** Copies into the part file, verifies it and puts it in place. Returns the result of the verification, if there was one. */
export async function copyFile(item: Item, place: Place, context: CopyContext): Promise<Check | undefined> {
  const { dst, options, signal = new AbortController().signal } = context
  const part = (item.part ??= claimPart(place.path, options.partPath))
  const begun = options.resume || item.written !== undefined ? await unlessMissing(dst.lstat(part)) : undefined
  const from = begun && typeOf(begun) === 'file' && begun.size <= item.facts.size ? begun.size : 0
  let check = await fill(item, place, from, context)
  // The part file began another file, or an older version of this one.
  if (check === 'differs' && from > 0) check = await fill(item, place, 0, context)
  if (check === 'differs') throw new RpcError('TRANSFER_FAILED', `The copy differs from ${shownName(item.from)}`)

  const { facts } = item
  const { path, existing } = place
  const mtime = options.preserveMode ? facts.mtime || undefined : undefined
  if (existing && typeOf(existing) === 'file') {
    await replaceContent(dst, item.part, path, existing, mtime, signal)
  } else {
    // Some file systems have no permissions, or refuse the date.
    if (options.preserveMode)
      await dst.change(item.part, { mode: facts.mode & COPIED_BITS, mtime }, true).catch(() => {})
    await (existing ? dst.replace(item.part, path) : dst.rename(item.part, path))
  }
  return check
}

async function fill(
  item: Item,
  place: Place,
  from: number,
  context: CopyContext,
): Promise<Check | 'differs' | undefined> {
  const { src, dst, options, pace, signal } = context
  const { size } = item.facts
  let written = from
  const onWritten = (position: number): void => context.onWritten((written = position))
  if (from > 0) onWritten(from)
  await withFile(src.open(item.from, 'read'), (source) =>
    withFile(from > 0 ? dst.open(item.part!, 'continue') : create(dst, item, place), async (part) => {
      onWritten(written)
      const largestChunk = Math.min(src.chunkBytes, dst.chunkBytes)
      const leastChunk = Math.max(src.leastChunkBytes ?? 0, dst.leastChunkBytes ?? 0)
      try {
        await pump({ source, part, from, size, leastChunk, largestChunk, pace, signal, onWritten })
      } catch (error) {
        // A write after the failed one may have left a hole. If truncating fails too, the checksum will reveal it.
        if (hasKind(error, 'SFTP_FAILURE')) await dst.truncate(item.part!, written).catch(() => {})
        throw error
      }
    }),
  )
  // Always checked: a copy from another computer may have replaced our part file.
  if ((await dst.lstat(item.part!)).size !== written) return 'differs'
  if (!options.verify && from === 0) return undefined
  if (options.verify || options.checksum) {
    const [theirs, ours] = await Promise.all([
      hashOf(src, item.from, written, signal),
      hashOf(dst, item.part!, written, signal),
    ])
    if (theirs && ours) return theirs === ours ? 'sha256' : 'differs'
  }
  return (await src.stat(item.from)).size >= written ? 'size' : 'differs'
}

function create(files: FileSystem, item: Item, { path, existing }: Place): Promise<OpenFile> {
  const partOf = (wanted: string): string => {
    if (item.part) releasePart(item.part)
    return (item.part = claimPart(wanted))
  }
  return createPart(files, path, existing !== undefined, partOf, item.facts.mode)
}

/** Of the copied beginning: a log may have grown meanwhile. */
async function hashOf(
  files: FileSystem,
  path: string,
  size: number,
  signal = new AbortController().signal,
): Promise<string | undefined> {
  if (size > READ_BACK_BYTES) return files.sha256(path, size, signal)
  const { bytes } = await readContents(files, path, 0, size)
  return createHash('sha256').update(bytes).digest('hex')
}
