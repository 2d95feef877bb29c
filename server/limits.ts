import type { Limit, LimitName } from './config.ts'
import { refuse } from './refusal.ts'

interface Window {
  count: number
  until: number
}

/** Above this many callers, the oldest is forgotten: a flood from everywhere must not fill the memory. */
const MAX_WINDOWS = 100_000

/** Counts what each caller does. A restart forgets it. */
export class Limits {
  readonly #limits: Record<LimitName, Limit>
  readonly #now: () => number
  readonly #windows = new Map<string, Window>()

  constructor(limits: Record<LimitName, Limit>, now: () => number) {
    this.#limits = limits
    this.#now = now
  }

  /** For what counts each time. */
  take(name: LimitName, caller: string): void {
    this.check(name, caller)
    this.count(name, caller)
  }

  /** Refuses whoever has used a limit up. */
  check(name: LimitName, caller: string): void {
    if (!this.isUsedUp(name, caller)) return
    const retryAt = this.#open(`${name}:${caller}`)?.until
    refuse('RATE_LIMITED', 'Too many attempts. Try again later.', { retryAt })
  }

  isUsedUp(name: LimitName, caller: string): boolean {
    return (this.#open(`${name}:${caller}`)?.count ?? 0) >= this.#limits[name].max
  }

  /** For what counts only when it failed. */
  count(name: LimitName, caller: string): void {
    const key = `${name}:${caller}`
    const window = this.#open(key)
    if (window) {
      window.count++
      return
    }
    const [oldest] = this.#windows.keys()
    if (this.#windows.size >= MAX_WINDOWS && oldest !== undefined) this.#windows.delete(oldest)
    this.#windows.set(key, { count: 1, until: this.#now() + this.#limits[name].withinMs })
  }

  sweep(): void {
    for (const [key, { until }] of this.#windows) if (until <= this.#now()) this.#windows.delete(key)
  }

  #open(key: string): Window | undefined {
    const window = this.#windows.get(key)
    if (!window || window.until > this.#now()) return window
    this.#windows.delete(key)
    return undefined
  }
}
