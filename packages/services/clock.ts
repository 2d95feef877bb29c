import os from 'node:os'
import { z } from 'zod'
import { DAY_MS } from '#core-model/expiry'
import type { Store } from '#store/store'

const SEEN_META_KEY = 'clock.seen'

const Seen = z.object({ settled: z.number(), latest: z.number() })
type Seen = z.infer<typeof Seen>

/**
 * For durations that must include the time asleep: milliseconds by a clock that nobody can set. Where sleep must not
 * count, `performance.now` is that clock.
 */
export function elapsedMs(): number {
  // On the default export, so that tests can replace it.
  return os.uptime() * 1000
}

/**
 * The time to compare with before anything is deleted because of its age: one that the clock showed a day ago or
 * earlier, and has not gone back behind since. A clock that has just jumped ahead therefore makes nothing old.
 */
export class SettledTime {
  readonly #meta: Store['meta']
  readonly #clock: () => number
  #seen: Promise<Seen> | undefined

  constructor(meta: Store['meta'], clock: () => number) {
    this.#meta = meta
    this.#clock = clock
  }

  async now(): Promise<number> {
    const before = await (this.#seen ??= this.#read())
    const seen = look(before, this.#clock())
    if (seen !== before) {
      this.#seen = Promise.resolve(seen)
      await this.#meta.set(SEEN_META_KEY, seen)
    }
    return seen.settled
  }

  async #read(): Promise<Seen> {
    return Seen.catch({ settled: 0, latest: 0 }).parse(await this.#meta.get(SEEN_META_KEY))
  }
}

function look(seen: Seen, now: number): Seen {
  // The clock was set back, so what it showed meanwhile was wrong.
  if (now < seen.latest) return { settled: Math.min(seen.settled, now), latest: now }
  return now - seen.latest >= DAY_MS ? { settled: seen.latest, latest: now } : seen
}
