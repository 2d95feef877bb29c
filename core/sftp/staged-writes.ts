import type { OpenFile } from '../files/file-system.ts'

/** With one, an upload is 1.4 times as fast; with two, 1.8 times. A connection may have ten, and terminals need some. */
const EXTRA_CHANNELS = 2
/**
 * Twice what a window holds, since each takes one round trip to the staging file and another to be copied; and as much
 * again, so that none waits for a place.
 */
const PLACES = 32

/** A file on the server that is filled over a channel of its own. */
export interface Staging {
  write(at: number, bytes: Buffer): Promise<void>
  /** Copies a piece into the file that is written, in order with the direct writes. */
  copy(at: number, position: number, length: number): Promise<void>
}

/** Ends with the signal. */
type OpenStaging = (signal: AbortSignal) => Promise<Staging>

interface Place {
  staging: Staging
  at: number
}

/**
 * Writes a file over several channels once the window of one holds it up. The others fill staging files, from which the
 * server copies each piece when its turn comes. The file thereby grows in order, as if there were one channel:
 *
 *   first channel   write 0        copy 1  copy 2  write 3        copy 4  copy 5
 *   extra channel   stage 1 -------^               stage 4 -------^
 *   extra channel   stage 2 ---------------^       stage 5 ---------------^
 */
export class StagedWrites {
  readonly #write: OpenFile['write']
  readonly #openStaging: OpenStaging
  readonly #pieceBytes: number
  /** Set once extra channels were asked for. */
  #use: AbortController | undefined
  /** The free places of each extra channel. */
  readonly #free: Place[][] = []
  #turn = 0
  #sent: Promise<unknown> = Promise.resolve()

  constructor(write: OpenFile['write'], openStaging: OpenStaging, pieceBytes: number) {
    this.#write = write
    this.#openStaging = openStaging
    this.#pieceBytes = pieceBytes
  }

  async write(position: number, bytes: Buffer, wantsExtra: boolean): Promise<void> {
    if (this.#free.length === 0) {
      const written = this.#write(position, bytes)
      if (wantsExtra && !this.#use) this.#begin(position, bytes)
      return written
    }
    // The last turn is that of the first channel.
    const free = this.#free[this.#turn++ % (this.#free.length + 1)]
    const place = free?.shift()
    const staged = place && succeeds(place.staging.write(place.at, bytes))
    const sending = this.#sent.then(async () => {
      const isStaged = await staged
      // Wrapped in an object, so that the next piece does not wait for the reply.
      return {
        written:
          place && isStaged ? place.staging.copy(place.at, position, bytes.length) : this.#write(position, bytes),
      }
    })
    this.#sent = sending
    const { written } = await sending
    await written
    if (place) free!.push(place)
  }

  /** Call it before the file is closed: the server may then use its handle for another one. */
  close(): void {
    this.#use?.abort()
  }

  /** Takes a piece that is written already. */
  #begin(position: number, bytes: Buffer): void {
    const { signal } = (this.#use = new AbortController())
    const add = async (): Promise<void> => {
      const staging = await this.#openStaging(signal)
      // A trial, since some servers offer to copy, but cannot.
      await staging.write(0, bytes)
      signal.throwIfAborted()
      await staging.copy(0, position, bytes.length)
      this.#free.push(Array.from({ length: PLACES }, (_, index) => ({ staging, at: index * this.#pieceBytes })))
    }
    // Where none can be had, the first channel carries everything.
    for (let count = 0; count < EXTRA_CHANNELS; count++) add().catch(() => {})
  }
}

function succeeds(work: Promise<unknown>): Promise<boolean> {
  return work.then(
    () => true,
    () => false,
  )
}
