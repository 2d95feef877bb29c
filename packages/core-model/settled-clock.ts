import { DAY_MS } from './expiry.ts'

/** What a clock has shown, to be stored. */
export interface ClockSeen {
  /** The time to compare with before anything is deleted because of its age. */
  settled: number
  latest: number
}

export const NOTHING_SEEN: ClockSeen = { settled: 0, latest: 0 }

/**
 * A time counts once the clock has shown it a day ago or earlier, and has not gone back behind since. A clock that has
 * just jumped ahead therefore makes nothing old. Returns the same object if there is nothing new to store.
 */
export function seeClock(seen: ClockSeen, now: number): ClockSeen {
  // The clock was set back, so what it showed meanwhile was wrong.
  if (now < seen.latest) return { settled: Math.min(seen.settled, now), latest: now }
  return now - seen.latest >= DAY_MS ? { settled: seen.latest, latest: now } : seen
}
