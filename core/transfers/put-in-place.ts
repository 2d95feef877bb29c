import { hash } from 'node:crypto'
import { unlessMissing } from '#core-model/errors'
import { RpcError, toRpcError } from '#rpc/errors'
import { withFile } from '../files/contents.ts'
import { type Facts, type FileSystem, hasKind, type OpenFile, reasonOf } from '../files/file-system.ts'
import { pathBytes, shownName } from '../files/names.ts'
import { Pace } from './pace.ts'
import { pump } from './pump.ts'

// How a file gets a new content, whoever sends it: the content is written to a part file beside it, which then takes
// its place, so that nobody ever finds half a file.

export const PART_SUFFIX = '.velmarchpart'
/** The setuid, setgid and sticky bits are not copied: the copy may have another owner. */
export const COPIED_BITS = 0o777
const OWNER_MAY_WRITE = 0o600
/** In bytes. A name can have 255, of which the suffix and a number take up to 20. */
const LONGEST_STEM = 235
/** In characters, of up to three bytes each. */
const SHORT_STEM = 60

/** The part files of all running copies. Two hosts may share a home folder, and one host may be saved twice. */
const inUse = new Set<string>()

/** Returns the path of a part file that no other copy writes: `begun`, if that is one of this file. */
export function claimPart(files: FileSystem, path: string, begun = ''): string {
  const stem = partStem(files, path)
  const isOfFile = begun.startsWith(stem) && /^(?:\.\d+)?\.velmarchpart$/.test(begun.slice(stem.length))
  let part = isOfFile ? begun : stem + PART_SUFFIX
  for (let number = 2; inUse.has(part); number++) part = `${stem}.${number}${PART_SUFFIX}`
  inUse.add(part)
  return part
}

/** The file's own path, unless its name is so long that nothing can be added. */
export function partStem({ paths }: FileSystem, path: string): string {
  const { dir, base } = paths.parse(path)
  if (pathBytes(base).length <= LONGEST_STEM) return path
  return paths.join(dir, `${base.slice(0, SHORT_STEM)}~${hash('sha256', pathBytes(base)).slice(0, 8)}`)
}

export function releasePart(path: string): void {
  inUse.delete(path)
}

/**
 * Creates the part file of a file, which `partOf` names. If the folder of an existing file takes no new ones, it goes to
 * the home folder.
 */
export async function createPart(
  files: FileSystem,
  path: string,
  isThere: boolean,
  partOf: (path: string) => string,
  mode: number,
): Promise<OpenFile> {
  try {
    return await create(files, partOf(path), mode)
  } catch (error) {
    if (!isThere || !hasKind(error, 'SFTP_PERMISSION_DENIED')) throw error
    return create(files, partOf(files.paths.join(files.home, files.paths.basename(path))), mode)
  }
}

/** Gives a part file the owner, group and mode of the file that it replaces. Returns whether that is possible. */
export function resemble(part: OpenFile, made: Facts, { uid, gid, mode }: Facts, mtime?: number): Promise<boolean> {
  const owner = made.uid === uid && made.gid === gid ? {} : { uid, gid }
  return part.change({ ...owner, mode: mode & COPIED_BITS, mtime }).then(
    () => true,
    () => false,
  )
}

/**
 * Gives an existing file the content of a complete part file. Its owner, group and mode stay: where the part file does
 * not have them, or cannot be moved over it, the file itself is written. That is so for a file of another user, in a
 * folder that only its owner may change, and for a mount point.
 *
 * Cannot be stopped, since that would leave half a file. If it fails halfway, as "TRANSFER_INCOMPLETE", the part file has
 * to stay.
 */
export async function replaceContent(
  files: FileSystem,
  part: string,
  path: string,
  isAlike: boolean,
  mtime?: number,
): Promise<void> {
  const replace = (): Promise<boolean> =>
    files.replace(part, path).then(
      () => true,
      (error: unknown) => {
        if (hasKind(error, 'SFTP_PERMISSION_DENIED') || hasKind(error, 'SFTP_FAILURE')) return false
        throw error
      },
    )
  if (isAlike && (await replace())) return
  if (!(await files.overwrite(part, path))) await copyWithin(files, part, path)
  // Only the owner may set the date.
  if (mtime !== undefined) await files.change(path, { mtime }).catch(() => {})
  await unlessMissing(files.unlink(part))
}

async function copyWithin(files: FileSystem, from: string, to: string): Promise<void> {
  await withFile(files.open(from, 'reread'), async (source) => {
    const { size } = await source.stat()
    const opened = await files.open(to, 'replace')
    const writing = withFile(Promise.resolve(opened), (part) =>
      pump({
        source,
        part,
        from: 0,
        size,
        leastChunk: files.leastChunkBytes ?? 0,
        largestChunk: files.chunkBytes,
        pace: new Pace(),
        onWritten: () => {},
      }),
    )
    await writing.catch((error: unknown) => {
      const [path, part, cause] = [shownName(to), shownName(from), toRpcError(error)]
      const message = `${path} is incomplete (${reasonOf(cause)}). All of its new content is in ${part}`
      throw new RpcError('TRANSFER_INCOMPLETE', message, { path: to, part, cause: cause.toData() })
    })
  })
}

/** Replaces what an earlier copy left. Never opens an existing file, which could be a link planted by somebody else. */
async function create(files: FileSystem, part: string, mode: number): Promise<OpenFile> {
  const open = (): Promise<OpenFile> => files.open(part, 'create', (mode & COPIED_BITS) | OWNER_MAY_WRITE)
  return open().catch(async (error: unknown) => {
    if (!hasKind(error, 'SFTP_EXISTS')) throw error
    await files.unlink(part)
    return open()
  })
}
