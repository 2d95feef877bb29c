type Listener<Args extends unknown[]> = (...args: Args) => unknown
type Log = (message: string, attrs: { error: unknown }) => void

/**
 * Calls listeners in the order of their registration. If one throws, the error is logged, and the others are still
 * called.
 */
export class Emitter<Args extends unknown[] = []> {
  readonly #log: Log
  readonly #failure: string
  /** Replaced instead of changed, so that a loop in progress is not affected. */
  #listeners: readonly Listener<Args>[] = []

  constructor(log: Log, failure: string) {
    this.#log = log
    this.#failure = failure
  }

  get listenerCount(): number {
    return this.#listeners.length
  }

  /** Returns the unsubscribe function. Adding the same listener twice has no effect. */
  on(listener: Listener<Args>): () => void {
    if (!this.#listeners.includes(listener)) this.#listeners = [...this.#listeners, listener]
    return () => {
      this.#listeners = this.#listeners.filter((other) => other !== listener)
    }
  }

  emit(...args: Args): void {
    for (const listener of this.#listeners) this.#call(listener, args)
  }

  /** Returns a promise if a listener did. It settles when all promises of listeners have. */
  fire(...args: Args): Promise<unknown> | undefined {
    let all: Promise<unknown> | undefined
    for (const listener of this.#listeners) {
      const result = this.#call(listener, args)
      if (result instanceof Promise) all = all ? Promise.allSettled([all, result]) : result
    }
    return all
  }

  clear(): void {
    this.#listeners = []
  }

  #call(listener: Listener<Args>, args: Args): unknown {
    try {
      return listener(...args)
    } catch (error) {
      return this.#log(this.#failure, { error })
    }
  }
}
