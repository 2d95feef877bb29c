import { type Facts, fileError, type FileSystem, typeOf, unlessMissing } from '../files/file-system.ts'
import { ownPath, walker } from '../files/walk.ts'

export interface Ends {
  src: FileSystem
  dst: FileSystem
}

/** One entry to copy, and how far it has come. */
export interface Item {
  readonly from: string
  readonly facts: Facts
  /** The folder that it goes into; a path for the items that were named. */
  readonly into: Item | string
  readonly name: string
  /** Set once it is decided, and kept over a pause. */
  place?: Place | 'skipped'
  /** How much of it the destination holds, once its part file is ours. */
  written?: number
  isDone?: true
}

export interface Place {
  path: string
  /** What stands there and is to be replaced, or the folder that is to be filled. */
  existing?: Facts
}

/** Every folder stands before what it holds. The links that are named stand for their targets, those below do not. */
export async function planCopy(
  { src, dst }: Ends,
  sources: readonly { path: string; name?: string }[],
  dir: string,
  signal: AbortSignal,
): Promise<Item[]> {
  const items: Item[] = []
  const walk = walker(src, signal)
  for (const source of sources) {
    const root = src.paths.normalize(ownPath(src, source.path))
    const facts = (await unlessMissing(src.stat(root))) ?? (await src.lstat(root))
    if (typeOf(facts) === 'other') throw fileError('SFTP_FAILURE', root, 'Neither a file nor a folder')
    const folders = new Map<string, Item>()
    const enter = (from: string, facts: Facts): void => {
      const name = (from === root && source.name) || src.paths.basename(from)
      if (!isName(dst, name)) throw fileError('SFTP_FAILURE', from, 'The destination cannot hold this name')
      const item = { from, facts, name, into: from === root ? dir : folders.get(src.paths.dirname(from))! }
      if (typeOf(facts) === 'dir') folders.set(from, item)
      items.push(item)
    }
    await walk(root, facts, { enter })
  }
  return items
}

export function isFolder({ facts }: Item): boolean {
  return typeOf(facts) === 'dir'
}

/** What counts as its bytes. */
export function sizeOf({ facts }: Item): number {
  return typeOf(facts) === 'file' ? facts.size : 0
}

/** Makes a folder with all that is missing above it. */
export async function makeFolders(files: FileSystem, path: string): Promise<void> {
  const facts = await unlessMissing(files.stat(path))
  if (facts && typeOf(facts) !== 'dir') throw fileError('SFTP_FAILURE', path, 'Not a folder')
  if (facts) return
  const above = files.paths.dirname(path)
  if (above !== path) await makeFolders(files, above)
  await files.mkdir(path).catch(async (error: unknown) => {
    // Another transfer may have been faster.
    if (!(await unlessMissing(files.stat(path)))) throw error
  })
}

/** On Windows a backslash or a colon in a host's name would lead out of the destination. */
function isName({ paths }: FileSystem, name: string): boolean {
  return !/^\.{0,2}$/.test(name) && !(paths.sep === '\\' && /[\\:]/.test(name))
}
