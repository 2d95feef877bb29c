import { hash } from 'node:crypto'
import { unlessMissing } from '#core-model/errors'
import { aboutFile, RpcError, toRpcError } from '#rpc/errors'
import { hashOf, withFile } from '../files/contents.ts'
import { type Facts, type FileSystem, hasKind, type OpenFile, PERMISSION_BITS, reasonOf } from '../files/file-system.ts'
import { pathBytes, shownName } from '../files/names.ts'
import { Pace } from './pace.ts'
import { pump } from './pump.ts'

// How a file gets a new content, whoever sends it: the content is written to a part file beside it, which then takes
// its place, so that nobody ever finds half a file.

export const PART_SUFFIX = '.velmarchpart'
/** Of the old content, while the file itself is written. */
const KEPT_SUFFIX = '.velmarchbackup'
/** Each attempt that a drop has ended leaves one. */
const MOST_KEPT = 9
/** The mode of such a file once all of the old content is in it. */
const WHOLE = 0o400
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

export function isPartInUse(path: string): boolean {
  return inUse.has(path)
}

export function releasePart(path: string): void {
  inUse.delete(path)
}

/**
 * Creates the part file of a file, which `partOf` names. If the folder of an existing file takes no new ones, it goes to
 * the home folder.
 */
export function createPart(
  files: FileSystem,
  path: string,
  isThere: boolean,
  partOf: (path: string) => string,
  mode: number,
): Promise<OpenFile> {
  const make = (place: string): Promise<OpenFile> => create(files, partOf(place), mode)
  return isThere ? besideOrAtHome(files, path, make) : make(path)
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
 * Gives an existing file the content of a complete part file, and keeps all that hangs on it: the part file takes its
 * place only where nothing of it would be lost. Elsewhere the file itself is written, as it is in a folder that only
 * another user may change, and where it is a mount point.
 *
 * Cannot be stopped, since that would leave half a file. If it fails halfway, as "TRANSFER_INCOMPLETE", the part file has
 * to stay.
 */
export async function replaceContent(
  files: FileSystem,
  part: string,
  path: string,
  existing: Facts,
  isResembling: boolean,
  mtime?: number,
): Promise<void> {
  const hasSpecialBits = (existing.mode & PERMISSION_BITS & ~COPIED_BITS) !== 0
  const replace = (): Promise<boolean> =>
    files.replace(part, path).then(
      () => true,
      (error: unknown) => {
        if (hasKind(error, 'SFTP_PERMISSION_DENIED') || hasKind(error, 'SFTP_FAILURE')) return false
        throw error
      },
    )
  if (isResembling && !hasSpecialBits && (await files.isAlike(part, path)) && (await replace())) return
  const mode = existing.mode & PERMISSION_BITS
  const isLocked = await isReadOnly(files, path)
  if (isLocked) await files.changeItself(path, { mode: mode | OWNER_MAY_WRITE })
  try {
    await writeItself(files, part, path)
  } finally {
    // Writing removes special bits. Only the owner may set the mode and the date.
    if (isLocked || hasSpecialBits) await files.changeItself(path, { mode }).catch(() => {})
  }
  await unlessMissing(files.unlink(part))
  // Comes last: a file with this date counts as copied.
  if (mtime !== undefined) await files.changeItself(path, { mtime }).catch(() => {})
}

async function isReadOnly(files: FileSystem, path: string): Promise<boolean> {
  try {
    await (await files.open(path, 'append')).close()
    return false
  } catch (error) {
    if (!hasKind(error, 'SFTP_PERMISSION_DENIED')) throw error
    return true
  }
}

/** Keeps the old content until the new one is complete. */
async function writeItself(files: FileSystem, part: string, path: string): Promise<void> {
  const kept = await keepContent(files, part, path)
  const old = kept.at(-1)!
  try {
    await copyContent(files, part, path)
  } catch (error) {
    // On a full disk, the old content still fits.
    const isRestored = await copyContent(files, old, path).then(
      () => true,
      () => false,
    )
    // If an earlier attempt has kept another version, nobody has been told of that.
    if (!isRestored || kept.length > 1) throw incomplete(part, path, kept, toRpcError(error))
    await files.unlink(old).catch(() => {})
    throw error
  }
  for (const name of kept) await unlessMissing(files.unlink(name))
}

function incomplete(part: string, path: string, kept: readonly string[], cause: RpcError): RpcError {
  const old = kept.join(', ')
  const places = `All of its new content is in ${shownName(part)}, all of the old in ${shownName(old)}`
  const message = `${shownName(path)} is incomplete (${reasonOf(cause)}). ${places}`
  return new RpcError('TRANSFER_INCOMPLETE', message, { path, part, old, cause: cause.toData() })
}

/**
 * Deletes the part file of a copy that will not go on. If a drop has ended that copy while it wrote the file itself, the
 * file gets its old content back.
 */
export async function discardPart(files: FileSystem, part: string): Promise<void> {
  const path = part.replace(/(?:\.\d+)?\.velmarchpart$/, '')
  const kept: string[] = []
  for (const name of keptNames(path)) if (await unlessMissing(files.lstat(name))) kept.push(name)
  const old = kept.at(-1)
  if (old !== undefined && (await isWhole(files, old))) {
    const isOurs = await isBeginning(files, path, part).catch(() => false)
    if (!isOurs) throw incomplete(part, path, kept, new RpcError('TRANSFER_FAILED', 'Its copy was cut off'))
    await copyContent(files, old, path)
  }
  for (const name of [...kept, part]) await unlessMissing(files.unlink(name))
}

/** Returns the files that hold the old content, the newest last. Those of earlier attempts go only once there is a new one. */
async function keepContent(files: FileSystem, part: string, path: string): Promise<string[]> {
  const kept = await createKept(files, path)
  const [own, earlier] = kept.toReversed() as [string, string?]
  try {
    // A drop has ended an earlier attempt while it wrote the file, which is only the beginning of the new content.
    if (earlier !== undefined && (await isWhole(files, earlier)) && (await isBeginning(files, path, part))) {
      await files.unlink(own)
      return kept.slice(0, -1)
    }
    await copyContent(files, path, own)
    await files.changeItself(own, { mode: WHOLE })
    return kept
  } catch (error) {
    await files.unlink(own).catch(() => {})
    throw aboutFile(error, own, path)
  }
}

async function isWhole(files: FileSystem, kept: string): Promise<boolean> {
  return ((await files.lstat(kept)).mode & COPIED_BITS) === WHOLE
}

async function isBeginning(files: FileSystem, path: string, part: string): Promise<boolean> {
  const { size } = await files.stat(path)
  const [begun, whole] = await Promise.all([path, part].map((name) => hashOf(files, name, size)))
  return begun !== undefined && begun === whole
}

function keptNames(stem: string): string[] {
  return Array.from({ length: MOST_KEPT }, (_, index) => stem + (index === 0 ? '' : `.${index + 1}`) + KEPT_SUFFIX)
}

/** Creates a file for the old content. Also returns those of earlier attempts. */
function createKept(files: FileSystem, path: string): Promise<string[]> {
  return besideOrAtHome(files, path, async (place) => {
    const names = keptNames(partStem(files, place))
    for (const [index, name] of names.entries()) {
      try {
        await (await files.open(name, 'create', OWNER_MAY_WRITE)).close()
        return names.slice(0, index + 1)
      } catch (error) {
        if (!hasKind(error, 'SFTP_EXISTS') || index === names.length - 1) throw aboutFile(error, name, path)
      }
    }
    return names
  })
}

/**
 * Some folders take no new files, though an existing one may be written. In the home folder, files of the same name from
 * several folders must not meet.
 */
async function besideOrAtHome<Value>(
  { paths, home }: FileSystem,
  path: string,
  create: (path: string) => Promise<Value>,
): Promise<Value> {
  try {
    return await create(path)
  } catch (error) {
    if (!hasKind(error, 'SFTP_PERMISSION_DENIED')) throw error
    return create(paths.join(home, `${paths.basename(path)}~${hash('sha256', pathBytes(path)).slice(0, 8)}`))
  }
}

async function copyContent(files: FileSystem, from: string, to: string): Promise<void> {
  if (await files.overwrite(from, to)) return
  await withFile(files.open(from, 'reread'), async (source) => {
    const { size } = await source.stat()
    await withFile(files.open(to, 'continue'), async (part) => {
      await part.change({ size: 0 })
      await pump({
        source,
        part,
        from: 0,
        size,
        leastChunk: files.leastChunkBytes ?? 0,
        largestChunk: files.chunkBytes,
        pace: new Pace(),
        onWritten: () => {},
      })
      // The other one may be deleted next.
      await part.flush?.()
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
