import { createHmac } from 'node:crypto'
import { type DeviceInfo, KdfParams } from '#contract/api/values'
import type { z } from 'zod'
import type { LoginResponse, SignInFactors } from '#contract/api/account'
import { KDF_MODERATE, KDF_SALT_BYTES } from '#crypto/kdf'
import { SERVER_KEY_INFO } from '#crypto/labels'
import { auditAccount } from '../audit.ts'
import type { Identity } from '../flows/identity.ts'
import type { ServerContext, ServerRequest, Session, SignInProof } from '../handler.ts'
import { refuseWithText } from '../refusal.ts'
import { matches } from '../secrets.ts'
import { openSession } from '../sessions.ts'
import { checkSecondFactor } from './second-factor.ts'
import { assertSignOnMet } from './sign-on-demand.ts'
import { emailKey, viewUser } from './users.ts'

/**
 * For an unknown address this returns fake parameters, always the same, so that nobody can tell whether it has an
 * account.
 */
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
  return admit(context, proveKey(context, body.email, body.authKey, address), body, client)
}

/** Signs in somebody who has proven the password, after checking the account's other requirements. */
export function admit(
  context: ServerContext,
  userId: string,
  { device, ...proofs }: z.infer<typeof SignInFactors> & { device: DeviceInfo },
  client: string | null,
  identity?: Identity,
): LoginResponse {
  assertMaySignIn(context, userId, device.id)
  assertSignOnMet(context, userId, identity)
  const second = checkSecondFactor(context, userId, proofs)
  second.spend()
  const isPasskey = second.factor === 'passkey'
  if (isPasskey) auditAccount(context, userId, 'account.passkey.used')
  else auditAccount(context, userId, 'auth.signin', { method: identity?.kind ?? 'password' })
  const factor = isPasskey ? 'passkey' : (identity?.kind ?? second.factor ?? 'password')
  const proof: SignInProof = {
    factor,
    hasSecondFactor: second.factor !== null,
    provider: identity?.provider ?? null,
  }
  return { token: openSession(context, userId, device, proof, client), ...keysOf(context, userId) }
}

/** Returns the account that this password key proves. An unknown address and a wrong password get the same error. */
export const proveKey = (context: ServerContext, email: string, authKey: string, address: string): string =>
  prove(context, email, authKey, address)

/** Returns the account that this recovery key proves. Its 256 random bits need no limit, which could keep out the owner. */
export function proveRecoveryKey({ database }: ServerContext, email: string, authKey: string): string {
  const user = database.get<{ id: string; digest: Uint8Array<ArrayBuffer> | null }>(
    'SELECT id, recovery_digest AS digest FROM users WHERE email_key = ?',
    emailKey(email),
  )
  return user && matches(authKey, user.digest) ? user.id : refuseWithText('INVALID_CREDENTIALS_recoveryKey')
}

/**
 * For critical changes of the account: a session alone is not enough, so the request also proves the password. Failures
 * count for the device, so that others in its network cannot keep the owner out.
 */
export function proveOwnKey(
  context: ServerContext,
  { userId, deviceId }: Session,
  authKey: string | undefined,
  address: string,
): void {
  prove(context, viewUser(context, userId).email, authKey ?? '', address, deviceId)
}

function prove(
  { database, limits, knownNetworks }: ServerContext,
  email: string,
  authKey: string,
  address: string,
  deviceId?: string,
): string {
  const key = emailKey(email)
  const caller = `${key} ${deviceId ?? address}`
  limits.check('failedProof', caller)
  const user = database.get<{ id: string; digest: Uint8Array<ArrayBuffer> }>(
    'SELECT id, auth_digest AS digest FROM users WHERE email_key = ?',
    key,
  )
  // Many networks may guess together. What they use up must not be missing to the owner, who may be in a new one too.
  const isStranger = !user || !knownNetworks.has(user.id, address)
  const stranger = `${key} ${siteOf(address)}`
  if (isStranger && limits.isUsedUp('failedProofByAnybody', key)) limits.check('failedProofByStranger', stranger)
  if (user && matches(authKey, user.digest)) return user.id
  limits.count('failedProof', caller)
  limits.count('failedProofByAnybody', key)
  limits.count('failedProofByStranger', stranger)
  refuseWithText('INVALID_CREDENTIALS_login')
}

/** Somebody who guesses may easily have an IPv6 /48, with 65,536 of the networks that are told apart elsewhere. */
const siteOf = (address: string): string => address.split(':').slice(0, 3).join(':')

/** Neither a deleted account nor a removed device may sign in again. */
export function assertMaySignIn({ database }: ServerContext, userId: string, deviceId = ''): void {
  if (database.get('SELECT 1 FROM users WHERE id = ? AND deleted_at IS NOT NULL', userId))
    refuseWithText('ACCOUNT_DELETED')
  if (database.get('SELECT 1 FROM devices WHERE user_id = ? AND id = ? AND revoked_at IS NOT NULL', userId, deviceId))
    refuseWithText('DEVICE_REVOKED')
}

/** What a device needs besides its token. */
function keysOf(context: ServerContext, userId: string): Omit<LoginResponse, 'token'> {
  const keys = context.database.get<Omit<LoginResponse, 'token' | 'user'>>(
    'SELECT wrapped_user_keys AS wrappedUserKeys, box_pk AS boxPk, sign_pk AS signPk FROM users WHERE id = ?',
    userId,
  )
  if (!keys) throw new Error('a session without an account')
  return { ...keys, user: viewUser(context, userId) }
}
