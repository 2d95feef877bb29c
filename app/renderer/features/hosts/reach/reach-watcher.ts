import type { Reachability } from '#contract/ipc/views/host-status'

/** "checking" only before a host's first result; "failed" when the request itself failed. */
export type ReachView = Reachability | { state: 'checking' } | { state: 'failed' }

const INTERVAL_MS = 60_000
/** Few at a time, so that checking a screen full of hosts does not look like a port scan. */
const CONCURRENCY = 2
/** How often the watcher looks for checks that are due. */
const TICK_MS = 5000

/** Checks each watched host once a minute, however many components show it, and keeps the results by its key. */
export class ReachWatcher {
  readonly #probe: (key: string) => Promise<Reachability>
  readonly #watches = new Map<string, number>()
  readonly #results = new Map<string, { view: ReachView; dueAt: number }>()
  readonly #inFlight = new Set<string>()
  readonly #listeners = new Set<() => void>()
  #timer: ReturnType<typeof setInterval> | undefined

  constructor(probe: (key: string) => Promise<Reachability>) {
    this.#probe = probe
  }

  get(key: string): ReachView | undefined {
    return this.#results.get(key)?.view
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Returns the function that ends this watch. */
  watch(key: string): () => void {
    let isActive = true
    this.#count(key, 1)
    this.#startChecks()
    return () => {
      if (isActive) this.#count(key, -1)
      isActive = false
    }
  }

  /** Keeps all results, but makes them due again. */
  expire(): void {
    for (const result of this.#results.values()) result.dueAt = 0
  }

  #count(key: string, change: number): void {
    const count = (this.#watches.get(key) ?? 0) + change
    if (count > 0) this.#watches.set(key, count)
    else this.#watches.delete(key)

    if (this.#watches.size > 0) this.#timer ??= setInterval(() => this.#startChecks(), TICK_MS)
    else {
      clearInterval(this.#timer)
      this.#timer = undefined
    }
  }

  /** The most overdue first, so that slow hosts at the top of a list do not hold up those below. */
  #startChecks(): void {
    if (this.#inFlight.size >= CONCURRENCY) return
    const dueAt = (key: string) => this.#results.get(key)?.dueAt ?? 0
    const due = [...this.#watches.keys()].filter((key) => !this.#inFlight.has(key) && dueAt(key) <= performance.now())
    due.sort((a, b) => dueAt(a) - dueAt(b))
    for (const key of due.slice(0, CONCURRENCY - this.#inFlight.size)) void this.#check(key)
  }

  async #check(key: string): Promise<void> {
    this.#inFlight.add(key)
    if (!this.#results.has(key)) this.#store(key, { state: 'checking' })
    this.#store(key, await this.#probe(key).catch((): ReachView => ({ state: 'failed' })))
    this.#inFlight.delete(key)
    this.#startChecks()
  }

  #store(key: string, view: ReachView): void {
    this.#results.set(key, { view, dueAt: performance.now() + INTERVAL_MS })
    for (const listener of Array.from(this.#listeners)) listener()
  }
}
