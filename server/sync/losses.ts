import { DAY_MS } from '#core-model/expiry'
import type { ServerContext } from '../handler.ts'

/** How long a device may stay away and still be told. */
const KEEP_MS = 365 * DAY_MS

/**
 * The database may have come back from a backup, and nothing in it says so. From here on all revisions lie above those
 * that were given before. One that a device holds from in between is of a change that is lost here.
 */
export function noteStart({ database, now }: Pick<ServerContext, 'database' | 'now'>): void {
  database.transaction(() => {
    const { last } = database.get<{ last: number }>('SELECT coalesce(max(revision), 0) AS last FROM vaults')!
    const next = Math.max(last, now()) + 1
    // A server that only starts, again and again, must not make a list that every new device is sent.
    if (database.run('UPDATE starts SET next_revision = ? WHERE next_revision = ?', next, last) === 0)
      database.run('INSERT OR REPLACE INTO starts (last_revision, next_revision) VALUES (?, ?)', last, next)
    database.run('UPDATE vaults SET revision = ?', next)
    database.run('DELETE FROM starts WHERE next_revision < ?', now() - KEEP_MS)
  })
}

/** What a device has to be told that has read from one revision to another. The ends are not lost. */
export function lossesBetween({ database }: ServerContext, from: number, to: number) {
  const starts = database.all<{ last: number; next: number }>(
    `SELECT last_revision AS last, next_revision AS next FROM starts WHERE next_revision > ? AND next_revision <= ?`,
    ...[from, to],
  )
  return starts.map(({ last, next }) => ({ after: String(last), before: String(next) }))
}
