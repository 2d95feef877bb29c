import type { ServerContext } from '../handler.ts'
import { bytesOf } from './tail.ts'

const MAX_STATEMENTS = 10_000
const MAX_BYTES = 50_000_000

/** Deletes the oldest statements of chains that are too long. A device that lacks them starts from a later one. */
export function pruneChains({ database }: ServerContext): void {
  const chains = database.all<{ teamId: string; count: number; length: number }>(
    `SELECT team_id AS teamId, count(*) AS count, sum(octet_length(body)) AS length FROM statements GROUP BY team_id`,
  )
  for (const { teamId, count, length } of chains)
    if (count > MAX_STATEMENTS || bytesOf(length) > MAX_BYTES) prune(teamId)

  function prune(teamId: string): void {
    // Older devices can only skip to a statement of version 3.
    const anchor = database.get<{ epoch: number }>(
      'SELECT max(epoch) AS epoch FROM statements WHERE team_id = ? AND owner_revision > 0',
      teamId,
    )
    const rows = database.iterate<{ epoch: number; length: number; receivedAt: number }>(
      `SELECT epoch, octet_length(body) AS length, received_at AS receivedAt FROM statements
       WHERE team_id = ? ORDER BY epoch DESC`,
      teamId,
    )
    let [kept, bytes] = [0, 0]
    for (const { epoch, length, receivedAt } of rows) {
      kept++
      bytes += bytesOf(length)
      if (epoch >= (anchor?.epoch ?? 0) || (kept <= MAX_STATEMENTS && bytes <= MAX_BYTES)) continue
      database.run('DELETE FROM statements WHERE team_id = ? AND epoch <= ?', teamId, epoch)
      database.run('UPDATE teams SET pruned_before = ? WHERE id = ?', receivedAt + 1, teamId)
      return
    }
  }
}
