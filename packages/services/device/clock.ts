import { readFileSync } from 'node:fs'
import os from 'node:os'
import { z } from 'zod'
import { MINUTE_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { NOTHING_SEEN, seeClock } from '#core-model/settled-clock'
import type { Store } from '#store/store'

// The computer's date may be wrong for a while: an empty battery, a second system, a virtual machine. So
// - what is deleted for its age is compared with `SettledTime`,
// - what takes effect after a delay, with `PassedTime`,
// - and what is counted while the application runs, by `elapsedMs`.

const SEEN_META_KEY = 'clock.seen'
const PASSED_META_KEY = 'clock.passed'
/** As much as a restart of the computer may forget. Saving more often would keep the disk awake. */
const PASSED_SAVED_MS = 10 * MINUTE_MS

const Seen = z.object({ settled: z.number(), latest: z.number() })

/**
 * For durations that must include the time asleep: milliseconds by a clock that nobody can set. Where sleep must not
 * count, `performance.now` is that clock.
 */
export function elapsedMs(): number {
  // On the default export, so that tests can replace it.
  return os.uptime() * 1000
}

/** Differs after each start of the computer: `elapsedMs` is comparable only within one. */
export const BOOT_ID = readBootId()

/** The time to compare with before anything is deleted because of its age, see `seeClock`. */
export class SettledTime {
  readonly #meta: Store['meta']
  readonly #clock: () => number

  constructor(meta: Store['meta'], clock: () => number) {
    this.#meta = meta
    this.#clock = clock
  }

  async now(): Promise<number> {
    const before = Seen.catch(NOTHING_SEEN).parse(await this.#meta.get(SEEN_META_KEY))
    const seen = seeClock(before, this.#clock())
    if (seen !== before) await this.#meta.set(SEEN_META_KEY, seen)
    return seen.settled
  }
}

/** `uptime` is by `elapsedMs`. */
const Passed = z.object({ time: z.number(), uptime: z.number() })
type Passed = z.infer<typeof Passed>

/**
 * Measures delays over restarts: it never goes back, and grows by no more than has surely passed, even if the clock has
 * just jumped ahead. The time for which the computer was off counts once the clock has gone on for a day.
 */
export class PassedTime {
  readonly #meta: Store['meta']
  readonly #clock: () => number
  #last: Passed | undefined

  constructor(meta: Store['meta'], clock: () => number) {
    this.#meta = meta
    this.#clock = clock
  }

  get now(): number {
    return this.#last ? timeSince(this.#last) : this.#clock()
  }

  /** To be called at the start, and regularly. */
  async note(): Promise<void> {
    const stored = Passed.safeParse(await this.#meta.get(PASSED_META_KEY)).data
    const settled = await new SettledTime(this.#meta, this.#clock).now()
    const known = this.#last ?? stored
    const time = known ? Math.max(timeSince(known), settled) : this.#clock()
    this.#last = { time, uptime: elapsedMs() }
    if (!stored || time - stored.time >= PASSED_SAVED_MS) await this.#meta.set(PASSED_META_KEY, this.#last)
  }
}

/** After a restart of the computer, at least its new uptime has passed. */
function timeSince({ time, uptime }: Passed): number {
  const now = elapsedMs()
  return Math.round(time + (now < uptime ? now : now - uptime))
}

function readBootId(): string {
  try {
    return readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()
  } catch {
    // Only Linux has it. Elsewhere, each start of the application counts as one of the computer.
    return newId()
  }
}
