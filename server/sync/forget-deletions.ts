import { DAY_MS } from '#core-model/expiry'
import type { ServerContext } from '../handler.ts'

/** A device that was away for longer reads the vault from the beginning. */
const KEEP_DELETIONS_MS = 90 * DAY_MS

export function forgetDeletions({ database, now }: ServerContext): void {
  const forgotten = database.all<{ vaultId: string; revision: number }>(
    'DELETE FROM items WHERE data IS NULL AND updated_at < ? RETURNING vault_id AS vaultId, revision',
    now() - KEEP_DELETIONS_MS,
  )
  for (const { vaultId, revision } of forgotten)
    database.run('UPDATE vaults SET floor = max(floor, ?) WHERE id = ?', revision, vaultId)
}
