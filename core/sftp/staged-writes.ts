import type { OpenFile } from '../files/file-system.ts'

/**
 * Twice what a window holds, since each takes one round trip to the staging file and another to be copied; and as much
 * again, so that none waits for a place.
 */
const STAGED_PIECES = 32

/** A file on the server that is filled over a channel of its own. */
export interface Staging {
  write(at: number, bytes: Buffer): Promise<void>
  /** Copies a piece into the file that is written, in order with the direct writes. */
  copy(at: number, position: number, length: number): Promise<void>
  close(): void
}

/**
 * Writes a file over two channels once the window of one holds it up. Every second piece goes into a staging file, from
 * which the server copies it when its turn comes. The file thereby grows in order, as if there were one channel:
 *
 *   first channel    write 0              copy 1   write 2            copy 3
 *   second channel   stage 1 ------------^         stage 3 ----------^
 */
export class StagedWrites {
  readonly #write: OpenFile['write']
  readonly #openStaging: (signal: AbortSignal) => Promise<Staging>
  readonly #pieceBytes: number
  /** Set once a second channel was asked for. */
  #use: AbortController | undefined
  #staging: Staging | undefined
  /** Places in the staging file. */
  #free: number[] = []
  #isStagedNext = false
  #sent: Promise<unknown> = Promise.resolve()

  constructor(write: OpenFile['write'], openStaging: (signal: AbortSignal) => Promise<Staging>, pieceBytes: number) {
    this.#write = write
    this.#openStaging = openStaging
    this.#pieceBytes = pieceBytes
  }

  async write(position: number, bytes: Buffer, isHeldUp: boolean): Promise<void> {
    const staging = this.#staging
    if (!staging) {
      const written = this.#write(position, bytes)
      // Where no second channel can be had, the first one carries everything.
      if (isHeldUp && !this.#use) this.#begin(position, bytes).catch(() => {})
      return written
    }
    this.#isStagedNext = !this.#isStagedNext
    const place = this.#isStagedNext ? this.#free.pop() : undefined
    const staged = place === undefined ? undefined : succeeds(staging.write(place, bytes))
    const sending = this.#sent.then(async () => {
      const isStaged = await staged
      // Wrapped in an object, so that the next piece does not wait for the reply.
      return { written: isStaged ? staging.copy(place!, position, bytes.length) : this.#write(position, bytes) }
    })
    this.#sent = sending
    const { written } = await sending
    await written
    if (place !== undefined) this.#free.push(place)
  }

  /** Call it before the file is closed: the server may then use its handle for another one. */
  close(): void {
    this.#use?.abort()
  }

  async #begin(position: number, bytes: Buffer): Promise<void> {
    const { signal } = (this.#use = new AbortController())
    const staging = await this.#openStaging(signal)
    signal.addEventListener('abort', () => staging.close())
    // A trial with a piece that is written already: some servers offer to copy, but cannot.
    await staging.write(0, bytes)
    signal.throwIfAborted()
    await staging.copy(0, position, bytes.length)
    this.#free = Array.from({ length: STAGED_PIECES }, (_, index) => index * this.#pieceBytes)
    this.#staging = staging
  }
}

function succeeds(work: Promise<unknown>): Promise<boolean> {
  return work.then(
    () => true,
    () => false,
  )
}
