import { concatBytes } from '#core-model/bytes'
import { NEWEST_OUTPUT_BYTES, NewestOutput } from '#core-model/terminal/newest-output'

/** With more data in transit, guests are already far behind. */
const MOST_UNSENT_BYTES = 4 * 1024 * 1024
/** How often a slow connection is checked. */
const DRAIN_CHECK_MS = 50

/**
 * Sends a terminal's output to the relay. The terminal never waits for this: on a slow connection only the newest
 * output is kept. It is encrypted as late as possible, because guests refuse all frames after a missing one.
 */
export class OutputFeed {
  readonly #send: (bytes: Uint8Array) => void
  readonly #unsent: () => number
  readonly #waiting = new NewestOutput()
  #isScheduled = false

  constructor(send: (bytes: Uint8Array) => void, unsent: () => number) {
    this.#send = send
    this.#unsent = unsent
  }

  /** Output of one turn of the event loop becomes a single frame, because encrypting many small ones is expensive. */
  push(bytes: Uint8Array): void {
    if (this.#waiting.size + bytes.length > NEWEST_OUTPUT_BYTES) this.flush()
    this.#waiting.push(bytes)
    if (this.#isScheduled) return
    this.#isScheduled = true
    setImmediate(() => this.#run())
  }

  /** Sends the waiting output if the connection can take it. */
  flush(): void {
    if (this.#waiting.size > 0 && this.#unsent() <= MOST_UNSENT_BYTES) this.#send(concatBytes(...this.#waiting.take()))
  }

  #run(): void {
    this.flush()
    this.#isScheduled = this.#waiting.size > 0
    if (this.#isScheduled) setTimeout(() => this.#run(), DRAIN_CHECK_MS).unref()
  }
}
