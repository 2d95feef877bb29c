import type { SignupBody, SignupResponse } from '#contract/api/account'
import type { ServerContext, ServerRequest, SignInProof } from '../handler.ts'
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
  const teamId = body.inviteToken === undefined ? undefined : invitingTeam(context, body.inviteToken, body.email)
  // The first account needs no invitation, since there is nobody yet who could invite it.
  if (config.signup === 'invited' && !teamId && context.database.get('SELECT 1 FROM users'))
    refuse('FORBIDDEN', 'This server takes only people with the link of an invitation to their email address')
  return createAccount(context, body, { factor: 'password', hasSecondFactor: false, provider: null }, client, teamId)
}

/** The team of an invitation. Its link is the proof: anybody can guess who was invited. */
function invitingTeam({ database, now }: ServerContext, token: string, email: string): string | undefined {
  const invite = database.get<{ teamId: string }>(
    'SELECT team_id AS teamId FROM invites WHERE token_digest = ? AND email_key = ? AND expires_at > ?',
    digestOf(token),
    emailKey(email),
    now(),
  )
  return invite?.teamId
}

/** Creates an account with its keys, its personal vault and the session of its first device. */
export function createAccount(
  context: ServerContext,
  { userId, email, name, authKey, kdf, boxPk, signPk, wrappedUserKeys, personalVault, device }: SignupBody,
  proof: SignInProof,
  client: string | null,
  invitedBy?: string,
): SignupResponse {
  const { database, now } = context
  const isNew = database.run(
    `INSERT INTO users (id, email, email_key, name, auth_digest, kdf, box_pk, sign_pk, wrapped_user_keys, created_at,
       invited_by)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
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
    invitedBy ?? null,
  )
  if (!isNew) refuse('CONFLICT', 'There is an account with this email address already')
  createPersonalVault(context, userId, personalVault)
  const token = openSession(context, userId, device, proof, client)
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
