import { unlessMissing } from '#core-model/errors'
import { RpcError } from '#rpc/errors'
import { type Facts, fileError, type FileSystem, typeOf } from '../files/file-system.ts'
import { Lister } from '../files/listing.ts'
import { ownPath } from '../files/walk.ts'
import { PART_SUFFIX } from './begun.ts'

/** Enough to hide the latency of a distant host, and far below the number of handles that servers allow. */
const AT_ONCE = 32

const OF_ONE_FILE: ReadonlySet<string> = new Set([
  'SFTP_NO_SUCH_FILE',
  'SFTP_PERMISSION_DENIED',
  'SFTP_FAILURE',
  'SFTP_NOT_EMPTY',
  'SFTP_EXISTS',
  'TRANSFER_FAILED',
  'FILE_CHANGED',
])

export interface Ends {
  src: FileSystem
  dst: FileSystem
}

/** A path to copy, and the name of the copy if that differs. */
export interface Source {
  path: string
  name?: string
}

/** One entry to copy, and its progress. */
export interface Item {
  readonly from: string
  /** Of the version that is copied. */
  facts: Facts
  /** The destination folder; a path for the items that the request names. */
  readonly into: Item | string
  readonly name: string
  /** Set once it is decided, and kept during a pause. */
  place?: Place | undefined
  /** Why the item is left out. */
  error?: RpcError
  /** The path of its part file, once that may exist. */
  part?: string
  written?: number
  /** The existing file itself is being written. */
  isRewriting?: boolean
  /** Set if that was cut off: see `rewrite`. */
  incomplete?: RpcError | undefined
  /** The part file is complete. */
  isFilled?: boolean
  /** How often its place was looked at, since somebody had changed it. */
  looks?: number
  isDone?: true
}

export interface Place {
  path: string
  /** The existing file to replace, or the existing folder to copy into. */
  existing?: Facts
}

/**
 * The items of a copy, which are found while the first ones are copied. Folders come before their content. Links that
 * the request names stand for their targets; links below them are copied as links.
 */
export class Plan {
  readonly items: Item[] = []
  /** The names of all sources and items, wherever they lie. */
  readonly names: Set<string>
  readonly dir: string
  totalBytes = 0
  totalFiles = 0
  readonly #onUnreadable: (path: string, error: RpcError) => void
  /** What the request names, and then the folders, whose content is listed in this order. */
  readonly #found: (Source | Item)[]
  #followed = 0

  constructor(
    { src }: Ends,
    sources: readonly Source[],
    dir: string,
    onUnreadable: (path: string, error: RpcError) => void,
  ) {
    this.#found = [...sources]
    this.dir = dir
    this.#onUnreadable = onUnreadable
    this.names = new Set(sources.map(({ path, name }) => name ?? src.paths.basename(path)))
  }

  get isComplete(): boolean {
    return this.#followed === this.#found.length
  }

  /** Calls `onItems` whenever there are new ones. After an error or an abort, it can be called again to go on. */
  async complete(ends: Ends, signal: AbortSignal, onItems: () => void): Promise<void> {
    const lister = new Lister(ends.src, signal)
    while (!this.isComplete) {
      signal.throwIfAborted()
      const next = this.#found.slice(this.#followed, this.#followed + AT_ONCE)
      const answers = await Promise.all(next.map((found) => this.#follow(found, ends, lister)))
      this.#followed += next.length
      for (const answer of answers) {
        if ('error' in answer) this.#onUnreadable(answer.path, answer.error)
        else for (const item of answer.items) this.#add(item, ends.dst)
      }
      onItems()
    }
  }

  #add(item: Item, dst: FileSystem): void {
    if (!isName(dst, item.name))
      return this.#onUnreadable(
        item.from,
        fileError('SFTP_FAILURE', item.from, 'The destination cannot hold this name'),
      )
    this.names.add(item.name)
    this.totalBytes += sizeOf(item)
    if (isFolder(item)) this.#found.push(item)
    else this.totalFiles++
    this.items.push(item)
  }

  async #follow(
    found: Source | Item,
    { src }: Ends,
    lister: Lister,
  ): Promise<{ items: Item[] } | { path: string; error: RpcError }> {
    const path = 'from' in found ? found.from : src.paths.normalize(ownPath(src, found.path))
    try {
      const items: Item[] = []
      if ('from' in found) {
        for (const { name, facts } of await lister.list(path)) {
          // Another copy has begun it, here or elsewhere, and may go on at any time.
          if (name.endsWith(PART_SUFFIX) && typeOf(facts) === 'file') continue
          items.push({ from: src.paths.join(path, name), facts, into: found, name })
        }
      } else {
        const facts = (await unlessMissing(src.stat(path))) ?? (await src.lstat(path))
        if (typeOf(facts) === 'other') throw fileError('SFTP_FAILURE', path, 'Neither a file nor a folder')
        items.push({ from: path, facts, into: this.dir, name: found.name ?? src.paths.basename(path) })
      }
      return { items }
    } catch (error) {
      if (!isOfOneFile(error)) throw error
      return { path, error }
    }
  }
}

/** Whether an error concerns only the file that it names, so that others can still be copied. */
export function isOfOneFile(error: unknown): error is RpcError {
  return error instanceof RpcError && OF_ONE_FILE.has(error.kind)
}

/** The folder at the destination. Undefined if that is not copied. */
export function folderOf({ into }: Item): string | undefined {
  return typeof into === 'string' ? into : into.place?.path
}

export function isFolder({ facts }: Item): boolean {
  return typeOf(facts) === 'dir'
}

/** The bytes to copy, for the total. */
export function sizeOf({ facts }: Item): number {
  return typeOf(facts) === 'file' ? facts.size : 0
}

/** Creates a folder and all missing folders above it. */
export async function makeFolders(files: FileSystem, path: string): Promise<void> {
  const facts = await unlessMissing(files.stat(path))
  if (facts && typeOf(facts) !== 'dir') throw fileError('SFTP_FAILURE', path, 'Not a folder')
  if (facts) return
  const above = files.paths.dirname(path)
  if (above !== path) await makeFolders(files, above)
  await files.mkdir(path).catch(async (error: unknown) => {
    // Another transfer may have created it meanwhile.
    if (!(await unlessMissing(files.stat(path)))) throw error
  })
}

/** On Windows, a backslash or a colon in a host's file name would lead out of the destination. */
function isName({ paths }: FileSystem, name: string): boolean {
  return !/^\.{0,2}$/.test(name) && !(paths.sep === '\\' && /[\\:]/.test(name))
}
