import { type Child, fileError, type FileSystem } from './file-system.ts'

/** With a million entries of this length the core holds about half a gigabyte. */
const CHARACTERS_PER_ENTRY = 128

/** Lists folders for one request, and bounds what they hold together: a server's list or tree may have no end. */
export class Lister {
  readonly #files: FileSystem
  readonly #signal: AbortSignal
  readonly #mostEntries: number
  #entries = 0
  #characters = 0

  constructor(files: FileSystem, mostEntries: number, signal: AbortSignal) {
    this.#files = files
    this.#mostEntries = mostEntries
    this.#signal = signal
  }

  /** A failure for too many entries names `root`, which is what was asked for. */
  async list(path: string, root = path): Promise<Child[]> {
    const children: Child[] = []
    await this.#files.list(path, (batch) => {
      this.#signal.throwIfAborted()
      this.#entries += batch.length
      for (const { name } of batch) this.#characters += path.length + name.length
      if (this.#entries > this.#mostEntries) {
        throw fileError('SFTP_FAILURE', root, `The folder holds more than ${this.#mostEntries} entries`)
      }
      if (this.#characters > this.#mostEntries * CHARACTERS_PER_ENTRY) {
        throw fileError('SFTP_FAILURE', root, 'The folder holds too many entries, or their paths are too long')
      }
      for (const child of batch) children.push(child)
    })
    return children
  }
}
