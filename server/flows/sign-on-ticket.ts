import { emailKey } from '../accounts/users.ts'
import type { ServerContext } from '../handler.ts'
import { refuse } from '../refusal.ts'
import type { Identity } from './identity.ts'

/** The account for which a ticket speaks: the one that the identity is linked to, else the one of its address. */
export function accountOf({ database }: ServerContext, { provider, subject, email }: Identity): string | undefined {
  const account = database.get<{ id: string }>(
    `SELECT user_id AS id FROM identities WHERE provider = ?1 AND subject = ?2
     UNION ALL SELECT id FROM users WHERE email_key = ?3 LIMIT 1`,
    ...[provider, subject, emailKey(email)],
  )
  return account?.id
}

/** Who a ticket says that somebody is, if that is the account. */
export function identityFor(context: ServerContext, userId: string, ticket: string): Identity {
  const identity = context.signOnTickets.read(ticket)
  if (!identity || accountOf(context, identity) !== userId)
    refuse('SSO_INVALID', 'This sign-in has expired, or belongs to another account')
  return identity
}
