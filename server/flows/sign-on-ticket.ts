import { emailKey } from '../accounts/users.ts'
import type { ServerContext } from '../handler.ts'
import { refuseClient } from '../refusal.ts'
import type { Identity } from './identity.ts'

/** The account of an identity: the one that it is linked to, otherwise the one with its email address. */
export function accountOf({ database }: ServerContext, { provider, subject, email }: Identity): string | undefined {
  const linked = database.get<{ id: string }>(
    'SELECT user_id AS id FROM identities WHERE provider = ? AND subject = ?',
    provider,
    subject,
  )
  return (linked ?? database.get<{ id: string }>('SELECT id FROM users WHERE email_key = ?', emailKey(email)))?.id
}

/** The identity that a ticket proves. The ticket stays valid until a request with it succeeds. */
export function readTicket({ signOnTickets, database }: ServerContext, ticket: string): Identity {
  const identity = signOnTickets.read(ticket)
  if (!identity) refuseClient('SSO_INVALID', 'This sign-in has expired')
  database.afterCommit(() => signOnTickets.spend(ticket))
  return identity
}

/** For requests that are about one account only. */
export function readTicketOf(context: ServerContext, userId: string, ticket: string): Identity {
  const identity = readTicket(context, ticket)
  if (accountOf(context, identity) !== userId) refuseClient('SSO_INVALID', 'This sign-in belongs to another account')
  return identity
}

/** Links the identity to the account, even if its address changes later. */
export function linkIdentity({ database }: ServerContext, userId: string, identity: Identity): void {
  const { kind, provider, subject, email } = identity
  database.run(
    'INSERT OR IGNORE INTO identities (provider, subject, user_id) VALUES (?, ?, ?)',
    provider,
    subject,
    userId,
  )
  // Any team's owner can set up a provider that claims anything; only the server's own provider is trusted to verify
  // addresses.
  if (kind === 'sso')
    database.run('UPDATE users SET email_verified = 1 WHERE id = ? AND email_key = ?', userId, emailKey(email))
}
