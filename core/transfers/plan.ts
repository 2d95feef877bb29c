import { unlessMissing } from '#core-model/errors'
import { type Facts, fileError, type FileSystem, typeOf } from '../files/file-system.ts'
import { ownPath, walker } from '../files/walk.ts'

export interface Ends {
  src: FileSystem
  dst: FileSystem
}

/** One entry to copy, and its progress. */
export interface Item {
  readonly from: string
  readonly facts: Facts
  /** The destination folder; a path for the items that the request names. */
  readonly into: Item | string
  readonly name: string
  /** Set once it is decided, and kept during a pause. */
  place?: Place | 'skipped'
  /** How many bytes are written, once the part file belongs to this copy. */
  written?: number
  isDone?: true
}

export interface Place {
  path: string
  /** The existing file to replace, or the existing folder to copy into. */
  existing?: Facts
}

/**
 * Lists folders before their content. Links that the request names stand for their targets; links below them are copied
 * as links.
 */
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
