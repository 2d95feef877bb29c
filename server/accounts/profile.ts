/*
 * Changes an account's name, handle and email address, and confirms the address with a mailed
 * code. A new address starts out unverified until startEmailCheck has sent a code to it and
 * checkEmail has taken that code. Both look up the address that the account has at that moment,
 * not one named by the request.
 */
import type { UserView } from '#contract/api/account'
import { auditAccount, nameNow } from '../audit.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { refuseClient, refuseWithText } from '../refusal.ts'
import { proveOwnKey } from './sign-in.ts'
import { emailKey, markEmailVerified, viewUser } from './users.ts'

export function updateProfile(
  context: ServerContext,
  { session, body, address }: ServerRequest<'account.patch'>,
): UserView {
  const { database } = context
  const { userId } = session
  const { name, authKey } = body
  const user = viewUser(context, userId)
  const before = nameNow(context, userId)
  // A value equal to the stored one counts as not sent, so a client can send the whole profile
  // back without a password. The comparison is exact: changing only the case of a letter is a
  // change, and makes the address unverified.
  const email = body.email === user.email ? undefined : body.email
  const handle = body.handle === user.handle ? undefined : body.handle
  if (email !== undefined || handle !== undefined) proveOwnKey(context, session, authKey, address)
  if (name !== undefined) database.run('UPDATE users SET name = ? WHERE id = ?', name, userId)
  if (handle !== undefined) takeHandle(context, userId, handle)
  if (email !== undefined) {
    // If the address belongs to another account, the update is ignored instead of throwing, and
    // the missing row change becomes the refusal below.
    const isFree = database.run(
      'UPDATE OR IGNORE users SET email = ?, email_key = ?, email_verified = 0 WHERE id = ?',
      email,
      emailKey(email),
      userId,
    )
    if (!isFree) refuseWithText('CONFLICT_address')
  }
  const now = nameNow(context, userId)
  // Compares the name from before all the writes with the one after them, so a request that leaves
  // it as it was adds no audit entry.
  if (now !== before) auditAccount(context, userId, 'account.renamed', { from: before, to: now })
  return viewUser(context, userId)
}

/** An account may return to a handle that it had before. */
function takeHandle({ database, limits }: ServerContext, userId: string, handle: string): void {
  // Switching handles deletes no row here, so an earlier handle stays reserved for its account and
  // is refused to others.
  const taken = database.get<{ userId: string }>('SELECT user_id AS userId FROM handles WHERE handle = ?', handle)
  if (taken && taken.userId !== userId) refuseWithText('CONFLICT_handle')
  if (!taken) {
    // Only a handle new to the table uses up the limit. Going from one handle to a new one and
    // back again costs one, not two.
    limits.take('newHandle', userId)
    database.run('INSERT INTO handles (handle, user_id) VALUES (?, ?)', handle, userId)
  }
  database.run('UPDATE users SET handle = ? WHERE id = ?', handle, userId)
}

/** Sends a code to the account's email address. */
export async function startEmailCheck(
  context: ServerContext,
  { session: { userId } }: ServerRequest<'account.email.verify.start'>,
): Promise<{ expiresAt: number }> {
  const { mailer, mailedCodes } = context
  // Refuses before a code is issued that could not be delivered.
  if (!mailer.isOn) refuseClient('NOT_IMPLEMENTED', 'This server sends no mail')
  const { email } = viewUser(context, userId)
  const { code, expiresAt } = mailedCodes.issue(userId, email)
  const text = [
    `Your code is ${code}.`,
    'Type it in Velmarch, on the account page, to confirm this email address. It works for 15 minutes.',
    'If you did not ask for it, ignore this mail.',
  ].join('\n\n')
  await mailer.send(userId, { to: email, subject: 'Your Velmarch code', text })
  return { expiresAt }
}

export function checkEmail(
  context: ServerContext,
  { session: { userId }, body: { code } }: ServerRequest<'account.email.verify'>,
): UserView {
  if (!context.mailedCodes.take(userId, viewUser(context, userId).email, code)) refuseWithText('VALIDATION_emailCode')
  markEmailVerified(context, userId)
  return viewUser(context, userId)
}
