import { createLogger } from '#core-model/logger'

/** Three frames: from here on a typed key is felt to lag. */
export const LOOP_DELAY_MS = 50
/** Well below the delay, so that many short turns do not add up to one. */
const BEAT_MS = 20
/** What keeps blocking is told of this seldom: writing the log holds the loop up as well. */
const QUIET_MS = 10_000

/** Logs when the event loop was held up, and the named work that was under way then. */
export class LoopWatch {
  readonly #logger = createLogger('main')
  /** How many of each kind of work are under way; 0 for what has ended since the last beat. */
  readonly #work = new Map<string, number>()
  #last = { causes: '', at: -Infinity }

  /** Answers the way to end the watch. */
  start(): () => void {
    let before = performance.eventLoopUtilization()
    const timer = setInterval(() => {
      const now = performance.eventLoopUtilization()
      // The time that the loop was busy, not how late the timer is: a machine that slept is no delay of ours.
      this.#beat(now.active - before.active)
      before = now
    }, BEAT_MS).unref()
    return () => clearInterval(timer)
  }

  async track<Result>(cause: string, work: () => Result): Promise<Awaited<Result>> {
    this.#work.set(cause, (this.#work.get(cause) ?? 0) + 1)
    try {
      return await work()
    } finally {
      this.#work.set(cause, this.#work.get(cause)! - 1)
    }
  }

  #beat(busyMs: number): void {
    if (busyMs > LOOP_DELAY_MS) {
      const causes = [...this.#work.keys()].join(', ') || 'no request: a timer, or a message of the core'
      const at = performance.now()
      if (causes !== this.#last.causes || at - this.#last.at > QUIET_MS) {
        this.#logger.warn('the event loop was held up', { ms: Math.round(busyMs), causes })
        this.#last = { causes, at }
      }
    }
    for (const [cause, count] of this.#work) if (count === 0) this.#work.delete(cause)
  }
}
