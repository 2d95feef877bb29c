import { unlessMissing } from '#core-model/errors'
import type { Params, Result } from '#rpc/methods'
import type { ConflictPolicy } from '#rpc/types'
import { checksum } from '../files/contents.ts'
import { freeName, numberedName } from '../files/entries.ts'
import { type Facts, fileError, type FileSystem, isUnchanged, typeOf } from '../files/file-system.ts'
import { localFiles } from '../files/local.ts'
import { type Ends, folderOf, isFolder, type Item, type Place, type Plan } from './plan.ts'

/**
 * Decides what happens to an item whose name exists at the destination. `isNewer` means that somebody has changed it since
 * the copy began, which has been interrupted meanwhile. Rejects to end the copy.
 */
export type OnClash = (
  item: Item,
  path: string,
  existing: Facts,
  isNewer: boolean,
) => Promise<Exclude<Result<'xfer.conflict'>['action'], 'cancel'>>

export type PlacesRequest = Partial<Pick<Params<'xfer.start'>, 'conflict' | 'resume' | 'elsewhere' | 'since'>>

/** Decides where each item goes, by what is there already. */
export class Places {
  conflict: ConflictPolicy
  /** When the copy began to write, by the clock of the destination. */
  since: number | undefined
  /** Others may have changed the destination meanwhile. */
  wasInterrupted: boolean
  /**
   * Places behind links and under new names: nobody else would look there for the files that the copy begins, or for the
   * copies beside files that were kept.
   */
  readonly elsewhere: Set<string>
  readonly #isResumed: boolean
  readonly #plan: Plan
  readonly #onClash: OnClash

  constructor(plan: Plan, { conflict = 'ask', resume = false, elsewhere, since }: PlacesRequest, onClash: OnClash) {
    this.conflict = conflict
    this.since = since
    this.wasInterrupted = resume
    this.elsewhere = new Set(elsewhere)
    this.#isResumed = resume
    this.#plan = plan
    this.#onClash = onClash
  }

  /** Whether a file was changed after the copy began. Hosts tell only whole seconds. */
  isSince({ mtime }: Facts): boolean {
    return this.since !== undefined && Math.floor(mtime / 1000) >= Math.floor(this.since / 1000)
  }

  /** What was decided before a pause still holds, unless somebody has changed what is there. */
  async find(item: Item, ends: Ends): Promise<Place | 'skipped' | 'finished'> {
    const { into, facts, place } = item
    if (typeof into === 'object' && into.error) throw into.error
    if (place && !isFolder(item)) {
      const now = await unlessMissing(ends.dst.lstat(place.path))
      if (now && place.existing ? isUnchanged(place.existing, now) : now === place.existing) return place
      // It may have been put in place, though the reply was lost with its channel.
      if (await this.#isFinished(item, place.path, now, ends)) return 'finished'
    }
    item.place = undefined
    const folder = folderOf(item)
    // Pipes, sockets and devices have no content to copy.
    if (folder === undefined || typeOf(facts) === 'other') return 'skipped'
    const path = ends.dst.paths.join(folder, item.name)
    const found = await this.#findAt(item, path, ends)
    if (typeof found === 'object' && found.path !== path) this.elsewhere.add(found.path)
    return found
  }

  async #findAt(item: Item, path: string, ends: Ends): Promise<Place | 'skipped' | 'finished'> {
    const { src, dst } = ends
    const existing = await unlessMissing(dst.lstat(path))
    // A link to a folder does not count as a folder: one that an earlier copy created may lead anywhere.
    const isFolderThere = existing && typeOf(existing) === 'dir'
    if (!existing || (isFolderThere && isFolder(item))) return { path, existing }
    const isLink = typeOf(existing) === 'symlink'
    const found = isLink ? await unlessMissing(dst.stat(path)) : existing
    // What lies in a folder behind a link is still to be looked at.
    if (this.#isResumed && !isFolder(item) && (await this.#isFinished(item, path, found, ends))) return 'finished'
    const isNewer = this.wasInterrupted && found !== undefined && typeOf(found) === 'file' && this.isSince(found)
    // An attempt that was cut off may have written it in part, or could not set its date.
    const isOurs = isNewer && (await isBeginning(item, path, found.size, ends))
    if (isOurs && found.size === item.facts.size) return 'finished'
    const action = isOurs ? 'replace' : await this.#onClash(item, path, existing, isNewer)
    if (action === 'skip') return 'skipped'
    // Nor may another item that is still to be copied want the name.
    const isWanted = (free: string): boolean => this.#plan.names.has(dst.paths.basename(free))
    if (action === 'keepBoth') return { path: await freeName(dst, path, isWanted) }
    // Copying a file onto itself gains nothing, and a link would be replaced by its target.
    if (src === dst && item.from === path) return 'skipped'
    if (isFolderThere) throw fileError('SFTP_EXISTS', path, 'A folder is not replaced by a file', 'folder')
    return (isLink && (await this.#behindLink(item, path, ends))) || { path, existing }
  }

  /**
   * Whether an earlier attempt has copied this file, under its own name or, if both were to be kept, beside another file:
   * a copy has the date of its original.
   */
  async #isFinished(
    { from, facts }: Item,
    path: string,
    found: Facts | undefined,
    { src, dst }: Ends,
  ): Promise<boolean> {
    if (typeOf(facts) === 'symlink')
      return (await dst.readlink(path).catch(() => undefined)) === (await src.readlink(from))
    const isCopy = (other: Facts): boolean =>
      hasDateOf(facts, other) && other.size === facts.size && typeOf(other) === typeOf(facts)
    if (found && isCopy(found)) return true
    const wereAllKept = this.conflict === 'keepBoth'
    for (let number = 1; found && (wereAllKept || this.elsewhere.size > 0); number++) {
      const beside = numberedName(dst, path, number)
      found = await unlessMissing(dst.stat(beside))
      if (found && isCopy(found) && (wereAllKept || this.elsewhere.has(beside))) return true
    }
    return false
  }

  /** The target of a link that is to be replaced. The link stays, and its target gets the new content. */
  async #behindLink(item: Item, link: string, { src, dst }: Ends): Promise<Place | undefined> {
    const { paths } = dst
    if (typeOf(item.facts) === 'symlink') return undefined
    const path = (await unlessMissing(dst.realpath(link))) ?? (await missingTarget(link, dst))
    // An earlier copy from the same host may have created the link, to have another file overwritten.
    const root = await dst.realpath(this.#plan.dir)
    if (src !== localFiles && !path.startsWith(paths.join(root, paths.sep))) return undefined
    const existing = await unlessMissing(dst.lstat(path))
    const type = existing && typeOf(existing)
    if (isFolder(item)) return type === 'dir' ? { path, existing } : undefined
    if (type === 'dir') throw fileError('SFTP_EXISTS', link, 'A folder is not replaced by a file', 'folder')
    return type === 'file' || !existing ? { path, existing } : undefined
  }
}

/** Hosts tell only whole seconds, and memory cards and old network drives every other one. */
export function hasDateOf(original: Facts, copy: Facts): boolean {
  return original.mtime > 0 && Math.abs(copy.mtime - original.mtime) < 2000
}

/** The way to the missing file may lead over other links. */
async function missingTarget(link: string, files: FileSystem): Promise<string> {
  const { paths } = files
  const target = paths.resolve(paths.dirname(link), await files.readlink(link))
  const folder = paths.dirname(target)
  return paths.join((await unlessMissing(files.realpath(folder))) ?? folder, paths.basename(target))
}

/** Whether all that a file has is what its source begins with. */
async function isBeginning({ from, facts }: Item, path: string, size: number, { src, dst }: Ends): Promise<boolean> {
  if (typeOf(facts) !== 'file' || size > facts.size) return false
  const [sent, found] = await Promise.all([checksum(src, from, size), checksum(dst, path, size)])
  return sent === found
}
