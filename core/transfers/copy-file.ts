import { unlessMissing } from '#core-model/errors'
import { aboutFile, RpcError } from '#rpc/errors'
import type { Params } from '#rpc/methods'
import { hashOf, withFile } from '../files/contents.ts'
import { type Facts, hasKind, isUnchanged, type OpenFile, typeOf } from '../files/file-system.ts'
import { localFiles } from '../files/local.ts'
import { shownName } from '../files/names.ts'
import { COPIED_BITS, createPart, partPath, reopenPart } from './begun.ts'
import type { Ends, Item, Place } from './plan.ts'
import { pump } from './pump.ts'
import { type Content, putInPlace, resemble, type Sending } from './put-in-place.ts'

/** Files in /sys claim the size of a memory page, and are shorter. */
const LARGEST_PAGE_BYTES = 64 * 1024
/** Comparing more than this would hold up the copy. */
const MOST_COMPARED_BYTES = 64 * 1024 * 1024
const OTHERS_MAY_WRITE = 0o022

export type Check = NonNullable<Params<'xfer.done'>['verified']>
export type CopyOptions = Pick<Params<'xfer.start'>, 'preserveMode' | 'resume' | 'checksum' | 'verify'>

/** Without a signal, the file is copied to its end. */
export interface CopyContext extends Ends, Sending {
  options: CopyOptions
  mark: string
  /** Called once the part file is complete. */
  onFilled: () => void
  /** Called if the copy may be a mixture of two versions. */
  onMixed: () => void
}

/** A complete part file. */
type Part = Content & { check: Check | undefined }

/** Copies into a part file and puts that in place. Returns the result of the verification, if there was one. */
export async function copyFile(item: Item, place: Place, context: CopyContext): Promise<Check | undefined> {
  const { src, dst, options, signal } = context
  try {
    const begun = await findBegun(item, place, context)
    // What was complete may be read-only, like the file that it was to replace.
    const useless = unless('TRANSFER_FAILED', 'FILE_CHANGED', 'SFTP_PERMISSION_DENIED')
    let part = begun && (await fill(item, place, context, begun).catch(useless))
    if (begun && !part) item.facts = await src.stat(item.from)
    // An existing file may be writable although its folder is not. Then it is written from the source.
    part ??= await fill(item, place, context).catch(replacedBy(place) && unless('SFTP_PERMISSION_DENIED'))
    context.onFilled()
    const source = { files: src, facts: item.facts, isAlike: false, sending: context }
    const content = part ?? { ...source, path: await src.realpath(item.from) }
    await putInPlace(dst, content, place, dateOf(item, options), () => {
      signal?.throwIfAborted()
      item.isRewriting = true
    })
    return part?.check
  } catch (error) {
    throw aboutFile(error, item.part!, place.path)
  } finally {
    item.isRewriting = false
  }
}

async function findBegun(item: Item, { path }: Place, { dst, mark, options }: CopyContext): Promise<Facts | undefined> {
  // Without a date, nobody can tell one version from another.
  const mayBeThere = (options.resume || item.part !== undefined) && item.facts.mtime > 0
  item.part ??= partPath(dst, path, mark, item)
  const found = mayBeThere ? await unlessMissing(dst.lstat(item.part)) : undefined
  return found && typeOf(found) === 'file' ? found : undefined
}

/** Fails as "TRANSFER_FAILED" if the part file is not what its source has. */
async function fill(item: Item, place: Place, context: CopyContext, begun?: Facts): Promise<Part> {
  const { src, dst, options, pace, signal, onBegun } = context
  const replaced = replacedBy(place)
  const from = begun?.size ?? 0
  let written = from
  const onWritten = (position: number): void => context.onWritten((written = position))
  const open = async (): Promise<OpenFile> => {
    // A file that is replaced may be more private than its new content.
    if (!begun) return createPart(dst, item.part!, replaced ? 0 : item.facts.mode)
    // Once the source is open, so that nobody can put another one in its place.
    await requireBeginning(item, begun, context)
    return reopenPart(dst, item.part!, begun)
  }
  const filled = await withFile(src.open(item.from, 'read'), (source) =>
    withFile(open(), async (part) => {
      const { size } = item.facts
      onWritten(from)
      // Asked for along with the writes.
      const made = (replaced || onBegun) && part.stat().catch(() => undefined)
      if (!begun) void made?.then((facts) => facts && onBegun?.(facts))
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
      if (written < size && !(await endsAt(source, written, size)))
        throw new RpcError('TRANSFER_FAILED', `Only ${written} of ${size} bytes could be read: ${shownName(item.from)}`)
      const mustBeSame = Boolean(options.verify || (begun && options.checksum))
      const isSame = await compare(item, source, await asked, written, mustBeSame, context)
      const check: Check | undefined = options.verify || begun ? (isSame ? 'sha256' : 'size') : undefined

      // Some file systems have no permissions, or refuse the date.
      const mtime = dateOf(item, options)
      const facts = await made
      const isAlike = replaced
        ? facts !== undefined && resemble(part, facts, replaced, mtime)
        : options.preserveMode && part.change({ mode: copiedMode(context, item.facts), mtime }).catch(() => {})
      const known = replaced && part.stat().catch(() => undefined)
      // In an object, so that the file is closed without waiting for the replies.
      return { check, isAlike, known, found: dst.lstat(item.part!).catch(() => undefined) }
    }),
  )
  // Always checked: somebody may have replaced the part file. Some servers know the size only once the file is closed.
  const isWhole = (found: Facts): boolean => found.size === written && typeOf(found) === 'file'
  const early = await filled.found
  const found = early && isWhole(early) ? early : await dst.lstat(item.part!)
  if (!isWhole(found)) throw differs(item)
  const facts = (await filled.known) || found
  return { files: dst, path: item.part!, facts, isAlike: (await filled.isAlike) === true, check: filled.check }
}

/** What was begun goes on only with the same version, or with one that begins with it, like that of a log. */
async function requireBeginning(item: Item, begun: Facts, context: CopyContext): Promise<void> {
  const now = await context.src.stat(item.from)
  const isSame = isUnchanged(item.facts, now) || (await hasSameContent(item, begun.size, context))
  if (!isSame || now.size < begun.size) throw differs(item)
  item.facts = now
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

/**
 * Whether the part file has what its source has now. Undefined if nobody needs to know, or one of the hosts cannot tell.
 * Notes a mixture if the source was rewritten since `before`, and has not just grown, like a log.
 */
async function compare(
  item: Item,
  source: OpenFile,
  before: Facts | undefined,
  written: number,
  mustBeSame: boolean,
  context: CopyContext,
): Promise<boolean | undefined> {
  const now = before && (await source.stat())
  const hasChanged = now?.mtime !== before?.mtime
  const isCompared = mustBeSame || (hasChanged && written <= MOST_COMPARED_BYTES)
  const isSame = isCompared ? await hasSameContent(item, written, context) : undefined
  if (mustBeSame && isSame === false) throw differs(item)
  if (hasChanged && !(isSame ?? now?.size !== before?.size)) context.onMixed()
  return isSame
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

function differs({ from }: Item): RpcError {
  return new RpcError('TRANSFER_FAILED', `The copy differs from ${shownName(from)}`)
}

function unless(...kinds: string[]): (error: unknown) => undefined {
  return (error) => {
    if (!(error instanceof RpcError) || !kinds.includes(error.kind)) throw error
  }
}
