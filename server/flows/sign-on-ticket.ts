import { emailKey } from '../accounts/users.ts'
import type { ServerContext } from '../handler.ts'
import { refuse } from '../refusal.ts'
import type { Identity } from './identity.ts'

/** The account for which an identity speaks: the one that it is linked to, else the one of its address. */
export function accountOf({ database }: ServerContext, { provider, subject, email }: Identity): string | undefined {
  const linked = database.get<{ id: string }>(
    'SELECT user_id AS id FROM identities WHERE provider = ? AND subject = ?',
    ...[provider, subject],
  )
  return (linked ?? database.get<{ id: string }>('SELECT id FROM users WHERE email_key = ?', emailKey(email)))?.id
}

/** Who a ticket says that somebody is. It stays good until a request with it succeeds. */
export function readTicket({ signOnTickets, database }: ServerContext, ticket: string): Identity {
  const identity = signOnTickets.read(ticket)
  if (!identity) refuse('SSO_INVALID', 'This sign-in has expired')
  database.afterCommit(() => signOnTickets.spend(ticket))
  return identity
}

/** For what is about one account only. */
export function readTicketOf(context: ServerContext, userId: string, ticket: string): Identity {
  const identity = readTicket(context, ticket)
  if (accountOf(context, identity) !== userId) refuse('SSO_INVALID', 'This sign-in belongs to another account')
  return identity
}

/** From then on the identity is the account's, also under another address. */
export function linkIdentity({ database }: ServerContext, userId: string, identity: Identity): void {
  const { kind, provider, subject, email } = identity
  database.run(
    'INSERT OR IGNORE INTO identities (provider, subject, user_id) VALUES (?, ?, ?)',
    ...[provider, subject, userId],
  )
  // Any team's owner can set up a provider that says what they like; the server's own is trusted.
  if (kind === 'sso')
    database.run('UPDATE users SET email_verified = 1 WHERE id = ? AND email_key = ?', userId, emailKey(email))
}
