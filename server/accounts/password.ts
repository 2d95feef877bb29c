import type { z } from 'zod'
import type { NewPassword } from '#contract/api/account'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { notifyTeam } from '../live/notify.ts'
import { refuse } from '../refusal.ts'
import { digestOf } from '../secrets.ts'
import { endSessions, renewSession } from '../sessions.ts'
import { proveOwnKey } from './sign-in.ts'
import { createPersonalVault } from './sign-up.ts'

export function changePassword(
  context: ServerContext,
  { session, body, address }: ServerRequest<'account.password'>,
): { token: string } {
  const { userId, deviceId } = session
  proveOwnKey(context, session, body.authKey, address)
  setPassword(context, userId, body)
  dropRecoveryKit(context, userId)
  endSessions(context, userId, 'PASSWORD_CHANGED', { except: deviceId })
  return { token: renewSession(context, session) }
}

/** Stores the account's keys, sealed under the new password. All of them must be there: a missing one would be lost. */
export function setPassword(
  { database }: ServerContext,
  userId: string,
  { newAuthKey, newKdf, newWrappedUserKeys, personalVaultKeys }: z.infer<typeof NewPassword>,
): void {
  const stored = personalKeysOf({ database }, userId)
  const given = new Map(personalVaultKeys.map((key) => [`${key.vaultId} ${key.keyVersion}`, key]))
  if (given.size !== stored.length || stored.some((key) => !given.has(`${key.vaultId} ${key.keyVersion}`)))
    refuse('CONFLICT', 'The keys of the personal vaults have changed. Try again.')
  database.run(
    'UPDATE users SET auth_digest = ?, kdf = ?, wrapped_user_keys = ? WHERE id = ?',
    digestOf(newAuthKey),
    JSON.stringify(newKdf),
    newWrappedUserKeys,
    userId,
  )
  for (const { vaultId, keyVersion, wrapped } of given.values())
    database.run(
      'UPDATE envelopes SET wrapped = ? WHERE vault_id = ? AND user_id = ? AND key_version = ?',
      wrapped,
      vaultId,
      userId,
      keyVersion,
    )
}

/** All key versions of all personal vaults. */
export const personalKeysOf = ({ database }: Pick<ServerContext, 'database'>, userId: string) =>
  database.all<{ vaultId: string; keyVersion: number; wrapped: string }>(
    `SELECT vault_id AS vaultId, envelopes.key_version AS keyVersion, wrapped
     FROM vaults JOIN envelopes ON vault_id = vaults.id WHERE vaults.user_id = ? ORDER BY vault_id, keyVersion`,
    userId,
  )

export function dropRecoveryKit({ database }: ServerContext, userId: string): void {
  database.run('UPDATE users SET recovery_digest = NULL, recovery_kek = NULL, recovery_at = NULL WHERE id = ?', userId)
}

/** Resets the account with new keys. Its team memberships remain. */
export function resetAccount(
  context: ServerContext,
  { session, body, address }: ServerRequest<'account.reset'>,
): Record<string, never> {
  const { database } = context
  const { userId, deviceId } = session
  if (body.userId !== userId) refuse('VALIDATION', 'This is the id of another account')
  proveOwnKey(context, session, body.currentAuthKey, address)
  database.run(
    'UPDATE users SET auth_digest = ?, kdf = ?, box_pk = ?, sign_pk = ?, wrapped_user_keys = ? WHERE id = ?',
    digestOf(body.authKey),
    JSON.stringify(body.kdf),
    body.boxPk,
    body.signPk,
    body.wrappedUserKeys,
    userId,
  )
  dropRecoveryKit(context, userId)
  dropPersonalVaults(context, userId)
  createPersonalVault(context, userId, body.personalVault)
  endSessions(context, userId, 'PASSWORD_CHANGED', { except: deviceId })
  const teams = database.all<{ teamId: string }>('SELECT team_id AS teamId FROM members WHERE user_id = ?', userId)
  for (const { teamId } of teams) notifyTeam(context, teamId, session)
  return {}
}

export function dropPersonalVaults({ database }: ServerContext, userId: string): void {
  database.run('INSERT OR IGNORE INTO spent_vault_ids (id) SELECT id FROM vaults WHERE user_id = ?', userId)
  database.run('DELETE FROM vaults WHERE user_id = ?', userId)
}
