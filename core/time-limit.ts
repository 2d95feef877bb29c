/*
 * Aborts a signal with an error of the given kind once the allowed time has run out, counting only
 * the time in which no question is open. The timer runs from construction, and each stop takes
 * what has passed off the rest.
 */
import { RpcError, type RpcErrorKind } from '#rpc/errors'

/** A time limit that is paused while a person is asked. */
export class TimeLimit {
  readonly #controller = new AbortController()
  readonly #kind: RpcErrorKind
  #leftMs: number
  #startedAt = 0
  #questions = 0
  #timer: NodeJS.Timeout | undefined

  constructor(limitMs: number, kind: RpcErrorKind) {
    this.#leftMs = limitMs
    this.#kind = kind
    this.#run()
  }

  get signal(): AbortSignal {
    return this.#controller.signal
  }

  async whileAsking<Answer>(question: Promise<Answer>): Promise<Answer> {
    // Questions may overlap: only the first stops the timer, and only the last answer or failure
    // restarts it.
    if (this.#questions++ === 0) this.#stop()
    try {
      return await question
    } finally {
      if (--this.#questions === 0) this.#run()
    }
  }

  end(): void {
    // Infinity stays infinite when counted up or down, so no question, open or later, restarts the
    // timer.
    this.#questions = Number.POSITIVE_INFINITY
    clearTimeout(this.#timer)
  }

  #run(): void {
    this.#startedAt = performance.now()
    const expire = (): void => this.#controller.abort(new RpcError(this.#kind, 'The host did not answer in time'))
    this.#timer = setTimeout(expire, this.#leftMs)
  }

  #stop(): void {
    clearTimeout(this.#timer)
    this.#leftMs -= performance.now() - this.#startedAt
  }
}
