/*
 * Creates an account's personal vault together with the envelope for key version 1, and drops all
 * personal vaults of an account. Both share the list of spent ids, which keeps the id of a dropped
 * vault from being used again.
 */
import type { SignupBody } from '#contract/api/account'
import type { ServerContext } from '../handler.ts'
import { refuseClient } from '../refusal.ts'

export function createPersonalVault(
  { database }: ServerContext,
  userId: string,
  { id, encName, wrappedKey, loggingEnabled = true }: SignupBody['personalVault'],
): void {
  const isNew = database.run(
    // If it existed before the server was restored from a backup, its items have revisions that are lost since then.
    `INSERT INTO vaults (id, user_id, enc_name, key_version, logging, revision)
     SELECT ?1, ?2, ?3, 1, ?4, (SELECT max(next_revision) FROM starts) WHERE NOT EXISTS (SELECT 1 FROM spent_vault_ids WHERE id = ?1) ON CONFLICT DO NOTHING`,
    id,
    userId,
    encName,
    Number(loggingEnabled),
  )
  // No row is inserted if the id is spent or in use, and both cases get the same refusal.
  if (!isNew) refuseClient('CONFLICT', 'There is a vault with this id already')
  database.run(
    'INSERT INTO envelopes (vault_id, user_id, key_version, wrapped) VALUES (?, ?, 1, ?)',
    id,
    userId,
    wrappedKey,
  )
}

export function dropPersonalVaults({ database }: Pick<ServerContext, 'database'>, userId: string): void {
  // Must precede the delete, which removes the rows that the ids are read from.
  database.run('INSERT OR IGNORE INTO spent_vault_ids (id) SELECT id FROM vaults WHERE user_id = ?', userId)
  database.run('DELETE FROM vaults WHERE user_id = ?', userId)
}
