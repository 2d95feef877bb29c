/*
 * Brings people into a team by invitation and takes them out again. An invitation is a random
 * token, stored only as a digest and tied to an address; accepting it needs the token and the
 * account with that address. Writing an invitation and mailing it are separate steps, so that no
 * transaction waits for the mail server. Removal checks the signed statement first, and can go on
 * to delete an account that the team brought in.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { CreateInviteResponse, InviteView, TeamView } from '#contract/api/teams'
import { messageOf } from '#core-model/errors'
import { DAY_MS } from '#core-model/expiry'
import { createLogger } from '#core-model/logger'
import { markDeleted } from '../accounts/deletion.ts'
import { emailKey, markEmailVerified } from '../accounts/users.ts'
import { audit } from '../audit.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { notifyTeam } from '../live/notify.ts'
import { nameInMail } from '../mail/mailer.ts'
import { refuseClient, refuseWithText } from '../refusal.ts'
import { digestOf, newToken } from '../secrets.ts'
import { assertStepUp } from '../sessions.ts'
import { removeFromTeam } from './removal.ts'
import { isMember, joinTeam, ownerOf } from './membership.ts'
import { viewTeam } from './view.ts'

const logger = createLogger('server.teams')

/**
 * The text of the mail names the same 7 days. acceptInvite also subtracts this from the expiry to
 * learn when the invitation was made: an account created at that time or later counts as invited
 * by the team.
 */
const INVITE_MS = 7 * DAY_MS
/** A mail server that needs longer has probably refused it. Somebody is waiting to hear whether to pass the link on. */
const MAIL_WAIT_MS = 15_000

/** An invite works only for the account with this address. Its link reveals nothing about the team. */
export async function createInvite(
  context: ServerContext,
  request: ServerRequest<'teams.invites.create'>,
): Promise<CreateInviteResponse> {
  // Takes the mailed link out of the answer. Whoever opens that link gets their address marked as
  // verified, so the person who invites must not see it.
  const { mailed, ...invite } = context.database.transaction(() => addInvite(context, request))
  return mailed === undefined ? invite : { ...invite, isMailed: await mailInvite(context, request, mailed) }
}

function addInvite(
  context: ServerContext,
  { params: { id }, body: { email }, session }: ServerRequest<'teams.invites.create'>,
) {
  const { database, now, config, mailer } = context
  // Looks for the address and not an account id, as the invited person may have no account yet.
  const isMember = database.get(
    'SELECT 1 FROM members JOIN users ON users.id = user_id WHERE team_id = ? AND email_key = ?',
    id,
    emailKey(email),
  )
  if (isMember) refuseWithText('CONFLICT_member')
  const expiresAt = now() + INVITE_MS
  // Each call makes a token of its own, and the row remembers whether it went out by mail. Only
  // the digest is stored, so the link cannot be built again later.
  const newLink = (isMailed: boolean) => {
    const token = newToken()
    database.run(
      `INSERT INTO invites (token_digest, team_id, email_key, expires_at, created_by, is_mailed)
       VALUES (?, ?, ?, ?, ?, ?)`,
      digestOf(token),
      id,
      emailKey(email),
      expiresAt,
      session.userId,
      Number(isMailed),
    )
    return { token, link: `${config.url}/invite/${token}` }
  }
  audit(context, id, { type: 'invite.created', actorId: session.userId, meta: { email } })
  // The first link goes to the person who invites. The second exists only if mail is on, and is
  // used for the mail alone.
  return { ...newLink(false), expiresAt, mailed: mailer.isOn ? newLink(true).link : undefined }
}

/**
 * Returns whether the mail server has taken the mail. The person who invites also gets a link, and can pass it on
 * otherwise.
 */
async function mailInvite(
  context: ServerContext,
  { params, body: { email }, session: { userId } }: ServerRequest<'teams.invites.create'>,
  link: string,
): Promise<boolean> {
  const { name, members } = viewTeam(context, params.id)
  const inviter = members.find((member) => member.userId === userId)?.name ?? 'Somebody'
  const text = [
    `${nameInMail(inviter)} invites you to the team "${nameInMail(name)}" in Velmarch.`,
    'Open this link within 7 days:',
    link,
    'If you do not know the team, ignore this mail.',
  ].join('\n\n')
  // Turns a failure into false here and not after the race, so that a mail failing after the wait
  // has ended does not become an unhandled rejection.
  const sent = context.mailer.send(userId, { to: email, subject: 'An invitation to a team', text }).then(
    () => true,
    (error: unknown) => {
      logger.warn('an invite was not mailed', { reason: messageOf(error) })
      return false
    },
  )
  // False means not known to be mailed: a server that takes 20 seconds may still deliver after the
  // answer. The timer does not keep the process alive.
  return Promise.race([sent, delay(MAIL_WAIT_MS, false, { ref: false })])
}

/** The open invitations, one for each address. */
export function listInvites(
  { database, now }: ServerContext,
  { params }: ServerRequest<'teams.invites.list'>,
): { invites: InviteView[] } {
  // Inviting one address with mail on stores two rows, and inviting it again adds more. Grouping
  // shows them as one invitation with the latest expiry.
  const invites = database.all<InviteView & Record<string, string | number>>(
    `SELECT email_key AS email, max(expires_at) AS expiresAt FROM invites
     WHERE team_id = ? AND expires_at > ? GROUP BY email_key ORDER BY email_key`,
    params.id,
    now(),
  )
  return { invites }
}

/** Every link to the team that this address has been given ends. */
export function withdrawInvite(
  context: ServerContext,
  { params: { id }, body: { email }, session }: ServerRequest<'teams.invites.withdraw'>,
): {} {
  const { database } = context
  // With no rows deleted the condition is 0, and nothing is recorded.
  if (database.run('DELETE FROM invites WHERE team_id = ? AND email_key = ?', id, emailKey(email)))
    audit(context, id, { type: 'invite.withdrawn', actorId: session.userId, meta: { email } })
  return {}
}

/** Every failure has the same error, so that somebody who finds a link learns nothing from it. */
export function acceptInvite(
  context: ServerContext,
  { params: { token }, session }: ServerRequest<'invites.accept'>,
): TeamView {
  const { database, now } = context
  const { userId } = session
  // Finds the row by token, address and time together. An unknown token, an expired one and one
  // meant for another address all give no row, and so the same answer.
  const invite = database.get<{ teamId: string; expiresAt: number; isMailed: number }>(
    `SELECT team_id AS teamId, expires_at AS expiresAt, is_mailed AS isMailed
     FROM invites JOIN users ON users.email_key = invites.email_key
     WHERE token_digest = ? AND users.id = ? AND expires_at > ?`,
    digestOf(token),
    userId,
    now(),
  )
  if (!invite) refuseWithText('NOT_FOUND_invite')
  // Everything needed later is taken from the row now, because joinTeam deletes the invitation.
  const { teamId, expiresAt, isMailed } = invite
  joinTeam(context, teamId, userId)
  // Only a token that was sent by mail shows that the account's owner reads that mailbox. The link
  // handed to the person who invites shows nothing of the kind.
  if (isMailed) markEmailVerified(context, userId)
  // Where everybody may sign up, nobody is asked for the link while doing so.
  database.run(
    'UPDATE users SET invited_by = ? WHERE id = ? AND invited_by IS NULL AND created_at >= ?',
    teamId,
    userId,
    expiresAt - INVITE_MS,
  )
  notifyTeam(context, teamId, session)
  return viewTeam(context, teamId)
}

/**
 * Expired invitations are already ignored wherever they are read, so this only frees space.
 */
export function forgetInvites({ database, settledNow }: ServerContext): void {
  database.run('DELETE FROM invites WHERE expires_at <= ?', settledNow())
}

/** Removes a member who leaves, which needs no statement, or whom the newest statement no longer lists. */
export function removeMember(
  context: ServerContext,
  { params: { id, userId }, body: { mode }, session }: ServerRequest<'teams.members.remove'>,
): {} {
  const { database, heads } = context
  const ownerId = ownerOf(context, id)
  if (userId === ownerId) refuseClient('CONFLICT', 'The owner hands the team over first')
  // Both demands for deleting an account, the owner's role and a recent confirmation, are checked
  // before anything changes.
  if (mode === 'delete' && session.userId !== ownerId) refuseClient('FORBIDDEN', 'Only the owner deletes an account')
  if (mode === 'delete') assertStepUp(context, session)
  if (!isMember(context, id, userId)) return {}
  // Somebody else can be removed only after a statement that no longer lists them. Those who leave
  // by themselves skip this check.
  if (userId !== session.userId && heads.of(id)?.members.some((member) => member.userId === userId))
    refuseClient('TEAM_POLICY_SIGNED', 'The team has signed that they are a member')
  // Comes before the check for memberships below, which would otherwise find this team and refuse.
  removeFromTeam(context, id, userId, session.userId)
  if (mode === 'convert') return {}
  // invited_by is set in acceptInvite only for accounts created after the invitation. An account
  // that is older belongs to its user alone, and the team's owner cannot delete it.
  if (!database.get('SELECT 1 FROM users WHERE id = ? AND invited_by = ?', userId, id))
    refuseWithText('FORBIDDEN_ownAccount')
  if (database.get('SELECT 1 FROM members WHERE user_id = ?', userId)) refuseWithText('CONFLICT_otherTeam')
  markDeleted(context, userId, session.userId)
  return {}
}
