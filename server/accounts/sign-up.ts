import type { SignupBody, SignupResponse } from '#contract/api/account'
import type { ServerContext, ServerRequest, SignInProof } from '../handler.ts'
import { notifyTeam } from '../live/notify.ts'
import { refuseClient, refuseWithText } from '../refusal.ts'
import { digestOf } from '../secrets.ts'
import { openSession } from '../sessions.ts'
import { isProvenMember, joinTeam } from '../teams/membership.ts'
import { deleteLostAccount } from './deletion.ts'
import { createPersonalVault } from './personal-vault.ts'
import { emailKey, markEmailVerified, viewUser } from './users.ts'

export function signUp(
  context: ServerContext,
  { body, address, client }: ServerRequest<'auth.signup'>,
): SignupResponse {
  const { config, limits } = context
  // Signing up is the only request that reveals whether an address has an account.
  limits.take('signup', address)
  if (config.sso?.mode === 'enforced')
    refuseClient('SSO_REQUIRED', 'Sign up through the identity provider', { organizations: [] })
  const invite = body.inviteToken === undefined ? undefined : readInvite(context, body.inviteToken, body.email)
  const teamId = invite?.teamId
  // The first account needs no invitation, since there is nobody yet who could invite it.
  if (
    config.signup === 'invited' &&
    !teamId &&
    !isReturning(context, body) &&
    context.database.get('SELECT 1 FROM users')
  )
    refuseWithText('FORBIDDEN_inviteOnly')
  // An account without the team would be useless to somebody who pasted the link.
  if (body.inviteToken !== undefined && !invite) refuseWithText('FORBIDDEN_invitation')
  if (invite) replaceLostAccount(context, body, invite)
  const proof = { factor: 'password', hasSecondFactor: false, provider: null } as const
  const { token } = createAccount(context, body, proof, client, teamId)
  if (invite) {
    joinTeam(context, invite.teamId, body.userId)
    if (invite.isMailed) markEmailVerified(context, body.userId)
    notifyTeam(context, invite.teamId)
  }
  return { token, user: viewUser(context, body.userId) }
}

/** Whether the server had the account before it was restored from a backup. */
const isReturning = (context: ServerContext, { memberships = [], ...account }: SignupBody): boolean =>
  memberships.some(({ teamId, signature }) => {
    const head = context.heads.of(teamId)
    return head && isProvenMember(context, head, account, signature)
  })

/** A type, since it is a row of the database. */
type Invite = { teamId: string; isMailed: number }

/** The link is the proof: anybody can guess who was invited. */
function readInvite({ database, now }: ServerContext, token: string, email: string): Invite | undefined {
  return database.get<Invite>(
    `SELECT team_id AS teamId, is_mailed AS isMailed FROM invites
     WHERE token_digest = ? AND email_key = ? AND expires_at > ?`,
    digestOf(token),
    emailKey(email),
    now(),
  )
}

/**
 * Whoever has lost the password can start anew with the same address, once no team has the account as a member. Only the
 * mailed link proves whose address it is, because the person who invites knows the other one. That is enough for an
 * account that this team has brought into being, and deleted.
 */
function replaceLostAccount(
  context: ServerContext,
  { email, replacesAccount }: SignupBody,
  { teamId, isMailed }: Invite,
): void {
  const lost = context.database.get<{ id: string }>(
    `SELECT id FROM users WHERE email_key = ? AND NOT EXISTS (SELECT 1 FROM members WHERE user_id = users.id)
       AND (? OR deleted_at IS NOT NULL AND invited_by = ?)`,
    emailKey(email),
    isMailed,
    teamId,
  )
  if (!lost) return
  if (!replacesAccount) refuseWithText('CONFLICT_address', { isReplaceable: true })
  deleteLostAccount(context, lost.id)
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
  if (!isNew) refuseWithText('CONFLICT_address')
  createPersonalVault(context, userId, personalVault)
  const token = openSession(context, userId, device, proof, client)
  return { token, user: viewUser(context, userId) }
}
