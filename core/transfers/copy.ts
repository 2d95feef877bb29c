import { unlessMissing } from '#core-model/errors'
import type { Result } from '#rpc/methods'
import { freeName } from '../files/entries.ts'
import { type Facts, fileError, typeOf } from '../files/file-system.ts'
import { type Check, COPIED_BITS, copyFile, type CopyOptions, PART_SUFFIX } from './copy-file.ts'
import { Pace } from './pace.ts'
import { type Ends, isFolder, type Item, type Place, sizeOf } from './plan.ts'

/**
 * Small files mostly wait for replies. With half as many, copying takes a fifth longer; with more, the host would run
 * out of file handles.
 */
const FILES_AT_ONCE = 64
const OWNER_MAY_FILL = 0o700

/** Decides what happens to an item whose name exists at the destination. Rejects to end the copy. */
export type OnClash = (
  item: Item,
  path: string,
  existing: Facts,
) => Promise<Exclude<Result<'xfer.conflict'>['action'], 'cancel'>>

/** Copies a list of items. Can be paused, and resumed on other channels. */
export class Copy {
  ends: Ends
  bytesDone = 0
  /** Excludes what was skipped, or found in a part file. */
  bytesMoved = 0
  filesDone = 0
  skipped = 0
  currentPath = ''
  /** The weakest verification of all files. */
  verified: Check | undefined
  /** In the order in which they were started. */
  readonly partPaths = new Set<string>()
  readonly #items: readonly Item[]
  readonly #options: CopyOptions
  readonly #onClash: OnClash
  readonly #pace = new Pace()
  #ownNames: ReadonlySet<string> | undefined

  constructor(ends: Ends, items: readonly Item[], options: CopyOptions, onClash: OnClash) {
    this.ends = ends
    // Copied in this order, since the part file of "a" would replace a file "a.velmarchpart" that was copied before it.
    const suffixesOf = ({ from }: Item): number => from.split(PART_SUFFIX).length
    this.#items = items.toSorted((a, b) => suffixesOf(a) - suffixesOf(b))
    this.#options = options
    this.#onClash = onClash
  }

  /**
   * Copies the remaining items. After a failure or a pause it starts no new ones, and ends when all running ones have.
   */
  async run(signal: AbortSignal): Promise<void> {
    const failed = new AbortController()
    const halt = AbortSignal.any([signal, failed.signal])
    const running = new Set<Item>()
    let onEnd = (): void => {}
    const oneEnds = (): Promise<void> => new Promise((resolve) => (onEnd = resolve))
    for (const item of this.#items) {
      if (item.isDone) continue
      while (this.#mustWait(item, running)) await oneEnds()
      if (halt.aborted) break
      running.add(item)
      void this.#copyItem(item, halt)
        .catch((error: unknown) => failed.abort(error))
        .finally(() => {
          running.delete(item)
          onEnd()
        })
    }
    while (running.size > 0) await oneEnds()
    failed.signal.throwIfAborted()
    if (this.#items.some(({ isDone }) => !isDone)) signal.throwIfAborted()
    if (this.#options.preserveMode) await this.#setFolderModes()
  }

  /** Removes the part files, except for `keep`. Part files that cannot be reached remain. */
  async discardParts(keep?: string): Promise<void> {
    const paths = [...this.partPaths].filter((path) => path !== keep)
    await Promise.allSettled(paths.map((path) => this.ends.dst.unlink(path)))
  }

  /** A large file, which fills the connection, is copied alone. */
  #mustWait(item: Item, running: ReadonlySet<Item>): boolean {
    const unsuffixed = item.name.endsWith(PART_SUFFIX) && item.name.slice(0, -PART_SUFFIX.length)
    let bytes = sizeOf(item)
    for (const other of running) {
      // Two items of a request may have the same destination, and so may everything in them.
      const usesName = other.name === item.name || other.name === unsuffixed
      if (other === item.into || (usesName && this.#folderOf(other) === this.#folderOf(item))) return true
      bytes += sizeOf(other)
    }
    return running.size >= FILES_AT_ONCE || (running.size > 0 && bytes > this.#pace.aheadBytes)
  }

  #folderOf({ into }: Item): string | undefined {
    if (typeof into === 'string') return into
    return typeof into.place === 'object' ? into.place.path : undefined
  }

  async #copyItem(item: Item, halt: AbortSignal): Promise<void> {
    const place = (item.place ??= await this.#placeOf(item))
    if (place === 'skipped') {
      this.bytesDone += sizeOf(item)
      if (!isFolder(item)) this.skipped++
    } else if (isFolder(item)) {
      await this.#makeFolder(item, place)
    } else {
      this.currentPath = item.from
      await (typeOf(item.facts) === 'file' ? this.#copyFile(item, place, halt) : this.#copyLink(item, place))
      this.filesDone++
    }
    item.isDone = true
  }

  async #placeOf(item: Item): Promise<Place | 'skipped'> {
    const { src, dst } = this.ends
    const folder = this.#folderOf(item)
    // Pipes, sockets and devices have no content to copy.
    if (folder === undefined || typeOf(item.facts) === 'other') return 'skipped'
    const path = dst.paths.join(folder, item.name)
    const existing = await unlessMissing(dst.lstat(path))
    // A link to a folder does not count as a folder: one that an earlier copy created may lead anywhere.
    const isFolderThere = existing && typeOf(existing) === 'dir'
    if (!existing || (isFolderThere && isFolder(item))) return { path, existing }
    const action = await this.#onClash(item, path, existing)
    if (action === 'skip') return 'skipped'
    if (action === 'keepBoth') return { path: await this.#freeName(path) }
    // Copying a file onto itself gains nothing, and a link would be replaced by its target.
    if (src === dst && item.from === path) return 'skipped'
    if (isFolderThere) throw fileError('SFTP_EXISTS', path, 'A folder is not replaced by a file')
    return { path, existing }
  }

  /** A name that is neither taken nor wanted by another item that is still to be copied. */
  #freeName(path: string): Promise<string> {
    const { dst } = this.ends
    const names = (this.#ownNames ??= new Set(this.#items.map(({ name }) => name)))
    return freeName(dst, path, (candidate) => names.has(dst.paths.basename(candidate)))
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
      throw fileError('SFTP_EXISTS', path, 'A file is not replaced by a link to itself')
    // The link is created first: if the file system has no links, the existing file must stay.
    const partPath = path + PART_SUFFIX
    await unlessMissing(dst.unlink(partPath))
    await dst.symlink(target, partPath)
    await unlessMissing(dst.unlink(path))
    await dst.rename(partPath, path)
  }

  async #copyFile(item: Item, place: Place, halt: AbortSignal): Promise<void> {
    // Small files are always finished, so that a pause leaves one part file at most.
    const signal = sizeOf(item) > this.#pace.aheadBytes ? halt : undefined
    const partPath = place.path + PART_SUFFIX
    const onWritten = (position: number): void => {
      this.partPaths.add(partPath)
      this.bytesDone += position - (item.written ?? 0)
      this.bytesMoved += Math.max(0, position - (item.written ?? position))
      item.written = position
      // A file that is longer than reported may be endless.
      if (position > sizeOf(item)) halt.throwIfAborted()
    }
    const check = await copyFile(item, place, {
      ...this.ends,
      options: this.#options,
      pace: this.#pace,
      signal,
      onWritten,
    })
    this.partPaths.delete(partPath)
    if (this.verified !== 'size') this.verified = check ?? this.verified
  }

  /** Done last, from the innermost folder outwards: the final modes may deny us access. */
  async #setFolderModes(): Promise<void> {
    for (const { place, facts } of this.#items.filter(isFolder).toReversed()) {
      if (typeof place === 'object') await this.ends.dst.chmod(place.path, facts.mode & COPIED_BITS)
    }
  }
}
