import { createHmac } from 'node:crypto'
import { KdfParams } from '#contract/api/values'
import type { LoginResponse } from '#contract/api/account'
import { KDF_MODERATE, KDF_SALT_BYTES } from '#crypto/kdf'
import { SERVER_KEY_INFO } from '#crypto/labels'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { refuse } from '../refusal.ts'
import { matches } from '../secrets.ts'
import { openSession } from '../sessions.ts'
import { emailKey, viewUser } from './users.ts'

/** An address without an account gets parameters too, the same each time. */
export function prelogin(
  { database, secrets }: ServerContext,
  { body }: ServerRequest<'auth.prelogin'>,
): { kdf: KdfParams } {
  const key = emailKey(body.email)
  const made = createHmac('sha256', secrets.derive(SERVER_KEY_INFO.unknownSalt)).update(key).digest()
  const salt = made.subarray(0, KDF_SALT_BYTES).toString('base64url')
  const user = database.get<{ kdf: string }>('SELECT kdf FROM users WHERE email_key = ?', key)
  return { kdf: user ? KdfParams.parse(JSON.parse(user.kdf)) : { alg: 'argon2id13', salt, ...KDF_MODERATE } }
}

export function signIn(context: ServerContext, { body, address, client }: ServerRequest<'auth.login'>): LoginResponse {
  const { id, hasSecondFactor } = proveKey(context, body.email, body.authKey, address)
  assertMaySignIn(context, id, body.device.id)
  if (hasSecondFactor) refuse('TOTP_REQUIRED', 'Enter the code of your second factor')
  return { token: openSession(context, id, body.device, 'password', client), ...keysOf(context, id) }
}

/** The account whose password this proves. An unknown address and a wrong password are answered alike. */
export function proveKey(
  { database, limits }: ServerContext,
  email: string,
  authKey: string,
  address: string,
): { id: string; hasSecondFactor: boolean } {
  const caller = `${emailKey(email)} ${address}`
  limits.check('failedProof', caller)
  const user = database.get<{ id: string; digest: Uint8Array<ArrayBuffer>; hasTotp: number }>(
    'SELECT id, auth_digest AS digest, totp_secret IS NOT NULL AS hasTotp FROM users WHERE email_key = ?',
    emailKey(email),
  )
  if (user && matches(authKey, user.digest)) return { id: user.id, hasSecondFactor: user.hasTotp === 1 }
  limits.count('failedProof', caller)
  refuse('INVALID_CREDENTIALS', 'Wrong email address or password')
}

/** Neither a deleted account nor a removed device comes back by signing in. */
export function assertMaySignIn({ database }: ServerContext, userId: string, deviceId: string): void {
  if (database.get('SELECT 1 FROM users WHERE id = ? AND deleted_at IS NOT NULL', userId))
    refuse('ACCOUNT_DELETED', 'The account was deleted')
  if (database.get('SELECT 1 FROM devices WHERE user_id = ? AND id = ? AND revoked_at IS NOT NULL', userId, deviceId))
    refuse('DEVICE_REVOKED', 'This device was removed from the account')
}

/** What a device needs besides its token. */
export function keysOf(context: ServerContext, userId: string): Omit<LoginResponse, 'token'> {
  const keys = context.database.get<Omit<LoginResponse, 'token' | 'user'>>(
    'SELECT wrapped_user_keys AS wrappedUserKeys, box_pk AS boxPk, sign_pk AS signPk FROM users WHERE id = ?',
    userId,
  )
  if (!keys) throw new Error('a session without an account')
  return { ...keys, user: viewUser(context, userId) }
}
