import { unlessMissing } from '#core-model/errors'
import { aboutFile, RpcError } from '#rpc/errors'
import type { Result } from '#rpc/methods'
import type { LeftOut } from '#rpc/types'
import { freeName, numberedName } from '../files/entries.ts'
import { type Facts, fileError, hasKind, typeOf } from '../files/file-system.ts'
import { localFiles } from '../files/local.ts'
import { shownName } from '../files/names.ts'
import { forEachAtOnce } from '../files/walk.ts'
import { type Check, copiedMode, copyFile, type CopyOptions } from './copy-file.ts'
import { Pace } from './pace.ts'
import {
  type Ends,
  isFolder,
  isOfOneFile,
  type Item,
  makeFolders,
  type Place,
  Plan,
  sizeOf,
  type Source,
} from './plan.ts'
import { COPIED_BITS, discardPart, isPartInUse, PART_SUFFIX, partStem, releasePart } from './put-in-place.ts'

/**
 * Small files mostly wait for replies. With half as many, copying takes a fifth longer; with more, the host would run
 * out of file handles.
 */
const FILES_AT_ONCE = 64
/**
 * With those that only have to take the place of an older file, about which the host is asked for many at once. A server
 * may have 1,000 file handles, and each of these takes two at most.
 */
const MOST_RUNNING = 300
const OWNER_MAY_FILL = 0o700
/** How far a file may grow while it is copied, beyond its size. A log grows; another file may have no end. */
const MOST_GROWTH_BYTES = 256 * 1024 * 1024
/** The account of a copy names this many files, and counts the others. */
const MOST_NAMED = 100

/** Decides what happens to an item whose name exists at the destination. Rejects to end the copy. */
export type OnClash = (
  item: Item,
  path: string,
  existing: Facts,
) => Promise<Exclude<Result<'xfer.conflict'>['action'], 'cancel'>>

export interface CopyRequest extends CopyOptions {
  sources: readonly Source[]
  dir: string
}

/**
 * Copies files and folders as far as possible, and records what it has to leave out. Can be paused, and resumed on other
 * channels.
 */
export class Copy {
  ends: Ends
  readonly plan: Plan
  readonly leftOut: LeftOut = { count: 0, files: [] }
  bytesDone = 0
  /** Excludes what was skipped, or found in a part file. */
  bytesMoved = 0
  filesDone = 0
  skipped = 0
  currentPath = ''
  /** Files that were rewritten while they were copied. Only the first are named. */
  readonly mixed: string[] = []
  /** The weakest verification of all files. */
  verified: Check | undefined
  /** Whether the destination folder exists or could be made. Meanwhile, the first items are looked up. */
  #isDirThere = Promise.resolve(false)
  /** Why the first path was left out. */
  #firstError: RpcError | undefined
  readonly #request: CopyRequest
  readonly #onClash: OnClash
  readonly #pace = new Pace()
  /** Files that are being copied, in the order in which they were started. */
  readonly #begun = new Set<Item>()
  /** The part file of an earlier attempt, until one of the files goes on from it. */
  #earlierPart: string | undefined
  /** Something has happened for which `run` may be waiting. */
  #wake = (): void => {}

  constructor(ends: Ends, request: CopyRequest, onClash: OnClash) {
    this.ends = ends
    this.#request = request
    this.#earlierPart = request.partPath
    this.#onClash = onClash
    this.plan = new Plan(ends, request.sources, request.dir, (path, error) => this.#leaveOut(path, error))
  }

  /** The part file that would remain if the copy ended now. */
  get partPath(): string | undefined {
    for (const { part, written } of this.#begun) if (written !== undefined) return part
    return this.#earlierPart
  }

  /** Set if anything was left out. */
  get failure(): RpcError | undefined {
    const { count } = this.leftOut
    const message = `${count} files or folders were not copied.`
    return count > 1 ? new RpcError('TRANSFER_FAILED', message, { variant: 'leftOut', count }) : this.#firstError
  }

  /**
   * Copies what is not copied yet. After a failure or a pause it starts no new items, and ends when all running ones
   * have.
   */
  async run(signal: AbortSignal): Promise<void> {
    const failed = new AbortController()
    const halt = AbortSignal.any([signal, failed.signal])
    const running = new Set<Item>()
    const news = (): Promise<void> => new Promise((resolve) => (this.#wake = resolve))
    halt.addEventListener('abort', () => this.#wake())
    const fail = (error: unknown): void => failed.abort(error)
    const planning = this.#prepare(halt, fail, () => this.#wake())
    const { items } = this.plan
    for (let index = 0; !halt.aborted && !(this.plan.isComplete && index === items.length);) {
      const item = items[index]
      if (item?.isDone) {
        index++
      } else if (!item || this.#mustWait(item, running)) {
        await news()
      } else {
        index++
        running.add(item)
        void this.#copyItem(item, halt)
          .catch(fail)
          .finally(() => {
            running.delete(item)
            this.#wake()
          })
      }
    }
    while (running.size > 0) await news()
    await planning
    failed.signal.throwIfAborted()
    if (items.some(({ isDone }) => !isDone)) signal.throwIfAborted()
    // Its original is gone, or is not copied.
    await this.#discardEarlierPart()
    if (this.#request.preserveMode) await this.#finishFolders()
  }

  /** Ends the copy for good. Removes the part files, except for `keep`. Of those that cannot be reached, `partPath` has one. */
  async discardParts(keep?: string): Promise<void> {
    await Promise.all([...this.#begun].map((item) => this.#discardPart(item, keep)))
    if (this.#earlierPart !== keep) await this.#discardEarlierPart().catch(() => {})
  }

  /** Ends the copy for good, and leaves the part files to a later one. */
  release(): void {
    for (const item of this.#begun) this.#release(item)
  }

  /** Ends when both have, also after a failure: two runs at once would spoil the plan. */
  async #prepare(halt: AbortSignal, fail: (error: unknown) => void, onItems: () => void): Promise<void> {
    this.#isDirThere = makeFolders(this.ends.dst, this.#request.dir).then(
      () => true,
      (error: unknown) => {
        fail(error)
        return false
      },
    )
    await Promise.all([this.#isDirThere, this.plan.complete(this.ends, halt, onItems).catch(fail)])
  }

  /** A large file, which fills the connection, is copied alone. */
  #mustWait(item: Item, running: ReadonlySet<Item>): boolean {
    const unsuffixed = item.name.endsWith(PART_SUFFIX) && item.name.slice(0, -PART_SUFFIX.length)
    let [files, bytes] = [0, sizeOf(item)]
    for (const other of running) {
      // Two items of a request may have the same destination, and so may everything in them.
      const usesName = other.name === item.name || other.name === unsuffixed
      if (other === item.into || (usesName && this.#folderOf(other) === this.#folderOf(item))) return true
      if (other.isFilled) continue
      files++
      bytes += sizeOf(other)
    }
    if (files >= FILES_AT_ONCE || running.size >= MOST_RUNNING) return true
    return files > 0 && bytes > this.#pace.aheadBytes
  }

  #folderOf({ into }: Item): string | undefined {
    if (typeof into === 'string') return into
    return isPlace(into.place) ? into.place.path : undefined
  }

  async #copyItem(item: Item, halt: AbortSignal): Promise<void> {
    try {
      if (await this.#hasArrived(item)) item.place = 'finished'
      const place = (item.place ??= await this.#placeOf(item))
      // If it cannot be made, the whole copy fails.
      if (!(await this.#isDirThere)) return
      if (place instanceof RpcError) throw place
      item.isBegun = !isFolder(item)
      if (!isPlace(place)) this.bytesDone += sizeOf(item) - (item.written ?? 0)
      else if (isFolder(item)) await this.#makeFolder(item, place)
      else if (typeOf(item.facts) === 'file') await this.#copyFile(item, place, halt)
      else await this.#copyLink(item, place)
      if (!isFolder(item)) this[place === 'skipped' ? 'skipped' : 'filesDone']++
    } catch (error) {
      if (hasKind(error, 'SFTP_EXISTS') && isPlace(item.place) && !item.place.existing) {
        // Another copy has created it meanwhile.
        item.place = undefined
        return this.#copyItem(item, halt)
      }
      if (error instanceof RpcError && error.kind === 'TRANSFER_INCOMPLETE') item.incomplete = error
      if (!isOfOneFile(error) || isRefusal(item, error)) throw error
      await this.#discardPart(item)
      this.bytesDone -= item.written ?? 0
      item.place = error
      this.#leaveOut(item.from, error)
    }
    item.isDone = true
  }

  /** Whether the file was put in place before a pause, but the reply was lost with its channel. */
  async #hasArrived(item: Item): Promise<boolean> {
    const { isBegun, place } = item
    return isBegun === true && isPlace(place) && !place.existing && (await this.#isFinished(item, place.path))
  }

  async #placeOf(item: Item): Promise<NonNullable<Item['place']>> {
    const { src, dst } = this.ends
    const { into, facts } = item
    if (typeof into === 'object' && into.place instanceof RpcError) return into.place
    const folder = this.#folderOf(item)
    // Pipes, sockets and devices have no content to copy.
    if (folder === undefined || typeOf(facts) === 'other') return 'skipped'
    const path = dst.paths.join(folder, item.name)
    const existing = await unlessMissing(dst.lstat(path))
    // A link to a folder does not count as a folder: one that an earlier copy created may lead anywhere.
    const isFolderThere = existing && typeOf(existing) === 'dir'
    if (!existing || (isFolderThere && isFolder(item))) return { path, existing }
    if (this.#request.resume && (await this.#isFinished(item, path))) return 'finished'
    const action = await this.#onClash(item, path, existing)
    if (action === 'skip') return 'skipped'
    if (action === 'keepBoth') return { path: await this.#freeName(path) }
    // Copying a file onto itself gains nothing, and a link would be replaced by its target.
    if (src === dst && item.from === path) return 'skipped'
    if (isFolderThere) throw fileError('SFTP_EXISTS', path, 'A folder is not replaced by a file', 'folder')
    return (typeOf(existing) === 'symlink' && (await this.#behindLink(item, path))) || { path, existing }
  }

  /**
   * Whether an earlier attempt has copied this file, under its own name or beside another file: a copy has the date of
   * its original.
   */
  async #isFinished({ from, facts }: Item, path: string): Promise<boolean> {
    const { src, dst } = this.ends
    if (typeOf(facts) === 'symlink')
      return (await dst.readlink(path).catch(() => undefined)) === (await src.readlink(from))
    for (let number = 0; ; number++) {
      const found = await unlessMissing(dst.stat(number === 0 ? path : numberedName(dst, path, number)))
      if (!found) return false
      if (hasDateOf(facts, found) && found.size === facts.size && typeOf(found) === typeOf(facts)) return true
    }
  }

  /** The target of a link that is to be replaced. The link stays, and its target gets the new content. */
  async #behindLink(item: Item, link: string): Promise<Place | undefined> {
    const { src, dst } = this.ends
    const { paths } = dst
    if (typeOf(item.facts) === 'symlink') return undefined
    const path = (await unlessMissing(dst.realpath(link))) ?? (await this.#missingTarget(link))
    // An earlier copy from the same host may have created the link, to have another file overwritten.
    const root = await dst.realpath(this.#request.dir)
    if (src !== localFiles && !path.startsWith(paths.join(root, paths.sep))) return undefined
    const existing = await unlessMissing(dst.lstat(path))
    const type = existing && typeOf(existing)
    if (isFolder(item)) return type === 'dir' ? { path, existing } : undefined
    if (type === 'dir') throw fileError('SFTP_EXISTS', link, 'A folder is not replaced by a file', 'folder')
    return type === 'file' || !existing ? { path, existing } : undefined
  }

  /** The way to the missing file may lead over other links. */
  async #missingTarget(link: string): Promise<string> {
    const { dst } = this.ends
    const { paths } = dst
    const target = paths.resolve(paths.dirname(link), await dst.readlink(link))
    const folder = paths.dirname(target)
    return paths.join((await unlessMissing(dst.realpath(folder))) ?? folder, paths.basename(target))
  }

  /** A name that is neither taken nor wanted by another item that is still to be copied. */
  #freeName(path: string): Promise<string> {
    const { dst } = this.ends
    return freeName(dst, path, (candidate) => this.plan.names.has(dst.paths.basename(candidate)))
  }

  async #makeFolder({ facts }: Item, { path, existing }: Place): Promise<void> {
    const { dst } = this.ends
    if (existing && typeOf(existing) === 'dir') return
    if (existing) await unlessMissing(dst.unlink(path))
    await dst.mkdir(path, (facts.mode & COPIED_BITS) | OWNER_MAY_FILL)
  }

  async #copyLink({ from }: Item, { path, existing }: Place): Promise<void> {
    const { src, dst } = this.ends
    const target = await src.readlink(from)
    if (!existing) return dst.symlink(target, path)
    if (dst.paths.resolve(dst.paths.dirname(path), target) === path)
      throw fileError('SFTP_EXISTS', path, 'A file is not replaced by a link to itself', 'link')
    // The link is created first: if the file system has no links, the existing file must stay.
    const partPath = partStem(dst, path) + PART_SUFFIX
    await unlessMissing(dst.unlink(partPath))
    await dst.symlink(target, partPath).catch((error: unknown) => {
      throw aboutFile(error, partPath, path)
    })
    await unlessMissing(dst.unlink(path))
    await dst.rename(partPath, path)
  }

  async #copyFile(item: Item, place: Place, halt: AbortSignal): Promise<void> {
    const size = sizeOf(item)
    this.currentPath = item.from
    item.isFilled = false
    this.#begun.add(item)
    const onWritten = (position: number): void => {
      if (item.part === this.#earlierPart) this.#earlierPart = undefined
      this.bytesDone += position - (item.written ?? 0)
      this.bytesMoved += Math.max(0, position - (item.written ?? position))
      item.written = position
      if (position <= size) return
      halt.throwIfAborted()
      if (position > size + Math.max(size, MOST_GROWTH_BYTES))
        throw fileError('SFTP_FAILURE', item.from, `The file goes on after ${position} bytes, and may have no end`)
    }
    const check = await copyFile(item, place, {
      ...this.ends,
      options: this.#request,
      pace: this.#pace,
      // Small files are always finished, so that a pause leaves one part file at most.
      signal: size > this.#pace.aheadBytes ? halt : undefined,
      onWritten,
      onFilled: () => {
        item.isFilled = true
        this.#wake()
      },
      onMixed: () => this.mixed.length < MOST_NAMED && this.mixed.push(shownName(item.from)),
    })
    this.#release(item)
    if (this.verified !== 'size') this.verified = check ?? this.verified
  }

  async #discardPart(item: Item, keep?: string): Promise<void> {
    const { part, written, incomplete } = item
    if (incomplete) this.#leaveOut(item.from, incomplete)
    const remove = (): Promise<boolean> =>
      unlessMissing(this.ends.dst.unlink(part!)).then(
        () => true,
        () => false,
      )
    const isGone = !incomplete && part !== keep && (written === undefined || (await remove()))
    this.#release(item)
    if (!isGone) this.#begun.add(item)
  }

  async #discardEarlierPart(): Promise<void> {
    const part = this.#earlierPart
    if (part !== undefined && !isPartInUse(part)) await discardPart(this.ends.dst, part)
    this.#earlierPart = undefined
  }

  #release(item: Item): void {
    this.#begun.delete(item)
    if (item.part !== undefined) releasePart(item.part)
  }

  #leaveOut(path: string, error: RpcError): void {
    this.#firstError ??= error
    this.leftOut.count++
    if (this.leftOut.files.length < MOST_NAMED)
      this.leftOut.files.push({ path: shownName(path), error: error.toData() })
  }

  /**
   * Gives new folders the mode and date of their originals. Done last, from the innermost outwards: the mode may deny us
   * access, and each new file changes the date.
   */
  async #finishFolders(): Promise<void> {
    const { dst } = this.ends
    // A folder that an earlier attempt has finished gets its date again.
    const isOurs = ({ facts, place }: Item): boolean =>
      isPlace(place) && (!place.existing || (this.#request.resume === true && hasDateOf(facts, place.existing)))
    const made = this.plan.items.filter((item) => isFolder(item) && isOurs(item))
    const byDepth = Map.groupBy(made, ({ from }) => from.split(this.ends.src.paths.sep).length)
    for (const depth of [...byDepth.keys()].toSorted((a, b) => b - a)) {
      await forEachAtOnce(byDepth.get(depth)!, new AbortController().signal, ({ place, facts }) =>
        // Some file systems have no permissions, or refuse the date.
        isPlace(place)
          ? dst
              .changeItself(place.path, { mode: copiedMode(this.ends, facts), mtime: facts.mtime || undefined })
              .catch(() => {})
          : undefined,
      )
    }
  }
}

/** A copy may know only whole seconds. */
function hasDateOf(original: Facts, copy: Facts): boolean {
  return original.mtime > 0 && Math.floor(copy.mtime / 1000) === Math.floor(original.mtime / 1000)
}

function isPlace(place: Item['place']): place is Place {
  return typeof place === 'object' && !(place instanceof RpcError)
}

/** Whether the destination takes nothing more, since its disk or a quota is full. */
function isRefusal({ place, written = Infinity, facts }: Item, error: RpcError): boolean {
  if (isFull(error)) return true
  return hasKind(error, 'SFTP_FAILURE') && isPlace(place) && error.details?.path === place.path && written < facts.size
}

export function isFull({ details }: RpcError): boolean {
  return details?.variant === 'ENOSPC' || details?.variant === 'EDQUOT'
}
