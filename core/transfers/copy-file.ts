import { unlessMissing } from '#core-model/errors'
import { aboutFile, RpcError } from '#rpc/errors'
import type { Params } from '#rpc/methods'
import { hashOf, withFile } from '../files/contents.ts'
import { type Facts, type FileSystem, hasKind, type OpenFile, typeOf } from '../files/file-system.ts'
import { localFiles } from '../files/local.ts'
import { shownName } from '../files/names.ts'
import type { Pace } from './pace.ts'
import type { Ends, Item, Place } from './plan.ts'
import { pump } from './pump.ts'
import {
  COPIED_BITS,
  createPart,
  neededPath,
  partPath,
  pour,
  resemble,
  takePlace,
  writeItself,
} from './put-in-place.ts'

/** Files in /sys claim the size of a memory page, and are shorter. */
const LARGEST_PAGE_BYTES = 64 * 1024
/** Comparing more than this, after a file has changed, would hold up the end of its copy. */
const MOST_COMPARED_BYTES = 64 * 1024 * 1024
const OTHERS_MAY_WRITE = 0o022

export type Check = NonNullable<Params<'xfer.done'>['verified']>
export type CopyOptions = Pick<Params<'xfer.start'>, 'preserveMode' | 'resume' | 'checksum' | 'verify'>

export interface CopyContext extends Ends {
  options: CopyOptions
  mark: string
  pace: Pace
  /** Stops the copy. Without it, the file is copied to its end. */
  signal?: AbortSignal
  /** Called after each write. Begins anew where the content has to be sent again. */
  onWritten: (position: number) => void
  /** Called once the part file is complete. */
  onFilled: () => void
  /** Called if the copy may be a mixture of two versions. */
  onMixed: () => void
}

/** Copies into the part file, verifies it and puts it in place. Returns the result of the verification, if there was one. */
export async function copyFile(item: Item, place: Place, context: CopyContext): Promise<Check | undefined> {
  return copyOver(item, place, context).catch((error: unknown) => {
    throw aboutFile(error, item.part!, place.path)
  })
}

async function copyOver(item: Item, place: Place, context: CopyContext): Promise<Check | undefined> {
  const { dst, options } = context
  const mayBeBegun = options.resume || item.part !== undefined
  const part = (item.part ??= partPath(dst, place.path, context.mark))
  const begun = mayBeBegun ? await unlessMissing(dst.lstat(part)) : undefined
  const from = begun && typeOf(begun) === 'file' && begun.size <= item.facts.size ? begun.size : 0
  let filled = await fill(item, place, from, context)
  // The part file began another file, or an older version of this one.
  if (filled === 'differs' && from > 0) filled = await fill(item, place, 0, context)
  if (filled === 'differs') throw new RpcError('TRANSFER_FAILED', `The copy differs from ${shownName(item.from)}`)

  context.onFilled()
  const { path, existing } = place
  const replaced = replacedBy(place)
  if (!replaced) await (existing ? dst.replace(item.part, path) : dst.rename(item.part, path))
  else if (!(await takePlace(dst, item.part, path, replaced, filled.isResembling)))
    await rewrite(item, path, replaced, context)
  else if (options.resume) await unlessMissing(dst.unlink(neededPath(item.part)))
  return filled.check
}

async function rewrite(item: Item, path: string, existing: Facts, context: CopyContext): Promise<void> {
  const { src, dst, signal, onWritten } = context
  signal?.throwIfAborted()
  const needed = neededPath(item.part!)
  if (item.part !== needed) await dst.replace(item.part!, needed)
  item.part = needed
  const write = async (): Promise<void> => {
    // Sending it twice is quicker than fetching it back, unless it has changed meanwhile.
    const sent = dst !== localFiles && pour(dst, src.open(item.from, 'read'), path, onWritten)
    const now = sent && (await sent.then(() => src.stat(item.from)).catch(() => undefined))
    if (!now || now.size !== item.facts.size || now.mtime !== item.facts.mtime)
      await pour(dst, dst.open(needed, 'reread'), path)
  }
  await writeItself(dst, needed, path, existing, dateOf(item, context.options), write)
}

async function fill(
  item: Item,
  place: Place,
  from: number,
  context: CopyContext,
): Promise<{ check: Check | undefined; isResembling: boolean } | 'differs'> {
  const { src, dst, options, pace, signal } = context
  const { size } = item.facts
  const replaced = replacedBy(place)
  let written = from
  const onWritten = (position: number): void => context.onWritten((written = position))
  if (from > 0) onWritten(from)
  const filled = await withFile(src.open(item.from, 'read'), (source) =>
    withFile(from > 0 ? dst.open(item.part!, 'continue') : create(dst, item, place, context.mark), async (part) => {
      onWritten(written)
      // Asked for along with the writes.
      const made = replaced && part.stat().catch(() => undefined)
      const largestChunk = Math.min(src.chunkBytes, dst.chunkBytes)
      // A smaller file is read at once. Some servers tell nothing about open files.
      const asked = size > largestChunk ? source.stat().catch(() => undefined) : undefined
      const leastChunk = Math.max(src.leastChunkBytes ?? 0, dst.leastChunkBytes ?? 0)
      try {
        await pump({ source, part, from, size, leastChunk, largestChunk, pace, signal, onWritten })
      } catch (error) {
        // A write after the failed one may have left a hole. If truncating fails too, the checksum will reveal it.
        if (hasKind(error, 'SFTP_FAILURE')) await part.change({ size: written }).catch(() => {})
        throw error
      }
      if (written < size && !(await endsAt(source, written, size))) {
        if (from > 0) return 'differs'
        throw new RpcError('TRANSFER_FAILED', `Only ${written} of ${size} bytes could be read: ${shownName(item.from)}`)
      }
      const before = await asked
      if (before && (await isMixture(item, source, before, written, context))) context.onMixed()
      const check = options.verify || from > 0 ? await verify(item, source, written, context) : undefined
      if (check === 'differs') return 'differs'

      // Some file systems have no permissions, or refuse the date.
      const mtime = dateOf(item, options)
      const facts = await made
      const isResembling = replaced
        ? facts !== undefined && resemble(part, facts, replaced, mtime)
        : options.preserveMode && part.change({ mode: copiedMode(context, item.facts), mtime }).catch(() => {})
      // In an object, so that the file is closed without waiting for the replies.
      return { check, isResembling, found: dst.lstat(item.part!).catch(() => undefined) }
    }),
  )
  if (filled === 'differs') return 'differs'
  // Always checked: somebody may have replaced the part file. Some servers know the size only once the file is closed.
  const isWhole = (found: Facts | undefined): boolean => found?.size === written && typeOf(found) === 'file'
  if (!isWhole(await filled.found) && !isWhole(await dst.lstat(item.part!))) return 'differs'
  return { check: filled.check, isResembling: (await filled.isResembling) === true }
}

/** The permissions of a copy. Those of a host never let others here write, unless the person's umask does. */
export function copiedMode({ src, dst }: Ends, { mode }: Facts): number {
  const isDownload = src !== localFiles && dst === localFiles
  return mode & COPIED_BITS & ~(isDownload ? process.umask() & OTHERS_MAY_WRITE : 0)
}

function replacedBy({ existing }: Place): Facts | undefined {
  return existing && typeOf(existing) === 'file' ? existing : undefined
}

function dateOf({ facts }: Item, { preserveMode }: CopyOptions): number | undefined {
  return preserveMode ? facts.mtime || undefined : undefined
}

/** Whether a file really ends before its listed size. Otherwise it was cut off or written anew while it was copied. */
async function endsAt(source: OpenFile, position: number, listedSize: number): Promise<boolean> {
  const { size } = await source.stat()
  return size === position || (size === listedSize && size <= LARGEST_PAGE_BYTES)
}

/** Whether the source was rewritten while it was copied, and has not just grown, like a log. */
async function isMixture(
  item: Item,
  source: OpenFile,
  before: Facts,
  written: number,
  context: CopyContext,
): Promise<boolean> {
  const { mtime, size } = await source.stat()
  if (mtime === before.mtime) return false
  const isAlike = written > MOST_COMPARED_BYTES ? undefined : await hasSameContent(item, written, context)
  return isAlike === undefined ? size === before.size : !isAlike
}

/** Undefined if one of the hosts cannot tell. */
async function hasSameContent(
  { from, part }: Item,
  size: number,
  { src, dst, signal }: CopyContext,
): Promise<boolean | undefined> {
  const [theirs, ours] = await Promise.all([
    hashOf(src, from, size, signal),
    // Some servers show a file only once it is closed.
    unlessMissing(hashOf(dst, part!, size, signal)),
  ])
  return theirs && ours ? theirs === ours : undefined
}

async function verify(item: Item, source: OpenFile, size: number, context: CopyContext): Promise<Check | 'differs'> {
  const { verify: isWanted, checksum } = context.options
  const isAlike = isWanted || checksum ? await hasSameContent(item, size, context) : undefined
  if (isAlike !== undefined) return isAlike ? 'sha256' : 'differs'
  return (await source.stat()).size >= size ? 'size' : 'differs'
}

function create(files: FileSystem, item: Item, place: Place, mark: string): Promise<OpenFile> {
  const partOf = (wanted: string): string => (item.part = partPath(files, wanted, mark))
  // A file that is replaced may be more private than its new content.
  return createPart(files, place.path, place.existing !== undefined, partOf, replacedBy(place) ? 0 : item.facts.mode)
}
