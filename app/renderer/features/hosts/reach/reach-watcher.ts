import type { Reachability } from '#contract/ipc/views/host-status'

/** "checking" only before a host's first result; "failed" when the request itself failed. */
export type ReachView = Reachability | { state: 'checking' } | { state: 'failed' }

const INTERVAL_MS = 60_000
/** Few at a time, so that checking a screen full of hosts does not look like a port scan. */
const CONCURRENCY = 2
/** How often the watcher looks for checks that are due. */
const TICK_MS = 5000

/** Checks each watched host once a minute, however many components show it, and keeps the results. */
export class ReachWatcher {
  readonly #probe: (hostId: string) => Promise<Reachability>
  readonly #watches = new Map<string, number>()
  readonly #results = new Map<string, { view: ReachView; dueAt: number }>()
  readonly #inFlight = new Set<string>()
  readonly #listeners = new Set<() => void>()
  #timer: ReturnType<typeof setInterval> | undefined

  constructor(probe: (hostId: string) => Promise<Reachability>) {
    this.#probe = probe
  }

  get(hostId: string): ReachView | undefined {
    return this.#results.get(hostId)?.view
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Returns the function that ends this watch. */
  watch(hostId: string): () => void {
    let isActive = true
    this.#count(hostId, 1)
    this.#startChecks()
    return () => {
      if (isActive) this.#count(hostId, -1)
      isActive = false
    }
  }

  /** Keeps all results, but makes them due again. */
  expire(): void {
    for (const result of this.#results.values()) result.dueAt = 0
  }

  #count(hostId: string, change: number): void {
    const count = (this.#watches.get(hostId) ?? 0) + change
    if (count > 0) this.#watches.set(hostId, count)
    else this.#watches.delete(hostId)

    if (this.#watches.size > 0) this.#timer ??= setInterval(() => this.#startChecks(), TICK_MS)
    else {
      clearInterval(this.#timer)
      this.#timer = undefined
    }
  }

  /** The most overdue first, so that slow hosts at the top of a list do not hold up those below. */
  #startChecks(): void {
    if (this.#inFlight.size >= CONCURRENCY) return
    const dueAt = (hostId: string) => this.#results.get(hostId)?.dueAt ?? 0
    const due = [...this.#watches.keys()].filter(
      (hostId) => !this.#inFlight.has(hostId) && dueAt(hostId) <= performance.now(),
    )
    due.sort((a, b) => dueAt(a) - dueAt(b))
    for (const hostId of due.slice(0, CONCURRENCY - this.#inFlight.size)) void this.#check(hostId)
  }

  async #check(hostId: string): Promise<void> {
    this.#inFlight.add(hostId)
    if (!this.#results.has(hostId)) this.#store(hostId, { state: 'checking' })
    this.#store(hostId, await this.#probe(hostId).catch((): ReachView => ({ state: 'failed' })))
    this.#inFlight.delete(hostId)
    this.#startChecks()
  }

  #store(hostId: string, view: ReachView): void {
    this.#results.set(hostId, { view, dueAt: performance.now() + INTERVAL_MS })
    for (const listener of Array.from(this.#listeners)) listener()
  }
}
