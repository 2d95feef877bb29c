import { DAY_MS } from '#core-model/expiry'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { refuseWithText } from '../refusal.ts'
import { endSessions } from '../sessions.ts'
import { removeFromTeam } from '../teams/removal.ts'
import { dropPersonalVaults } from './personal-vault.ts'
import { proveKey, proveOwnKey } from './sign-in.ts'

const RESTORABLE_MS = 30 * DAY_MS

export function deleteAccount(
  context: ServerContext,
  { session, body, address }: ServerRequest<'account.delete'>,
): { restorableUntil: number } {
  proveOwnKey(context, session, body.authKey, address)
  return { restorableUntil: markDeleted(context, session.userId, session.userId) }
}

/** Returns until when the account can be restored. Its team memberships end now, for good. */
export function markDeleted(context: ServerContext, userId: string, actorId: string): number {
  const { database, now } = context
  if (database.get('SELECT 1 FROM teams WHERE owner_id = ?', userId)) refuseWithText('CONFLICT_ownsTeams')
  const teams = database.all<{ teamId: string }>('SELECT team_id AS teamId FROM members WHERE user_id = ?', userId)
  for (const { teamId } of teams) removeFromTeam(context, teamId, userId, actorId)
  const deletedAt = now()
  database.run('UPDATE users SET deleted_at = ? WHERE id = ?', deletedAt, userId)
  endSessions(context, userId, 'ACCOUNT_DELETED')
  return deletedAt + RESTORABLE_MS
}

/** Restores the account without signing in. */
export function restoreAccount(
  context: ServerContext,
  { body, address }: ServerRequest<'account.restore'>,
): Record<string, never> {
  const userId = proveKey(context, body.email, body.authKey, address)
  context.database.run('UPDATE users SET deleted_at = NULL WHERE id = ?', userId)
  return {}
}

/**
 * Deletes everything except what signed team statements need: the account's id and public keys. Its devices can still
 * be told why their sessions ended.
 */
export function purgeAccounts(context: ServerContext): void {
  const { database, settledNow } = context
  const due = database.all<{ id: string }>(
    'SELECT id FROM users WHERE deleted_at <= ? AND email_key IS NOT NULL',
    settledNow() - RESTORABLE_MS,
  )
  for (const { id } of due) purgeAccount(context, id)
}

/**
 * Deletes an account that nobody can enter any more, so that its address is free at once. A device that is still signed
 * in keeps what it has, and brings that into the next account with this address.
 */
export function deleteLostAccount(context: Pick<ServerContext, 'database' | 'now'>, userId: string): void {
  const { database, now } = context
  const isAlive = database.run('UPDATE users SET deleted_at = ? WHERE id = ? AND deleted_at IS NULL', now(), userId)
  // To a device whose session is unknown, the account is not deleted, but lost by the server.
  if (isAlive) database.run('DELETE FROM devices WHERE user_id = ?', userId)
  purgeAccount(context, userId)
}

function purgeAccount(context: Pick<ServerContext, 'database'>, id: string): void {
  const { database } = context
  dropPersonalVaults(context, id)
  // The names of others in the same events stay.
  database.run(
    `UPDATE audit SET actor_name = iif(actor_id = ?1, NULL, actor_name), user_name = iif(user_id = ?1, NULL, user_name),
       meta = iif(type = 'account.renamed', '{}', meta)
     WHERE actor_id = ?1 OR user_id = ?1`,
    id,
  )
  for (const table of ['recovery_codes', 'passkeys', 'identities', 'pushes'])
    database.run(`DELETE FROM ${table} WHERE user_id = ?`, id)
  database.run(`UPDATE devices SET name = '', platform = '', app_version = NULL, ssh_keys = '[]' WHERE user_id = ?`, id)
  database.run(
    `UPDATE users SET email = NULL, email_key = NULL, name = '', handle = NULL, auth_digest = x'', kdf = '',
       wrapped_user_keys = '', totp_secret = NULL, totp_pending = NULL, totp_step = NULL, recovery_digest = NULL,
       recovery_kek = NULL, recovery_at = NULL WHERE id = ?`,
    id,
  )
}
