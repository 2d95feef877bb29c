import { unlessMissing } from '#core-model/errors'
import { newMark } from '#core-model/ids'
import { aboutFile, RpcError } from '#rpc/errors'
import type { LeftOut } from '#rpc/types'
import { type Facts, fileError, hasKind, PERMISSION_BITS, typeOf } from '../files/file-system.ts'
import { shownName } from '../files/names.ts'
import { forEachAtOnce } from '../files/walk.ts'
import { COPIED_BITS, discardBegun, partPath } from './begun.ts'
import { type Check, copiedMode, copyFile, type CopyOptions } from './copy-file.ts'
import { Pace } from './pace.ts'
import { hasDateOf, type OnClash, Places, type PlacesRequest } from './places.ts'
import {
  type Ends,
  folderOf,
  isFolder,
  isOfOneFile,
  type Item,
  makeFolders,
  type Place,
  Plan,
  sizeOf,
  type Source,
} from './plan.ts'
import { isFull } from './put-in-place.ts'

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
/** How often somebody may change a file before it is left out. After a drop, the host may still be writing it. */
const MOST_LOOKS = 5
/** The account of a copy names this many files, and counts the others. */
const MOST_NAMED = 100

export interface CopyRequest extends CopyOptions, PlacesRequest {
  sources: readonly Source[]
  dir: string
  /** Is in the names of all that the copy begins. `resume` goes on from what has the same. */
  mark?: string | undefined
}

/**
 * Copies files and folders as far as possible, and records what it has to leave out. Can be paused, and resumed on other
 * channels.
 */
export class Copy {
  ends: Ends
  readonly plan: Plan
  readonly places: Places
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
  /** Settles once the destination folder is there, or the copy has failed. Meanwhile, the first items are looked up. */
  #dirMade = Promise.resolve()
  readonly #request: CopyRequest
  readonly #mark: string
  readonly #pace = new Pace()
  /** Files that are being copied, in the order in which they were started. */
  readonly #begun = new Set<Item>()
  /** Whether an earlier attempt may have left files that it had begun. Their originals may be gone. */
  #hasOlder: boolean
  readonly #onSince: () => void
  /** Something has happened for which `run` may be waiting. */
  #wake = (): void => {}

  /** `onSince` is called once the copy has begun to write: see `places.since`. */
  constructor(ends: Ends, request: CopyRequest, onClash: OnClash, onSince = () => {}) {
    this.ends = ends
    this.#onSince = onSince
    this.#request = request
    this.#mark = request.mark ?? newMark()
    this.#hasOlder = request.resume === true
    this.plan = new Plan(ends, request.sources, request.dir, (path, error) => this.#leaveOut(path, error))
    this.places = new Places(this.plan, request, onClash)
  }

  /** Whether part files may remain if the copy ends now. */
  get hasRemains(): boolean {
    return this.#hasOlder || this.#begun.size > 0
  }

  get isDone(): boolean {
    return this.plan.isComplete && this.plan.items.every((item) => item.isDone)
  }

  /** Whether existing files are incomplete, but will soon be whole. */
  get isRewriting(): boolean {
    return [...this.#begun].some((item) => item.isRewriting)
  }

  /** Set if an existing file has only the beginning of its new content, which it gets if the copy goes on. */
  get incomplete(): RpcError | undefined {
    return [...this.#begun].find((item) => item.incomplete)?.incomplete
  }

  /** Set if anything was left out. */
  get failure(): RpcError | undefined {
    const { count, files } = this.leftOut
    const message = `${count} files or folders were not copied.`
    if (count > 1) return new RpcError('TRANSFER_FAILED', message, { variant: 'leftOut', count })
    return files[0] && RpcError.fromData(files[0].error)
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
    this.#dirMade = makeFolders(this.ends.dst, this.#request.dir).catch(fail)
    const planning = this.plan.complete(this.ends, halt, () => this.#wake()).catch(fail)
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
    // Two runs at once would spoil the plan.
    await Promise.all([this.#dirMade, planning])
    this.places.wasInterrupted ||= halt.aborted
    failed.signal.throwIfAborted()
    if (!this.isDone) signal.throwIfAborted()
    await this.discardParts()
    if (this.#request.preserveMode) await this.#finishFolders()
  }

  /** Deletes what was begun and is not needed any more, as far as the host can be reached. */
  async discardParts(): Promise<void> {
    await Promise.all([...this.#begun].map((item) => this.#discardPart(item)))
    if (!this.#hasOlder || this.incomplete) return
    const { src, dst } = this.ends
    const { sources, dir } = this.#request
    const paths = sources.map(({ path, name }) => dst.paths.join(dir, name ?? src.paths.basename(path)))
    this.#hasOlder = await discardBegun(dst, [...paths, ...this.places.elsewhere], this.#mark).then(
      () => false,
      () => true,
    )
  }

  /** A large file, which fills the connection, is copied alone. */
  #mustWait(item: Item, running: ReadonlySet<Item>): boolean {
    let [files, bytes] = [0, sizeOf(item)]
    for (const other of running) {
      // Two items of a request may have the same destination, and so may everything in them.
      const isSame = other.name === item.name && folderOf(other) === folderOf(item)
      if (other === item.into || isSame) return true
      if (other.isFilled) continue
      files++
      bytes += sizeOf(other)
    }
    if (files >= FILES_AT_ONCE || running.size >= MOST_RUNNING) return true
    return files > 0 && bytes > this.#pace.aheadBytes
  }

  async #copyItem(item: Item, halt: AbortSignal): Promise<void> {
    try {
      const found = await this.places.find(item, this.ends)
      if (typeof found === 'string') {
        this.bytesDone += sizeOf(item) - (item.written ?? 0)
        item.incomplete = undefined
      } else {
        item.place = found
        // If it cannot be made, the whole copy fails.
        await this.#dirMade
        if (halt.aborted) return
        if (isFolder(item)) await this.#makeFolder(item, found)
        else if (typeOf(item.facts) === 'file') await this.#copyFile(item, found, halt)
        else await this.#copyLink(item, found)
        // Answers that count for all say where to look.
        if (this.places.conflict !== 'ask' && !isFolder(item)) this.places.elsewhere.delete(found.path)
      }
      if (!isFolder(item)) this[found === 'skipped' ? 'skipped' : 'filesDone']++
    } catch (error) {
      if (await this.#hasNews(item, error)) return this.#copyItem(item, halt)
      if (error instanceof RpcError && error.kind === 'TRANSFER_INCOMPLETE') item.incomplete = error
      if (!isOfOneFile(error) || isRefusal(item, error)) throw error
      this.bytesDone -= item.written ?? 0
      item.place = undefined
      item.error = error
      this.#leaveOut(item.from, error)
    }
    item.isDone = true
  }

  /** Whether somebody has created or changed the file meanwhile, so that it has to be looked at again. */
  async #hasNews(item: Item, error: unknown): Promise<boolean> {
    const { place, looks = 1 } = item
    if (!place || !(error instanceof RpcError)) return false
    if (!place.existing) return error.kind === 'SFTP_EXISTS'
    if (error.kind !== 'FILE_CHANGED' || looks === MOST_LOOKS) return false
    item.looks = looks + 1
    // An older one is another file, to which somebody has led the path.
    const now = await unlessMissing(this.ends.dst.lstat(place.path))
    return now !== undefined && this.places.isSince(now)
  }

  async #makeFolder({ facts }: Item, { path, existing }: Place): Promise<void> {
    const { dst } = this.ends
    if (existing && typeOf(existing) === 'dir') return
    if (existing) await unlessMissing(dst.unlink(path))
    await dst.mkdir(path, (facts.mode & COPIED_BITS) | OWNER_MAY_FILL)
    if (!this.#request.preserveMode) return
    // The umask may have removed some bits, and an attempt that goes on later leaves existing folders as they are. With
    // setgid, this has to wait for the files: an account that is not in the group loses that bit by any change.
    const mode = copiedMode(this.ends, facts) | OWNER_MAY_FILL
    const made = await dst.lstat(path).catch(() => undefined)
    if (made && inheritedBits(made) === 0) await dst.changeItself(path, { mode }).catch(() => {})
  }

  async #copyLink(item: Item, { path, existing }: Place): Promise<void> {
    const { src, dst } = this.ends
    const target = await src.readlink(item.from)
    if (!existing) return dst.symlink(target, path)
    if (dst.paths.resolve(dst.paths.dirname(path), target) === path)
      throw fileError('SFTP_EXISTS', path, 'A file is not replaced by a link to itself', 'link')
    // The link is created first: if the file system has no links, the existing file must stay.
    const part = (item.part = partPath(dst, path, this.#mark, item))
    this.#begun.add(item)
    await unlessMissing(dst.unlink(part))
    await dst.symlink(target, part).catch((error: unknown) => {
      throw aboutFile(error, part, path)
    })
    await dst.replace(part, path)
    this.#begun.delete(item)
  }

  async #copyFile(item: Item, place: Place, halt: AbortSignal): Promise<void> {
    const { places } = this
    this.currentPath = item.from
    item.isFilled = false
    item.incomplete = undefined
    this.#begun.add(item)
    const onWritten = (position: number): void => {
      this.bytesDone += position - (item.written ?? 0)
      this.bytesMoved += Math.max(0, position - (item.written ?? position))
      item.written = position
      const size = sizeOf(item)
      if (position <= size) return
      halt.throwIfAborted()
      if (position > size + Math.max(size, MOST_GROWTH_BYTES))
        throw fileError('SFTP_FAILURE', item.from, `The file goes on after ${position} bytes, and may have no end`)
    }
    const check = await copyFile(item, place, {
      ...this.ends,
      options: this.#request,
      mark: this.#mark,
      pace: this.#pace,
      // Small files are always finished, so that a pause leaves few part files.
      signal: sizeOf(item) > this.#pace.aheadBytes ? halt : undefined,
      onWritten,
      onBegun: places.since === undefined ? ({ mtime }) => this.#noteSince(mtime) : undefined,
      onFilled: () => {
        item.isFilled = true
        this.#wake()
        // On a slow line, it arrives long after a cancel, when somebody may have written the file.
        if (halt.reason instanceof RpcError && halt.reason.kind === 'TRANSFER_CANCELLED') throw halt.reason
      },
      onMixed: () => this.mixed.length < MOST_NAMED && this.mixed.push(shownName(item.from)),
    })
    this.#begun.delete(item)
    if (this.verified !== 'size') this.verified = check ?? this.verified
  }

  #noteSince(mtime: number): void {
    if (mtime === 0 || this.places.since !== undefined) return
    this.places.since = mtime
    this.#onSince()
  }

  async #discardPart(item: Item): Promise<void> {
    const { part, written, incomplete } = item
    // Nothing else may have all of the content.
    if (part === undefined || incomplete) return
    try {
      await unlessMissing(this.ends.dst.unlink(part))
    } catch (error) {
      // An account that may not create it may not delete it either.
      if (written !== undefined || !isOfOneFile(error)) return
    }
    this.#begun.delete(item)
  }

  #leaveOut(path: string, error: RpcError): void {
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
    const isOurs = (facts: Facts, existing: Facts | undefined): boolean =>
      !existing || (this.#request.resume === true && hasDateOf(facts, existing))
    const made = this.plan.items.flatMap(({ from, facts, place }) =>
      place && typeOf(facts) === 'dir' && isOurs(facts, place.existing) ? [{ from, facts, path: place.path }] : [],
    )
    const byDepth = Map.groupBy(made, ({ from }) => from.split(this.ends.src.paths.sep).length)
    for (const depth of [...byDepth.keys()].toSorted((a, b) => b - a)) {
      await forEachAtOnce(byDepth.get(depth)!, new AbortController().signal, async ({ facts, path }) => {
        const wanted = copiedMode(this.ends, facts)
        const found = await dst.lstat(path).catch(() => undefined)
        if (!found) return
        const mode = (found.mode & COPIED_BITS) === wanted ? undefined : inheritedBits(found) | wanted
        // Some file systems have no permissions, or refuse the date.
        await dst.changeItself(path, { mode, mtime: facts.mtime || undefined }).catch(() => {})
      })
    }
  }
}

/** What a folder has from the one above it. With setgid, new files get the same group. */
function inheritedBits({ mode }: Facts): number {
  return mode & PERMISSION_BITS & ~COPIED_BITS
}

/**
 * Whether the destination takes nothing more, since its disk or a quota is full. Few hosts say so: they only refuse the
 * rest of a file.
 */
function isRefusal({ place, written = Infinity, facts }: Item, error: RpcError): boolean {
  const { path, variant } = error.details ?? {}
  if (isFull(error)) return true
  return hasKind(error, 'SFTP_FAILURE') && variant === undefined && path === place?.path && written < facts.size
}
