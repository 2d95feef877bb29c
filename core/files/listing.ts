import { type Child, fileError, type FileSystem } from './file-system.ts'

/** A server's listing or tree may be endless. */
const MOST_ENTRIES = 1_000_000
/** A million entries with names of this length take about half a gigabyte. */
const CHARACTERS_PER_ENTRY = 128

/** Lists folders for one request and limits their total size. */
export class Lister {
  readonly #files: FileSystem
  readonly #signal: AbortSignal
  readonly #mostEntries: number
  #entries = 0
  #characters = 0

  constructor(files: FileSystem, signal: AbortSignal, mostEntries = MOST_ENTRIES) {
    this.#files = files
    this.#mostEntries = mostEntries
    this.#signal = signal
  }

  /** An error about too many entries names `root`, the path that the request named. */
  async list(path: string, root = path): Promise<Child[]> {
    const children: Child[] = []
    await this.read(path, (child) => children.push(child), root)
    return children
  }

  /** Passes each entry on as it arrives. */
  async read(path: string, take: (child: Child) => void, root = path): Promise<void> {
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
      for (const child of batch) take(child)
    })
  }
}
