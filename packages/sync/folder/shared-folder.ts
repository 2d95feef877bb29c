import { fromB64 } from '#core-model/bytes'
import { newId } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import type { CryptoProvider } from '#crypto/provider'
import { encodeFile, type FolderKey } from './data-file.ts'
import { newDataFileName } from './file-names.ts'
import type { FolderIo } from './folder-io.ts'
import { readKeyFiles, refuseUnavailable, writeKeyFile } from './key-file.ts'
import { FolderReader } from './reader.ts'
import { type FolderFileHeader, type FolderRecord, FORMAT_VERSION } from './records.ts'
import type { FolderState } from './state.ts'
import { type FolderView, STEPS_PER_MS } from './view.ts'

const logger = createLogger('core-sync')

/**
 * Random offset of up to a second. Otherwise two devices that have seen the same files, or write in the same
 * millisecond, could assign the same value to different versions of an item, and each would mistake the other's version
 * for its own.
 */
const SPREAD = 1000 * STEPS_PER_MS

interface FolderOptions {
  io: FolderIo
  crypto: CryptoProvider
  clock: () => number
}

/** Reads and writes the shared folder. Callers save the state, together with the changes that belong to it. */
export class SharedFolder {
  readonly state: FolderState
  readonly clock: () => number
  readonly #io: FolderIo
  readonly #key: FolderKey
  readonly #reader: FolderReader
  #view: FolderView | undefined
  /** The view for which `#hasKeyFile` was found out. */
  #keyView: FolderView | undefined
  #hasKeyFile = true

  constructor({ io, crypto, clock }: FolderOptions, state: FolderState) {
    this.state = state
    this.clock = clock
    this.#io = io
    this.#key = { crypto, key: fromB64(state.key), vaultId: state.vaultId }
    this.#reader = new FolderReader(io, this.#key)
  }

  /** The result of the last `read`. */
  get view(): FolderView | undefined {
    return this.#view
  }

  async read(): Promise<FolderView> {
    const { state } = this
    const view = await this.#reader.read().catch(refuseUnavailable)
    this.#view = view
    state.clock = Math.max(state.clock, view.maxH)
    state.lastReadAt = this.clock()
    return view
  }

  /**
   * Hybrid clock values for new records. They are higher than all that were seen, whatever this device's clock says.
   */
  takeValues(count: number): number[] {
    const { state } = this
    const first = Math.max(this.clock() * STEPS_PER_MS, state.clock + 1) + Math.floor(Math.random() * SPREAD)
    state.clock = first + count
    return Array.from({ length: count }, (_, at) => first + at)
  }

  /** Returns whether a new device could still join. */
  async rememberKeyFile(): Promise<boolean> {
    const { state } = this
    const isKnown = this.#view === this.#keyView
    if (!isKnown) {
      const keyFile = (await readKeyFiles(this.#io)).find(({ vaultId }) => vaultId === state.vaultId)
      state.keyFile ??= keyFile
      this.#hasKeyFile = keyFile !== undefined
      this.#keyView = this.#view
    }
    return this.#hasKeyFile || !state.keyFile
  }

  async restoreKeyFile(): Promise<void> {
    if (this.state.keyFile) await writeKeyFile(this.#io, this.#key.crypto, this.state.keyFile)
  }

  /** Writes a new file and returns its name. */
  async write(
    kind: FolderFileHeader['kind'],
    records: FolderRecord[] = [],
    { seq = 0, covers }: Partial<Pick<FolderFileHeader, 'seq' | 'covers'>> = {},
  ): Promise<string> {
    const { state, clock } = this
    const { deviceId: dev, deviceName: devName, lastReadAt: readAt } = state
    const at = clock()
    const header = {
      f: newId(),
      kind,
      dev,
      devName,
      at,
      readAt,
      seq,
      ...(covers && { covers }),
      v: FORMAT_VERSION,
      n: records.length,
    } as const
    const name = newDataFileName(this.#key.crypto)
    const bytes = await encodeFile(this.#key, header, records)
    await this.#io.write(name, bytes).catch(refuseUnavailable)
    this.#reader.remember({ name, size: bytes.length, header, records })
    if (kind !== 'seen') state.lastWriteAt = at
    return name
  }

  /** Removes a file that this device wrote. */
  async remove(name: string): Promise<void> {
    // A remaining file does no harm, and the next run tries again.
    await this.#io.remove(name).catch((error: unknown) => {
      logger.warn('folder sync: an old file could not be removed', { error })
    })
  }
}
