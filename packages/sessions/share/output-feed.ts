import { concatBytes } from '#core-model/bytes'
import { NEWEST_OUTPUT_BYTES, NewestOutput } from '#core-model/terminal/newest-output'

/** With more on its way, guests are that much behind already. */
const MOST_UNSENT_BYTES = 4 * 1024 * 1024
/** Between two looks at a slow connection. */
const DRAIN_CHECK_MS = 50

/**
 * A terminal's output on its way to the relay. The terminal never waits for it: behind a slow connection only the newest
 * output is kept, and not yet sealed, since guests refuse all that follows a sealed frame that went missing.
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

  /** What arrives in one turn of the event loop is one frame: sealing many small ones costs the most. */
  push(bytes: Uint8Array): void {
    if (this.#waiting.size + bytes.length > NEWEST_OUTPUT_BYTES) this.flush()
    this.#waiting.push(bytes)
    if (this.#isScheduled) return
    this.#isScheduled = true
    setImmediate(() => this.#run())
  }

  /** As far as the connection takes it. */
  flush(): void {
    if (this.#waiting.size > 0 && this.#unsent() <= MOST_UNSENT_BYTES) this.#send(concatBytes(...this.#waiting.take()))
  }

  #run(): void {
    this.flush()
    this.#isScheduled = this.#waiting.size > 0
    if (this.#isScheduled) setTimeout(() => this.#run(), DRAIN_CHECK_MS).unref()
  }
}
