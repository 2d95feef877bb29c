/** The limit for all kinds together, except for those that must never be missed. */
const GLOBAL_PER_MINUTE = 30
const MINUTE_MS = 60_000
/** Above this number of keys, those without an event for a minute are removed. */
const SWEPT_KEYS = 256

export interface Rate {
  key: string
  minIntervalMs: number
  perMinute?: number
}

/** Limits how many events are reported per minute, in total and for each source. */
export class RateLimits {
  readonly #byKey = new Map<string, number[]>()
  #all: number[] = []

  /** Counts only the events that it accepts. */
  accept(now: number, rate?: Rate): boolean {
    this.#all = lastMinute(this.#all, now)
    if (this.#all.length >= GLOBAL_PER_MINUTE) return false
    if (rate) {
      const { key, minIntervalMs, perMinute = Infinity } = rate
      const times = lastMinute(this.#byKey.get(key) ?? [], now)
      if (times.length >= perMinute || now - (times.at(-1) ?? -Infinity) < minIntervalMs) return false
      this.#byKey.set(key, [...times, now])
      if (this.#byKey.size > SWEPT_KEYS) this.#sweep(now)
    }
    this.#all.push(now)
    return true
  }

  #sweep(now: number): void {
    for (const [key, times] of this.#byKey) if (lastMinute(times, now).length === 0) this.#byKey.delete(key)
  }
}

function lastMinute(times: readonly number[], now: number): number[] {
  return times.filter((time) => now - time < MINUTE_MS)
}
