import type { LogSink } from '#core-model/logger'

/** Three frames: from here on a typed key is felt to lag. */
export const LOOP_DELAY_MS = 50
/** What keeps blocking is told of this seldom: writing the log holds the loop up as well. */
const QUIET_MS = 10_000

/** Logs when the event loop was held up, and the named work that was under way then. */
export class LoopWatch {
  readonly #log: LogSink
  /** How many of each kind of work are under way; 0 for what has ended in this turn. */
  readonly #work = new Map<string, number>()
  #last = { causes: '', at: -Infinity }

  /** Whoever reads the log looks for a delay; on the console of a start it would only be noise. */
  constructor(log: LogSink) {
    this.#log = log
  }

  /** Returns the function that ends the watch. */
  start(): () => void {
    let before = performance.eventLoopUtilization().active
    const afterTurn = () => {
      // The time that the loop was busy: neither waiting nor a machine that slept is a delay of ours.
      const { active } = performance.eventLoopUtilization()
      this.#endTurn(active - before)
      before = active
      next = setImmediate(afterTurn).unref()
    }
    // An unreferenced immediate runs once in every turn and never causes one, so an idle process stays asleep.
    let next = setImmediate(afterTurn).unref()
    return () => clearImmediate(next)
  }

  async track<Result>(cause: string, work: () => Result): Promise<Awaited<Result>> {
    this.#work.set(cause, (this.#work.get(cause) ?? 0) + 1)
    try {
      return await work()
    } finally {
      this.#work.set(cause, this.#work.get(cause)! - 1)
    }
  }

  #endTurn(busyMs: number): void {
    if (busyMs > LOOP_DELAY_MS) {
      const causes = [...this.#work.keys()].join(', ') || 'no request: a timer, or a message of the core'
      const at = performance.now()
      if (causes !== this.#last.causes || at - this.#last.at > QUIET_MS) {
        const attrs = { ms: Math.round(busyMs), causes }
        this.#log({ ts: Date.now(), level: 'warn', name: 'main', msg: 'the event loop was held up', attrs })
        this.#last = { causes, at }
      }
    }
    for (const [cause, count] of this.#work) if (count === 0) this.#work.delete(cause)
  }
}
