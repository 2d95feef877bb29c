import { DAY_MS } from '#core-model/expiry'
import type { ServerContext } from '../handler.ts'

/** A device that was away for longer reads the vault from the beginning. */
const KEEP_DELETIONS_MS = 90 * DAY_MS
/** Takes some 20 ms. */
const AT_ONCE = 2000

/** Returns whether there may be more. */
export function forgetDeletions({ database, settledNow }: ServerContext): boolean {
  const forgotten = database.all<{ vaultId: string; revision: number }>(
    `DELETE FROM items WHERE rowid IN (SELECT rowid FROM items WHERE data IS NULL AND updated_at < ? LIMIT ?)
     RETURNING vault_id AS vaultId, revision`,
    settledNow() - KEEP_DELETIONS_MS,
    AT_ONCE,
  )
  for (const [vaultId, deletions] of Map.groupBy(forgotten, (deletion) => deletion.vaultId)) {
    const newest = Math.max(...deletions.map(({ revision }) => revision))
    database.run('UPDATE vaults SET floor = max(floor, ?) WHERE id = ?', newest, vaultId)
  }
  return forgotten.length === AT_ONCE
}
