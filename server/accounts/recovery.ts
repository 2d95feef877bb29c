/*
 * Keeps an account's recovery kit and lets somebody who lost the password set a new one with it.
 * The kit is a digest that proves the recovery key, and a wrapped key that leads to the user keys.
 * Recovery takes two requests: startRecovery hands out the sealed keys, then completeRecovery
 * receives them sealed under the new password. The second request relies on nothing from the first
 * and repeats its proofs.
 */
import type { SignupResponse } from '#contract/api/account'
import type { RecoverStartResponse } from '#contract/api/sign-in'
import { auditAccount } from '../audit.ts'
import { readTicketOf } from '../flows/sign-on-ticket.ts'
import type { ServerContext, ServerRequest, SignInProof } from '../handler.ts'
import { Refusal, refuseClient } from '../refusal.ts'
import { digestOf } from '../secrets.ts'
import { endSessions, openSession } from '../sessions.ts'
import { dropRecoveryKit, personalKeysOf, setPassword } from './password.ts'
import { checkSecondFactor } from './second-factor.ts'
import { assertMaySignIn, proveOwnKey, proveRecoveryKey } from './sign-in.ts'
import { assertSignOnMet } from './sign-on-demand.ts'
import { kdfOf, viewUser } from './users.ts'

export function recoveryStatus(
  { database }: ServerContext,
  { session }: ServerRequest<'account.recovery.get'>,
): { enabled: boolean; createdAt: number | null } {
  const kit = database.get<{ createdAt: number | null }>(
    'SELECT recovery_at AS createdAt FROM users WHERE id = ?',
    session.userId,
  )
  // The date alone tells whether there is a kit, so storing and dropping one must always set it
  // along with the other columns.
  const createdAt = kit?.createdAt ?? null
  return { enabled: createdAt !== null, createdAt }
}

export function storeRecoveryKit(
  context: ServerContext,
  { session, body, address }: ServerRequest<'account.recovery.put'>,
): Record<string, never> {
  proveOwnKey(context, session, body.authKey, address)
  // Overwrites an earlier kit, whose recovery key stops working at once.
  context.database.run(
    'UPDATE users SET recovery_digest = ?, recovery_kek = ?, recovery_at = ? WHERE id = ?',
    digestOf(body.recoveryAuthKey),
    body.wrappedKek,
    context.now(),
    session.userId,
  )
  return {}
}

export function removeRecoveryKit(
  context: ServerContext,
  { session, body, address }: ServerRequest<'account.recovery.delete'>,
): Record<string, never> {
  proveOwnKey(context, session, body.authKey, address)
  dropRecoveryKit(context, session.userId)
  return {}
}

/**
 * Returns the parameters for deriving the keys from a new password. The recovery code stays valid, because the second
 * step sends it again.
 */
export function startRecovery(
  context: ServerContext,
  { body }: ServerRequest<'auth.recover.start'>,
): RecoverStartResponse {
  // The recovery key is proven first, so only its holder learns that an account is deleted or has
  // a second factor.
  const userId = proveRecoveryKey(context, body.email, body.recoveryAuthKey)
  assertMaySignIn(context, userId)
  // The proof is checked but not spent. Spending it here would make the same authenticator code
  // fail in the second request.
  checkSecondFactor(context, userId, body)
  const keys = context.database.get<{ wrappedKek: string; wrappedUserKeys: string }>(
    `SELECT recovery_kek AS wrappedKek, wrapped_user_keys AS wrappedUserKeys FROM users WHERE id = ?`,
    userId,
  )
  if (!keys) throw new Error('a recovery kit without an account')
  return { ...keys, userId, kdf: kdfOf(context, userId), personalVaultKeys: personalKeysOf(context, userId) }
}

/**
 * Sets the new password and signs the device in. If a team requires its own identity provider, the password still
 * changes, but the person has to sign in there.
 */
export async function completeRecovery(
  context: ServerContext,
  { body, client }: ServerRequest<'auth.recover.complete'>,
): Promise<SignupResponse> {
  const { database, config } = context
  // A Refusal is returned out of the transaction rather than thrown where the new password is to
  // be kept, because throwing would undo it.
  const recovered = database.transaction((): SignupResponse | Refusal => {
    const userId = proveRecoveryKey(context, body.email, body.recoveryAuthKey)
    assertMaySignIn(context, userId, body.device.id)
    const identity = body.ssoTicket === undefined ? undefined : readTicketOf(context, userId, body.ssoTicket)
    // In this mode sign-on is demanded before anything is written, so a refusal here leaves the
    // old password in place.
    if (config.sso?.mode === 'enforced') assertSignOnMet(context, userId, identity)
    const second = checkSecondFactor(context, userId, body)
    second.spend()

    setPassword(context, userId, body)
    // The recovery kit stays valid: it can open the new key too.
    database.run('UPDATE users SET recovery_kek = ? WHERE id = ?', body.wrappedKek, userId)
    // Ends the sessions of all devices without exception. It has to come before openSession, or
    // the new session would end as well.
    endSessions(context, userId, 'PASSWORD_CHANGED')
    try {
      // Checked again after the password was set: a refusal now only keeps the device from being
      // signed in. Other errors are thrown on.
      assertSignOnMet(context, userId, identity)
    } catch (error) {
      if (error instanceof Refusal) return error
      throw error
    }
    auditAccount(context, userId, 'auth.signin', { method: 'recovery' })
    const proof: SignInProof = {
      factor: 'recovery',
      hasSecondFactor: second.factor !== null,
      provider: identity?.provider ?? null,
    }
    return { token: openSession(context, userId, body.device, proof, client), user: viewUser(context, userId) }
  })
  if (!(recovered instanceof Refusal)) return recovered
  // The flag passwordReset tells the client that the new password already holds although no
  // session was opened.
  refuseClient('SSO_REQUIRED', recovered.message, { ...Object(recovered.details), passwordReset: true })
}
