/*
 * Replaces the secrets of an account in two ways. A password change seals the same keys again
 * under a new password, while a reset brings new key pairs, a new personal vault and new envelopes
 * for team vaults. Both prove the current password before they write, drop the recovery kit and
 * end the sessions of the other devices. Recovery shares setPassword and personalKeysOf, but
 * proves the account differently and keeps its kit.
 */
import type { z } from 'zod'
import type { NewPassword } from '#contract/api/account'
import { decodePublicKeys, publicKeyFingerprint } from '#crypto/member-keys'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { notifyTeam } from '../live/notify.ts'
import { refuseClient, refuseWithText } from '../refusal.ts'
import { digestOf } from '../secrets.ts'
import { endSessions, renewSession } from '../sessions.ts'
import { createPersonalVault, dropPersonalVaults } from './personal-vault.ts'
import { proveOwnKey } from './sign-in.ts'

/**
 * The kit has to go because it wraps the key belonging to the old password, which no longer opens
 * the stored user keys. The calling device keeps its session and continues with the renewed token.
 */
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
  // The map merges duplicates, so equal sizes plus every stored key being present means that the
  // two sets are the same. With versions 1 and 2 stored, sending version 1 twice gives size 1
  // against 2 and is refused before anything is written.
  if (given.size !== stored.length || stored.some((key) => !given.has(`${key.vaultId} ${key.keyVersion}`)))
    refuseWithText('CONFLICT_keysChanged')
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

/**
 * The three columns are cleared together, since recoveryStatus looks at recovery_at alone and
 * proveRecoveryKey at recovery_digest alone.
 */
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
  // The body names the account that the new keys were made for, so keys made for one account
  // cannot land in another.
  if (body.userId !== userId) refuseClient('VALIDATION', 'This is the id of another account')
  proveOwnKey(context, session, body.currentAuthKey, address)
  // Has to run before the update below, because it reads the old public keys from the users row.
  keepEarlierKeys(context, userId, body)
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
  // Dropping comes first: the other way round, the new vault would be deleted too. The dropped ids
  // count as spent, so the new vault needs an id of its own.
  dropPersonalVaults(context, userId)
  createPersonalVault(context, userId, body.personalVault)
  replaceTeamKeys(context, userId, body.teamVaultKeys ?? [])
  outdateSealed(context, userId)
  endSessions(context, userId, 'PASSWORD_CHANGED', { except: deviceId })
  // The memberships outlast the reset, so each of these teams is told about it.
  const teams = database.all<{ teamId: string }>('SELECT team_id AS teamId FROM members WHERE user_id = ?', userId)
  for (const { teamId } of teams) notifyTeam(context, teamId, session)
  return {}
}

/** The signed statements of teams name these keys. */
function keepEarlierKeys(
  { database }: ServerContext,
  userId: string,
  { boxPk, signPk, earlierKeysSignature }: ServerRequest<'account.reset'>['body'],
): void {
  const old = database.get<{ boxPk: string; signPk: string }>(
    'SELECT box_pk AS boxPk, sign_pk AS signPk FROM users WHERE id = ?',
    userId,
  )!
  // The first fingerprint names the replaced pair, the second the pair that follows it. Going from
  // pair A to B and later to C writes A with successor B, then B with successor C, so the steps
  // can be followed.
  const [before, after] = [old, { boxPk, signPk }].map((texts) => {
    const keys = decodePublicKeys(texts)
    return publicKeyFingerprint(keys.boxPk, keys.signPk)
  })
  database.run(
    'INSERT OR REPLACE INTO earlier_keys VALUES (?, ?, ?, ?, ?, ?)',
    userId,
    before!,
    old.boxPk,
    old.signPk,
    after!,
    earlierKeysSignature ?? null,
  )
}

/** The account gets no key that it did not have before. */
function replaceTeamKeys(
  { database }: ServerContext,
  userId: string,
  keys: NonNullable<ServerRequest<'account.reset'>['body']['teamVaultKeys']>,
): void {
  // First all of the account's team envelopes become outdated, then those that the client sealed
  // again become current. With versions 1 and 2 held and only 2 sent, version 1 stays outdated.
  database.run(
    `UPDATE envelopes SET is_outdated = 1
     WHERE user_id = ? AND vault_id IN (SELECT id FROM vaults WHERE team_id IS NOT NULL)`,
    userId,
  )
  // This is an update and not an insert, so an entry for a vault or version that the account does
  // not hold changes no row. A repeated entry changes nothing either, because the first one has
  // already set is_outdated to 0.
  for (const { vaultId, keyVersion, wrapped, senderUserId = null, signature = null } of keys)
    database.run(
      `UPDATE envelopes SET wrapped = ?, sender_id = ?, signature = ?, is_outdated = 0
       WHERE vault_id = ? AND user_id = ? AND key_version = ? AND is_outdated = 1`,
      wrapped,
      senderUserId,
      signature,
      vaultId,
      userId,
      keyVersion,
    )
}

/**
 * Where no signed commitment vouches for a vault's key, members accept it for the signature of whoever sealed it. A new
 * device knows only the new keys, so what was signed with the old ones has to be sealed again.
 */
function outdateSealed({ database }: ServerContext, senderId: string): void {
  // Touches only envelopes that this account sealed for others; its own were settled by
  // replaceTeamKeys. Teams having a statement with an owner_revision above 0 are left out.
  database.run(
    `UPDATE envelopes SET is_outdated = 1
     WHERE sender_id = ?1 AND user_id <> ?1 AND vault_id IN (
       SELECT id FROM vaults WHERE NOT EXISTS (
         SELECT 1 FROM statements WHERE statements.team_id = vaults.team_id AND owner_revision > 0))`,
    senderId,
  )
}
