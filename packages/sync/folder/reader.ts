/*
 * Turns the listing of the folder into a merged view, and keeps the decoded files between calls so
 * that an unchanged folder costs only the listing. A file that fails to decode becomes a status
 * instead of an error, while a failing listing rejects the whole read.
 */
import { decodeFile, type DecodedFolderFile, type FolderKey } from './data-file.ts'
import { isDataFileName, isKeyFileName, isTemporaryName } from './file-names.ts'
import type { FolderEntry, FolderIo } from './folder-io.ts'
import { type FolderView, merge, type ReadFile } from './view.ts'

/** Larger than any library's snapshot. */
const MAX_BYTES = 1024 * 1024 * 1024

/** Reads the folder repeatedly, and only those files again that are new, changed or incomplete. */
export class FolderReader {
  readonly #io: FolderIo
  readonly #folder: FolderKey
  #files = new Map<string, ReadFile>()
  #view: FolderView | undefined

  constructor(io: FolderIo, folder: FolderKey) {
    this.#io = io
    this.#folder = folder
  }

  async read(): Promise<FolderView> {
    const files: ReadFile[] = []
    let keyFiles = 0
    for (const entry of await this.#io.list()) {
      if (isTemporaryName(entry.name)) continue
      if (isKeyFileName(entry.name)) keyFiles++
      else files.push(await this.#read(entry))
    }
    // Files that are no longer listed drop out here, so one that returns is decoded again.
    this.#files = new Map(files.map((file) => [file.name, file]))
    const known = this.#view
    // Comparing by identity suffices, since an unchanged file yields the same object. The same
    // view is then returned, from which SharedFolder sees that it need not read the key files
    // again.
    const isSame =
      known?.problems.keyFiles === keyFiles &&
      known.files.length === files.length &&
      known.files.every((file, at) => file === files[at])
    return isSame ? known : (this.#view = await merge(files, keyFiles))
  }

  /** Registers a file that this device has just written, so that it is not read again. */
  remember(file: Omit<ReadFile, 'modifiedAt' | 'status'>): void {
    this.#files.set(file.name, { ...file, modifiedAt: null, status: 'ok' })
  }

  async #read(entry: FolderEntry): Promise<ReadFile> {
    const { name, size, modifiedAt } = entry
    const known = this.#files.get(name)
    // A file registered by remember has no modification time yet, so its size alone decides.
    const isUnchanged = known?.size === size && (known.modifiedAt === null || known.modifiedAt === modifiedAt)
    if (known && isUnchanged && known.status !== 'partial') return known
    return { ...entry, ...(await this.#decode(entry)) }
  }

  async #decode({ name, size }: FolderEntry): Promise<DecodedFolderFile> {
    if (size > MAX_BYTES) return { status: 'foreign', records: [] }
    const file = await decodeFile(this.#folder, (position, length) => this.#io.read(name, position, length)).catch(
      (): DecodedFolderFile => ({ status: 'partial', records: [] }),
    )
    // Without a header or a data file's name, nothing suggests that the rest will arrive. As
    // "foreign" it is not read again until it changes.
    return file.status === 'partial' && !file.header && !isDataFileName(name) ? { ...file, status: 'foreign' } : file
  }
}
