import type { SignupBody, SignupResponse } from '#contract/api/account'
import type { SignInFactor } from '#contract/api/session'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { refuse } from '../refusal.ts'
import { digestOf } from '../secrets.ts'
import { openSession } from '../sessions.ts'
import { emailKey, viewUser } from './users.ts'

export function signUp(
  context: ServerContext,
  { body, address, client }: ServerRequest<'auth.signup'>,
): SignupResponse {
  const { config, limits } = context
  // Signing up is the only request that reveals whether an address has an account.
  limits.take('signup', address)
  if (config.sso?.mode === 'enforced')
    refuse('SSO_REQUIRED', 'Sign up through the identity provider', { organizations: [] })
  if (config.signup === 'invited' && !isInvited(context, body.email))
    refuse('FORBIDDEN', 'This server takes only invited people')
  return createAccount(context, body, 'password', client)
}

/** Creates an account with its keys, its personal vault and the session of its first device. */
export function createAccount(
  context: ServerContext,
  { userId, email, name, authKey, kdf, boxPk, signPk, wrappedUserKeys, personalVault, device }: SignupBody,
  factor: SignInFactor,
  client: string | null,
): SignupResponse {
  const { database, now } = context
  const isNew = database.run(
    `INSERT INTO users (id, email, email_key, name, auth_digest, kdf, box_pk, sign_pk, wrapped_user_keys, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
    userId,
    email,
    emailKey(email),
    name,
    digestOf(authKey),
    JSON.stringify(kdf),
    boxPk,
    signPk,
    wrappedUserKeys,
    now(),
  )
  if (!isNew) refuse('CONFLICT', 'There is an account with this email address already')
  createPersonalVault(context, userId, personalVault)
  const token = openSession(context, userId, device, factor, client)
  return { token, user: viewUser(context, userId) }
}

export function createPersonalVault(
  { database }: ServerContext,
  userId: string,
  { id, encName, wrappedKey, loggingEnabled = true }: SignupBody['personalVault'],
): void {
  const isNew = database.run(
    `INSERT INTO vaults (id, user_id, enc_name, key_version, logging)
     SELECT ?1, ?2, ?3, 1, ?4 WHERE NOT EXISTS (SELECT 1 FROM spent_vault_ids WHERE id = ?1) ON CONFLICT DO NOTHING`,
    id,
    userId,
    encName,
    Number(loggingEnabled),
  )
  if (!isNew) refuse('CONFLICT', 'There is a vault with this id already')
  database.run(
    'INSERT INTO envelopes (vault_id, user_id, key_version, wrapped) VALUES (?, ?, 1, ?)',
    id,
    userId,
    wrappedKey,
  )
}

/** The first account needs no invitation, since there is nobody yet who could invite it. */
function isInvited({ database, now }: ServerContext, email: string): boolean {
  return (
    !database.get('SELECT 1 FROM users') ||
    database.get('SELECT 1 FROM invites WHERE email_key = ? AND expires_at > ?', emailKey(email), now()) !== undefined
  )
}
