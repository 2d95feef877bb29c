import type { Limit, LimitName } from './config.ts'
import { refuseWithText } from './refusal.ts'

interface Window {
  count: number
  until: number
}

/** With more callers than this, the oldest is forgotten, so that a distributed flood cannot exhaust the memory. */
const MAX_WINDOWS = 100_000

/** Counts the actions of each caller, in memory only. */
export class Limits {
  readonly #limits: Record<LimitName, Limit>
  readonly #now: () => number
  readonly #windows = new Map<string, Window>()

  constructor(limits: Record<LimitName, Limit>, now: () => number) {
    this.#limits = limits
    this.#now = now
  }

  /** Checks the limit and counts the action. */
  take(name: LimitName, caller: string): void {
    this.check(name, caller)
    this.count(name, caller)
  }

  /** Throws if the caller has reached the limit. */
  check(name: LimitName, caller: string): void {
    if (!this.isUsedUp(name, caller)) return
    const retryAt = this.#open(`${name}:${caller}`)?.until
    refuseWithText('RATE_LIMITED', { retryAt })
  }

  isUsedUp(name: LimitName, caller: string): boolean {
    return (this.#open(`${name}:${caller}`)?.count ?? 0) >= this.#limits[name].max
  }

  /** Counts an action without checking the limit, for those that only count if they fail. */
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
