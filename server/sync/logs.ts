/*
 * Stores, reads and deletes the parts of session logs, which are found by vault, log and index.
 * Each function calls `assertPolicies` before it touches a part, and changes that should leave a
 * trace go to `auditItem`.
 */
import { auditItem } from '../audit.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { refuseClient } from '../refusal.ts'
import { assertPolicies } from '../teams/policies.ts'

export function putChunk(context: ServerContext, { params, body, session }: ServerRequest<'logs.chunks.put'>): {} {
  const { database, now } = context
  const { id, logId, idx } = params
  assertPolicies(context, session, id)
  if (!database.get('SELECT 1 FROM vaults WHERE id = ? AND logging = 1', id))
    refuseClient('CONFLICT', 'This vault keeps no session logs')
  // The device that records a log sends parts of it again.
  const isOthers = database.get(
    `SELECT 1 FROM log_chunks JOIN items ON items.vault_id = log_chunks.vault_id AND items.id = log_id
     WHERE log_chunks.vault_id = ? AND log_id = ? AND idx = ? AND written_by <> ?`,
    id,
    logId,
    idx,
    session.userId,
  )
  // The query above must run before the insert: it finds a row only if this part was already
  // stored and its item was written by another account. An author who sends a part again leaves no
  // entry.
  if (isOthers) auditItem(context, session.userId, { vaultId: id, itemType: 'session_log', action: 'updated' })
  database.run(
    'INSERT OR REPLACE INTO log_chunks (vault_id, log_id, idx, key_version, stored_at, data) VALUES (?, ?, ?, ?, ?, ?)',
    id,
    logId,
    idx,
    body.keyVersion,
    now(),
    body.data,
  )
  return {}
}

export function getChunk(context: ServerContext, { params, session }: ServerRequest<'logs.chunks.get'>) {
  const { id, logId, idx } = params
  assertPolicies(context, session, id)
  const chunk = context.database.get<{ keyVersion: number; data: string }>(
    'SELECT key_version AS keyVersion, data FROM log_chunks WHERE vault_id = ? AND log_id = ? AND idx = ?',
    id,
    logId,
    idx,
  )
  return chunk ?? refuseClient('NOT_FOUND', 'This part of the session log is not here')
}

export function deleteLog(context: ServerContext, { params, session }: ServerRequest<'logs.delete'>): {} {
  assertPolicies(context, session, params.id)
  const { id, logId } = params
  // `run` returns the number of deleted rows, so a log without stored parts is no error and leaves
  // no entry. The item of the log stays.
  if (context.database.run('DELETE FROM log_chunks WHERE vault_id = ? AND log_id = ?', id, logId))
    auditItem(context, session.userId, { vaultId: id, itemType: 'session_log', action: 'deleted' })
  return {}
}
