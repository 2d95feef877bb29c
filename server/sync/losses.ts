import { DAY_MS } from '#core-model/expiry'
import type { ServerContext } from '../handler.ts'

/** How long a device may be offline and still be told about lost changes. */
const KEEP_MS = 365 * DAY_MS

/**
 * After each start, the database might be an older one that was restored from a backup, which nothing in it would show.
 * All new revisions are therefore higher than any that were assigned before. If a device has a revision from the gap,
 * that change is lost on the server.
 */
export function noteStart({ database, now, settledNow }: ServerContext): void {
  database.transaction(() => {
    const { last } = database.get<{ last: number }>('SELECT coalesce(max(revision), 0) AS last FROM vaults')!
    const next = Math.max(last, now()) + 1
    // Restarts without changes extend the same gap: every new device is sent the list of gaps, which must stay short.
    if (database.run('UPDATE starts SET next_revision = ? WHERE next_revision = ?', next, last) === 0)
      database.run('INSERT OR REPLACE INTO starts (last_revision, next_revision) VALUES (?, ?)', last, next)
    database.run('UPDATE vaults SET revision = ?', next)
    database.run('DELETE FROM starts WHERE next_revision < ?', settledNow() - KEEP_MS)
  })
}

/**
 * The gaps that a device must be told about if it has read from one revision to another. The revisions at both ends of
 * a gap are not lost.
 */
export function lossesBetween({ database }: ServerContext, from: number, to: number) {
  const starts = database.all<{ last: number; next: number }>(
    `SELECT last_revision AS last, next_revision AS next FROM starts WHERE next_revision > ? AND next_revision <= ?`,
    // A revision that this database has not reached yet tells nothing about the order.
    from > to ? 0 : from,
    to,
  )
  // If the clock had been ahead before the restore, lost revisions are higher than all new ones.
  if (starts.length > 0) starts.push({ last: to, next: Number.MAX_SAFE_INTEGER })
  return starts.map(({ last, next }) => ({ after: String(last), before: String(next) }))
}
