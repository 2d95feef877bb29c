import { unlessMissing } from '#core-model/errors'
import type { Result } from '#rpc/methods'
import type { FsEntry } from '#core-model/files/fs-entry'
import { type Child, type Facts, fileError, type FileSystem, typeOf } from './file-system.ts'
import { Lister } from './listing.ts'
import { pathBytes, shownName } from './names.ts'
import { forEachAtOnce } from './walk.ts'

/** Some 60,000 entries. A window could not show many more, and a server also chooses how long link targets are. */
const LONGEST_LIST = 8_000_000
/** Turning this many characters into text takes 1 ms. */
const PART_LENGTH = 64_000
/** The characters of an entry without its name and its link's target. */
const ENTRY_LENGTH = 120
/** Several times what fits into a list, since hidden entries may be left out. */
const MOST_ENTRIES = 250_000
/** The limits that Linux has. */
const MOST_LINKS = 40
const LONGEST_PATH = 4096

type Entries = Result<'fs.list'>['entries']

/** Passes most of a long list to `sendPart` while the rest is still being read. */
export async function listFolder(
  files: FileSystem,
  wanted: string,
  showHidden: boolean,
  signal: AbortSignal,
  sendPart: (entries: Entries) => void,
): Promise<Result<'fs.list'>> {
  const path = await resolveFolder(files, wanted)
  const links: Child[] = []
  let entries: Entries = []
  let count = 0
  let length = 0
  let sentLength = 0
  const add = (entry: Entries[number]): void => {
    length += ENTRY_LENGTH + entry.name.length + (entry.linkTarget?.length ?? 0)
    if (length > LONGEST_LIST) return
    entries.push(entry)
    if (length < sentLength + PART_LENGTH) return
    sendPart(entries)
    entries = []
    sentLength = length
  }
  const assertShort = (): void => {
    if (length <= LONGEST_LIST) return
    throw fileError('SFTP_FAILURE', path, `The folder holds ${count} entries, too many to be shown`)
  }
  await new Lister(files, signal, MOST_ENTRIES).read(path, (child) => {
    const { name, facts } = child
    if (!showHidden && isHidden(name)) return
    count++
    if (typeOf(facts) === 'symlink') links.push(child)
    else add(entryOf(files, path, child))
  })
  assertShort()
  await forEachAtOnce(links, signal, async (link) => {
    add({ ...entryOf(files, path, link), ...(await describeLink(files, files.paths.join(path, link.name))) })
    assertShort()
  })
  return { path, entries }
}

export async function describe(files: FileSystem, path: string, facts: Facts): Promise<FsEntry> {
  const entry = {
    ...entryOf(files, files.paths.dirname(path), { name: files.paths.basename(path) || path, facts }),
    path,
  }
  return typeOf(facts) === 'symlink' ? { ...entry, ...(await describeLink(files, path)) } : entry
}

function entryOf(files: FileSystem, folder: string, { name, facts }: Child): Entries[number] {
  const entry = { name, type: typeOf(facts), ...facts, hidden: isHidden(name) }
  if (name.isWellFormed()) return entry
  const nameB64 = pathBytes(name).toString('base64')
  return { ...entry, name: shownName(name), nameB64, path: files.paths.join(folder, name) }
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
