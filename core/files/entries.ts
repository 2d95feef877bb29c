import { unlessMissing } from '#core-model/errors'
import { MAX_LINE_BYTES } from '#rpc/lines'
import type { Result } from '#rpc/methods'
import type { FsEntry } from '#core-model/files/fs-entry'
import { type Facts, fileError, type FileSystem, typeOf } from './file-system.ts'
import { Lister } from './listing.ts'
import { pathBytes, shownName } from './names.ts'
import { forEachAtOnce } from './walk.ts'

/** Leaves room in the message for the fields around the list. */
const LONGEST_LIST_BYTES = MAX_LINE_BYTES - 1024
/** Several times what fits into a message, since hidden entries may be left out. */
const MOST_ENTRIES = 250_000
/** The limits that Linux has. */
const MOST_LINKS = 40
const LONGEST_PATH = 4096

export async function listFolder(
  files: FileSystem,
  wanted: string,
  showHidden: boolean,
  signal: AbortSignal,
): Promise<Result<'fs.list'>> {
  const path = await resolveFolder(files, wanted)
  const all = await new Lister(files, MOST_ENTRIES, signal).list(path)
  const children = all.filter(({ name }) => showHidden || !isHidden(name))
  const entries = Array.from<Result<'fs.list'>['entries'][number]>({ length: children.length })
  let bytes = Buffer.byteLength(JSON.stringify(path))
  await forEachAtOnce(children, signal, async ({ name, facts }, index) => {
    const { path: entryPath, ...entry } = await describe(files, files.paths.join(path, name), facts)
    entries[index] = entry.name === name ? entry : { ...entry, path: entryPath }
    // Measured after each entry, because the server also chooses how long link targets are.
    bytes += Buffer.byteLength(JSON.stringify(entries[index])) + 1
    if (bytes > LONGEST_LIST_BYTES) {
      throw fileError('SFTP_FAILURE', path, `The folder holds ${children.length} entries, too many to be shown`)
    }
  })
  return { path, entries }
}

export async function describe(files: FileSystem, path: string, facts: Facts): Promise<FsEntry> {
  const name = files.paths.basename(path) || path
  const type = typeOf(facts)
  return {
    name: shownName(name),
    ...(!name.isWellFormed() && { nameB64: pathBytes(name).toString('base64') }),
    path,
    type,
    ...facts,
    ...(type === 'symlink' && (await describeLink(files, path))),
    hidden: isHidden(name),
  }
}

/** Returns "notes (1).txt". */
export function numberedName({ paths }: FileSystem, path: string, number: number): string {
  const { dir, base } = paths.parse(path)
  const [, stem, extension = ''] = /^(.+?)((?:\.tar)?\.[^. ]+)?$/s.exec(base) ?? ['', 'copy']
  return paths.join(dir, `${stem} (${number})${extension}`)
}

/** Returns the name with the first number that is not taken, neither in the folder nor by `isPromised`. */
export async function freeName(
  files: FileSystem,
  path: string,
  isPromised?: (path: string) => boolean,
): Promise<string> {
  for (let number = 1; ; number++) {
    const candidate = numberedName(files, path, number)
    if (!(await unlessMissing(files.lstat(candidate))) && !isPromised?.(candidate)) return candidate
  }
}

/** Links in an absolute path are kept, so that "up" leads back the way the person came. */
async function resolveFolder(files: FileSystem, path: string): Promise<string> {
  const { paths, home } = files
  if (/^(?:~?$|~\/)/.test(path)) return paths.resolve(home, path.slice(2))
  return paths.isAbsolute(path) ? paths.resolve(path) : files.realpath(path)
}

function isHidden(name: string): boolean {
  return name.startsWith('.')
}

async function describeLink(files: FileSystem, path: string): Promise<Pick<FsEntry, 'linkTarget' | 'linkTargetType'>> {
  // A link that may not be read is still listed, without its target.
  const unknown = (): undefined => undefined
  const [linkTarget, linkTargetType] = await Promise.all([
    files.readlink(path).catch(unknown),
    linkEnd(files, path).catch(unknown),
  ])
  return { linkTarget, linkTargetType }
}

async function linkEnd(files: FileSystem, path: string): Promise<FsEntry['linkTargetType']> {
  const end = await unlessMissing(files.stat(path))
  if (end) return typeOf(end) === 'dir' ? 'dir' : 'file'
  // SFTP reports a broken link and a loop with the same code, so the links are followed here.
  const passed = new Set<string>()
  while (!passed.has(path) && passed.size < MOST_LINKS && path.length <= LONGEST_PATH) {
    passed.add(path)
    const target = await unlessMissing(files.readlink(path))
    if (target === undefined) return 'broken'
    path = files.paths.resolve(files.paths.dirname(path), target)
  }
  return 'loop'
}
