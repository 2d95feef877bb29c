import { type ClockSeen, NOTHING_SEEN, seeClock } from '#core-model/settled-clock'
import type { Database } from './database.ts'

/** The time to compare with before anything is deleted because of its age: the server's clock may be wrong for a while. */
export function settledTime(database: Database, now: number): number {
  const before = database.get<{ settled: number; latest: number }>('SELECT settled, latest FROM clock') ?? NOTHING_SEEN
  const seen: ClockSeen = seeClock(before, now)
  if (seen !== before)
    database.run('INSERT OR REPLACE INTO clock (id, settled, latest) VALUES (1, ?, ?)', seen.settled, seen.latest)
  return seen.settled
}
