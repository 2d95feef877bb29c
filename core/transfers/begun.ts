import { hash } from 'node:crypto'
import { unlessMissing } from '#core-model/errors'
import { type Facts, type FileSystem, hasKind, type OpenFile, typeOf } from '../files/file-system.ts'
import { Lister } from '../files/listing.ts'
import { pathBytes } from '../files/names.ts'
import { forEachAtOnce } from '../files/walk.ts'

// A new content waits in a part file until all of it has arrived. The name of that has the mark of its copy, which goes
// on from what has its mark, and deletes that, and nothing else, when it is given up.

export const PART_SUFFIX = '.velmarchpart'
/** The setuid, setgid and sticky bits are not copied: the copy may have another owner. */
export const COPIED_BITS = 0o777
const OWNER_MAY_WRITE = 0o600
/** In bytes. In an encrypted folder, a name may have no more than 143, of which all that is added takes up to 73. */
const LONGEST_STEM = 70
/** In characters, of up to three bytes each. */
const SHORT_STEM = 20

/** Each version of a source has a part file of its own, so that none is continued with another after a restart. */
export function partPath(
  { paths }: FileSystem,
  path: string,
  mark: string,
  { from, facts }: { from: string; facts: Facts },
): string {
  const { dir, base } = paths.parse(path)
  const isLong = pathBytes(base).length > LONGEST_STEM
  const stem = isLong ? `${base.slice(0, SHORT_STEM)}~${shortHash(base)}` : base
  const version = shortHash(`${facts.size} ${facts.mtime} ${from}`)
  return paths.join(dir, `${stem}.${mark}.${version}${PART_SUFFIX}`)
}

/** Replaces what an earlier attempt left. Never opens an existing file, which could be a link planted by somebody else. */
export async function createPart(files: FileSystem, part: string, mode: number): Promise<OpenFile> {
  const open = (): Promise<OpenFile> => files.open(part, 'create', (mode & COPIED_BITS) | OWNER_MAY_WRITE)
  return open().catch(async (error: unknown) => {
    if (!hasKind(error, 'SFTP_EXISTS')) throw error
    await files.unlink(part)
    return open()
  })
}

/** Opens a part file to go on with it. After a drop, the server may still be writing what had arrived. */
export async function reopenPart(files: FileSystem, path: string, facts: Facts): Promise<OpenFile> {
  return files.openFound({ path, facts }, 'write').catch(async (error: unknown) => {
    const now = await files.lstat(path)
    if (now.size <= facts.size) throw error
    return reopenPart(files, path, now)
  })
}

/** Deletes what a copy has begun beside `paths`, which it was to write, and below them. */
export async function discardBegun(files: FileSystem, paths: readonly string[], mark: string): Promise<void> {
  const { signal } = new AbortController()
  const lister = new Lister(files, signal)
  let folders = [...new Set(paths.map((path) => files.paths.dirname(path)))]
  for (let isWanted = (path: string): boolean => paths.includes(path); folders.length > 0; isWanted = () => true) {
    const below: string[] = []
    await forEachAtOnce(folders, signal, async (folder) => {
      const children = await lister.list(folder).catch((error: unknown) => {
        if (hasKind(error, 'SFTP_NO_SUCH_FILE') || hasKind(error, 'SFTP_PERMISSION_DENIED')) return []
        throw error
      })
      for (const { name, facts } of children) {
        const path = files.paths.join(folder, name)
        if (typeOf(facts) === 'dir') {
          if (isWanted(path)) below.push(path)
        } else if (name.includes(`.${mark}.`)) await unlessMissing(files.unlink(path))
      }
    })
    folders = below
  }
}

function shortHash(text: string): string {
  return hash('sha256', pathBytes(text)).slice(0, 8)
}
