import type { Logger } from '#core-model/logger'
import { toErrorData } from './connect/errors.ts'

/** Callbacks in the order they came. One that throws is logged, and the others still run. */
export class Listeners<Args extends unknown[] = []> {
  readonly #log: Logger
  readonly #failure: string
  /** Replaced, never changed: a round under way keeps its list, and none is copied for it. */
  #listeners: readonly ((...args: Args) => unknown)[] = []

  constructor(log: Logger, failure: string) {
    this.#log = log
    this.#failure = failure
  }

  /** The same callback twice counts once. */
  add(listener: (...args: Args) => unknown): () => void {
    if (!this.#listeners.includes(listener)) this.#listeners = [...this.#listeners, listener]
    return () => {
      this.#listeners = this.#listeners.filter((other) => other !== listener)
    }
  }

  emit(...args: Args): void {
    for (const listener of this.#listeners) this.#call(listener, args)
  }

  /** Gives a promise only when a callback did; it settles when all of theirs have. */
  fire(...args: Args): Promise<unknown> | undefined {
    let all: Promise<unknown> | undefined
    for (const listener of this.#listeners) {
      const result = this.#call(listener, args)
      if (result instanceof Promise) all = all ? Promise.allSettled([all, result]) : result
    }
    return all
  }

  #call(listener: (...args: Args) => unknown, args: Args): unknown {
    try {
      return listener(...args)
    } catch (error) {
      return this.#log.warn(this.#failure, { error: toErrorData(error) })
    }
  }
}
