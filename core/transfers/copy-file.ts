import { unlessMissing } from '#core-model/errors'
import { aboutFile, RpcError } from '#rpc/errors'
import type { Params } from '#rpc/methods'
import { hashOf, withFile } from '../files/contents.ts'
import {
  type Facts,
  type FileSystem,
  type Found,
  hasKind,
  isUnchanged,
  type OpenFile,
  typeOf,
} from '../files/file-system.ts'
import { localFiles } from '../files/local.ts'
import { shownName } from '../files/names.ts'
import type { Pace } from './pace.ts'
import type { Ends, Item, Place } from './plan.ts'
import { pump } from './pump.ts'
import { COPIED_BITS, createPart, partPath, resemble, takePlace, writeItself } from './put-in-place.ts'

/** Files in /sys claim the size of a memory page, and are shorter. */
const LARGEST_PAGE_BYTES = 64 * 1024
/** Comparing more than this would hold up the copy. */
export const MOST_COMPARED_BYTES = 64 * 1024 * 1024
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
  /** Called with what the host tells of a new part file. */
  onCreated: ((made: Facts) => void) | undefined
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
  const { src, dst, options } = context
  const { path, existing } = place
  const replaced = replacedBy(place)
  // Without a date, nobody can tell one version from another.
  const mayBeBegun = (options.resume || item.part !== undefined) && item.facts.mtime > 0
  item.part ??= partPath(dst, path, context.mark, item)
  const found = mayBeBegun ? await unlessMissing(dst.lstat(item.part)) : undefined
  const begun = found && typeOf(found) === 'file' ? found : undefined
  // What was complete may be read-only, like the file that it was to replace.
  let filled = begun && (await fill(item, place, begun, context).catch(unlessDenied))
  if (!filled || filled === 'differs') {
    if (begun) {
      await unlessMissing(dst.unlink(item.part))
      item.facts = await src.stat(item.from)
    }
    // Undefined if neither the folder nor the home folder takes a part file.
    filled = await fill(item, place, undefined, context).catch(replaced ? unlessDenied : undefined)
  }
  if (filled === 'differs') throw new RpcError('TRANSFER_FAILED', `The copy differs from ${shownName(item.from)}`)

  context.onFilled()
  if (!replaced) await (existing ? dst.replace(item.part, path) : dst.rename(item.part, path))
  else if (!filled || !(await takePlace(dst, item.part, path, replaced, filled.isResembling)))
    await writeExisting(item, { path, facts: replaced }, filled?.part, context)
  return filled?.check
}

/** From the part file, or from the source if there could be none. */
async function writeExisting(item: Item, found: Found, part: Facts | undefined, context: CopyContext): Promise<void> {
  const { src, dst, options, signal } = context
  signal?.throwIfAborted()
  const content = part
    ? { files: dst, path: item.part!, facts: part, isPart: true }
    : { files: src, path: await src.realpath(item.from), facts: item.facts, isPart: false }
  item.isRewriting = true
  await writeItself(dst, content, found, dateOf(item, options)).finally(() => (item.isRewriting = false))
}

/** Goes on from what was begun. */
async function fill(
  item: Item,
  place: Place,
  begun: Facts | undefined,
  context: CopyContext,
): Promise<{ check: Check | undefined; isResembling: boolean; part: Facts } | 'differs'> {
  const { src, dst, options, pace, signal } = context
  const { size } = item.facts
  const replaced = replacedBy(place)
  const from = begun?.size ?? 0
  let written = from
  const onWritten = (position: number): void => context.onWritten((written = position))
  if (from > 0) onWritten(from)
  const filled = await withFile(src.open(item.from, 'read'), (source) =>
    withFile(begun ? reopen(dst, item.part!, begun) : create(dst, item, place, context.mark), async (part) => {
      if (begun && !isUnchanged(item.facts, await src.stat(item.from))) return 'differs'
      onWritten(written)
      // Asked for along with the writes.
      const made = (replaced || context.onCreated) && part.stat().catch(() => undefined)
      if (!begun) void made?.then((facts) => facts && context.onCreated?.(facts))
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
      const known = replaced && part.stat().catch(() => undefined)
      // In an object, so that the file is closed without waiting for the replies.
      return { check, isResembling, known, found: dst.lstat(item.part!).catch(() => undefined) }
    }),
  )
  if (filled === 'differs') return 'differs'
  // Always checked: somebody may have replaced the part file. Some servers know the size only once the file is closed.
  const isWhole = (found: Facts | undefined): boolean => found?.size === written && typeOf(found) === 'file'
  let found = await filled.found
  if (!isWhole(found)) found = await dst.lstat(item.part!)
  if (!found || !isWhole(found)) return 'differs'
  const { check, isResembling, known } = filled
  return { check, isResembling: (await isResembling) === true, part: (await known) || found }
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
  const partOf = (wanted: string): string => (item.part = partPath(files, wanted, mark, item))
  // A file that is replaced may be more private than its new content.
  return createPart(files, place.path, place.existing !== undefined, partOf, replacedBy(place) ? 0 : item.facts.mode)
}

function unlessDenied(error: unknown): undefined {
  if (!hasKind(error, 'SFTP_PERMISSION_DENIED')) throw error
}

/** Opens a part file to go on with it. After a drop, the server may still be writing what had arrived. */
async function reopen(files: FileSystem, path: string, facts: Facts): Promise<OpenFile> {
  return files.openFound({ path, facts }, 'write').catch(async (error: unknown) => {
    const now = await files.lstat(path)
    if (now.size <= facts.size) throw error
    return reopen(files, path, now)
  })
}
