import { errorWithText } from '#core-model/error-text'
import { randomInt } from 'node:crypto'
import { type TrashEntryView, TrashItemView } from '#contract/ipc/views/files'
import { messageOf, unlessMissing, VelmarchError } from '#core-model/errors'
import { isInTrash, TRASH_MOVE_FAILED, trashRoot } from '#core-model/files/trash'
import { decodeBase64, encodeBase64 } from '#rpc/base64'
import type { CoreClient } from '#rpc/client'
import type { FsEntry } from '#core-model/files/fs-entry'
import type { FsTarget } from '#rpc/types'
import { errorKind, toErrorData } from './connect/errors.ts'
import { baseNameOf, joinPath, parentOf } from './remote-files.ts'

const TRASH_INFO_NAME = '.velmarch-trash.json'
const INFO_MAX_BYTES = 65_536
const PRIVATE = 0o700
/** Servers limit the number of open files, and an info file that cannot be opened would look lost. */
const READS_AT_ONCE = 64

/** Any program on the host may have written the file, so its name must not lead out of the item's folder. */
const Info = TrashItemView.pick({ name: true }).extend({
  originalPath: TrashItemView.shape.originalPath.unwrap(),
  type: TrashItemView.shape.type.catch('file'),
  size: TrashItemView.shape.size.catch(0),
  deletedAt: TrashItemView.shape.deletedAt.catch(null),
})

class TrashMoveError extends VelmarchError {
  readonly path: string
  readonly reason: string

  constructor(path: string, failure: unknown) {
    const reason = messageOf(failure)
    const cause = toErrorData(failure)
    super(TRASH_MOVE_FAILED, `${path} could not be moved to the trash: ${reason}`, { path, reason, cause })
    this.path = path
    this.reason = reason
  }
}

/**
 * The trash of a host, a folder in the home folder. Each item has a folder of its own with the deleted file and an info
 * file about its origin.
 */
export class SftpTrash {
  readonly root: string
  readonly #home: string
  readonly #core: CoreClient
  readonly #target: FsTarget
  readonly #clock: () => number

  constructor(core: CoreClient, sftpId: string, home: string, clock = Date.now) {
    this.root = trashRoot(home)
    this.#home = home
    this.#core = core
    this.#target = { kind: 'sftp', sftpId }
    this.#clock = clock
  }

  contains(path: string): boolean {
    return isInTrash(this.#home, path)
  }

  /** Stops at the first entry that cannot be moved. */
  async move(entries: readonly TrashEntryView[]): Promise<TrashItemView[]> {
    const [first] = entries
    if (!first) return []
    await this.#makeRoot().catch((error: unknown) => {
      // In many restricted accounts, the home folder takes no new entries.
      throw new TrashMoveError(first.path, error)
    })
    const items: TrashItemView[] = []
    for (const entry of entries) items.push(await this.#moveOne(entry))
    return items
  }

  /** Ordered by the time of deletion, latest first. */
  async list(): Promise<TrashItemView[]> {
    const folders = (await unlessMissing(this.#entriesOf(this.root)))?.filter((entry) => entry.type === 'dir') ?? []
    const items: TrashItemView[] = []
    while (folders.length > 0) {
      const read = await Promise.all(folders.splice(0, READS_AT_ONCE).map(({ path }) => this.#readItem(path)))
      items.push(...read.filter((item) => item !== undefined))
    }
    return items.sort((a, b) => (b.deletedAt ?? 0) - (a.deletedAt ?? 0) || a.name.localeCompare(b.name))
  }

  /**
   * Restores an item to its original folder, or into `dir`. If the name is taken, it gets a new one. Returns its path.
   */
  async restore(item: TrashItemView, dir?: string): Promise<string> {
    const wanted = dir === undefined ? item.originalPath : joinPath(dir, item.name)
    if (wanted === null) throw errorWithText('VALIDATION_trashOrigin', { name: item.name })
    const folder = parentOf(wanted)
    const name = baseNameOf(wanted)
    // Inside the trash, it would be deleted with the item's own folder. A link of any name may lead there.
    if (this.contains(wanted) || (await this.#isInsideTrash(folder))) throw errorWithText('VALIDATION_intoTrash')
    await this.#makeFolders(folder)
    let to = joinPath(folder, name)
    for (let count = 1; await this.#exists(to); count++) to = joinPath(folder, restoredName(name, item.type, count))
    await this.#core.request('fs.rename', { target: this.#target, from: this.#pathOf(item), to })
    // The file is restored, which is what matters.
    await this.remove(item).catch(() => {})
    return to
  }

  async remove({ id }: TrashItemView): Promise<void> {
    await this.#core.request('fs.remove', { target: this.#target, path: joinPath(this.root, id), recursive: true })
  }

  async empty(): Promise<number> {
    const items = await this.list()
    for (const item of items) await this.remove(item)
    return items.length
  }

  async #moveOne({ path, name, type, size }: TrashEntryView): Promise<TrashItemView> {
    if (this.contains(path)) throw new TrashMoveError(path, 'it is in the trash already')
    const target = this.#target
    const info = { originalPath: path, name, type, size, deletedAt: this.#clock() }
    const item = { id: `${info.deletedAt}-${randomSuffix()}`, ...info }
    const folder = joinPath(this.root, item.id)
    try {
      await this.#core.request('fs.mkdir', { target, path: folder, mode: PRIVATE })
      await this.#core.request('fs.rename', { target, from: path, to: this.#pathOf(item) })
    } catch (error) {
      // An empty folder that remains is not listed.
      await this.#core.request('fs.remove', { target, path: folder, recursive: false }).catch(() => {})
      throw new TrashMoveError(path, error)
    }
    const data = encodeBase64(Buffer.from(JSON.stringify({ v: 1, ...info })))
    // Without an info file the item is still listed, and can be restored into a chosen folder.
    await this.#core
      .request('fs.writeFile', { target, path: joinPath(folder, TRASH_INFO_NAME), data, overwrite: true })
      .catch(() => {})
    return item
  }

  /** Uses the names in paths, which lead back to their files even if a name is not valid UTF-8. */
  async #readItem(folder: string): Promise<TrashItemView | undefined> {
    const id = baseNameOf(folder)
    try {
      const request = { target: this.#target, path: joinPath(folder, TRASH_INFO_NAME), maxBytes: INFO_MAX_BYTES }
      const { data } = await this.#core.request('fs.readFile', request)
      return { id, ...Info.parse(JSON.parse(decodeBase64(data).toString())) }
    } catch {
      const entries = await this.#entriesOf(folder).catch((error: unknown) => {
        // What was deleted as administrator is only visible as administrator.
        if (errorKind(error) !== 'SFTP_PERMISSION_DENIED') throw error
        return []
      })
      const entry = entries.find((one) => one.name !== TRASH_INFO_NAME)
      if (!entry) return undefined
      return {
        id,
        name: baseNameOf(entry.path),
        type: entry.type,
        size: entry.size,
        originalPath: null,
        deletedAt: null,
      }
    }
  }

  /** A deleted file with the name of the info file would be overwritten by it. */
  #pathOf({ id, name }: TrashItemView): string {
    return `${this.root}/${id}/${name === TRASH_INFO_NAME ? `${name}.item` : name}`
  }

  async #entriesOf(path: string): Promise<FsEntry[]> {
    const { entries } = await this.#core.request('fs.list', { target: this.#target, path, showHidden: true })
    return entries.map((entry) => ({ path: joinPath(path, entry.name), ...entry }))
  }

  /**
   * A channel with administrator rights has the same home folder. If root remained the owner of the trash, the user
   * could never open it.
   */
  async #makeRoot(): Promise<void> {
    if (await this.#exists(this.root)) return
    await this.#makeFolders(this.root, PRIVATE)
    const target = this.#target
    const stat = async (path: string) => (await this.#core.request('fs.stat', { target, path, follow: true })).entry
    const [made, { uid, gid }] = await Promise.all([stat(this.root), stat(this.#home)])
    // Some servers report root as the owner of every file, and cannot change it.
    if (made.uid === 0 && uid)
      await this.#core.request('fs.chown', { target, path: this.root, uid, gid }).catch(() => {})
  }

  async #makeFolders(path: string, mode?: number): Promise<void> {
    if (path === '/' || (await this.#exists(path))) return
    await this.#makeFolders(parentOf(path))
    await this.#core.request('fs.mkdir', { target: this.#target, path, mode })
  }

  /**
   * Whether the folder is inside the trash. A folder that does not exist yet is judged by its nearest existing parent.
   */
  async #isInsideTrash(folder: string): Promise<boolean> {
    if (folder !== '/' && !(await this.#exists(folder))) return this.#isInsideTrash(parentOf(folder))
    const real = (path: string) => this.#core.request('fs.realpath', { target: this.#target, path })
    const [root, place] = await Promise.all([real(this.root), real(folder)])
    return `${place.path}/`.startsWith(`${root.path}/`)
  }

  async #exists(path: string): Promise<boolean> {
    return (await unlessMissing(this.#core.request('fs.stat', { target: this.#target, path }))) !== undefined
  }
}

/** Returns "notes (restored).txt", then "notes (restored 2).txt". */
function restoredName(name: string, type: TrashItemView['type'], count: number): string {
  const dot = name.lastIndexOf('.')
  const end = type !== 'dir' && dot > 0 ? dot : name.length
  return `${name.slice(0, end)} (restored${count > 1 ? ` ${count}` : ''})${name.slice(end)}`
}

function randomSuffix(): string {
  return Array.from({ length: 6 }, () => randomInt(36).toString(36)).join('')
}
