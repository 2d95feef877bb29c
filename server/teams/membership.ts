import { fromB64U } from '#core-model/bytes'
import { keyOf } from '#crypto/checker/compare'
import { decodePublicKeys, isMembershipSigned, publicKeyFingerprint } from '#crypto/member-keys'
import type { TeamStatement } from '#crypto/statements/codec'
import { emailKey } from '../accounts/users.ts'
import { audit } from '../audit.ts'
import { applyAccess } from '../chain/access-rows.ts'
import type { ServerContext } from '../handler.ts'

interface Account {
  userId: string
  boxPk: string
  signPk: string
}

/** Undefined if the team does not exist. */
export function ownerOf({ database }: ServerContext, teamId: string): string | undefined {
  return database.get<{ ownerId: string }>('SELECT owner_id AS ownerId FROM teams WHERE id = ?', teamId)?.ownerId
}

/** The owner is a member too. */
export function isMember({ database }: ServerContext, teamId: string, userId: string): boolean {
  return database.get('SELECT 1 FROM members WHERE team_id = ? AND user_id = ?', teamId, userId) !== undefined
}

export function isInvited({ database, now }: ServerContext, teamId: string, email: string): boolean {
  const invite = database.get(
    'SELECT 1 FROM invites WHERE team_id = ? AND email_key = ? AND expires_at > ?',
    teamId,
    emailKey(email),
    now(),
  )
  return invite !== undefined
}

/**
 * Whether the team has signed that this account is a member. Everybody in the team can name its id and keys while signing
 * up, so `membership` proves that the keys are its own.
 */
export function isProvenMember(context: ServerContext, head: TeamStatement, account: Account, membership: string) {
  if (!ownsKeys(context, head.teamId, account, membership)) return false
  const { boxPk, signPk } = decodePublicKeys(account)
  return keyOf(head, account.userId) === publicKeyFingerprint(boxPk, signPk)
}

/** Uses up the account's invitations to the team. */
export function joinTeam(context: ServerContext, teamId: string, userId: string): void {
  const { database, heads, now } = context
  // All of them: another one would let the member back in after being removed.
  database.run(
    'DELETE FROM invites WHERE team_id = ? AND email_key = (SELECT email_key FROM users WHERE id = ?)',
    teamId,
    userId,
  )
  if (!database.run('INSERT OR IGNORE INTO members VALUES (?, ?, ?)', teamId, userId, now())) return
  audit(context, teamId, { type: 'member.added', actorId: userId, userId })
  // The team may still list somebody who had left.
  const head = heads.of(teamId)
  if (head) applyAccess(context, teamId, head)
}

/** Whether `membership` proves that the account's keys are its own. */
export function ownsKeys(
  { crypto }: ServerContext,
  teamId: string,
  { userId, ...keys }: Account,
  membership: string,
): boolean {
  try {
    return isMembershipSigned(crypto, teamId, userId, fromB64U(membership), decodePublicKeys(keys).signPk)
  } catch {
    // What cannot be decoded proves nothing.
    return false
  }
}
