type Listener<Args extends unknown[]> = (...args: Args) => unknown
type Log = (message: string, attrs: { error: unknown }) => void

/** Tells listeners, in the order they came. One that fails is logged, undoes nothing, and keeps no other from hearing. */
export class Emitter<Args extends unknown[] = []> {
  readonly #log: Log
  readonly #failure: string
  /** Replaced, never changed: a round under way keeps its list, and none is copied for it. */
  #listeners: readonly Listener<Args>[] = []

  constructor(log: Log, failure: string) {
    this.#log = log
    this.#failure = failure
  }

  /** Gives the way to stop. The same listener twice counts once. */
  on(listener: Listener<Args>): () => void {
    if (!this.#listeners.includes(listener)) this.#listeners = [...this.#listeners, listener]
    return () => {
      this.#listeners = this.#listeners.filter((other) => other !== listener)
    }
  }

  emit(...args: Args): void {
    for (const listener of this.#listeners) this.#call(listener, args)
  }

  /** Gives a promise only when a listener did; it settles when all of theirs have. */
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
