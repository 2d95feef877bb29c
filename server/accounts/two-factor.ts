/*
 * Turns an account's authenticator codes on and off. Setup stores a sealed secret in
 * `totp_pending`, and enabling copies it to `totp_secret` once a code made from it is correct, so
 * setup has to come first. Recovery codes leave the server in the response to enabling, and the
 * database gets their digests. Turning it off clears all of this and adjusts the account's
 * sessions.
 */
import { randomBytes } from 'node:crypto'
import type { RouteResponse } from '#contract/api/routes'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { refuseWithText } from '../refusal.ts'
import { noteSecondFactor } from '../sessions.ts'
import {
  assertMayChangeFactors,
  authenticatorOf,
  checkCode,
  digestOfRecoveryCode,
  refuseCode,
  sealSecret,
  stepOf,
} from './second-factor.ts'
import { viewUser } from './users.ts'

const SECRET_BYTES = 20
const RECOVERY_CODES = 10
/**
 * Ten bytes make 20 hex digits, which are shown as four groups of five.
 */
const RECOVERY_CODE_BYTES = 10

/** Creates a secret for the authenticator. It is used only after a first correct code. */
export function setUpTwoFactor(
  context: ServerContext,
  { session }: ServerRequest<'account.twoFactor.setup'>,
): RouteResponse<'account.twoFactor.setup'> {
  assertMayChangeFactors(context, session)
  const { userId } = session
  const { email, totpEnabled } = viewUser(context, userId)
  if (totpEnabled) refuseWithText('CONFLICT_twoFactor')
  const secret = new Uint8Array(randomBytes(SECRET_BYTES))
  // Until a code is confirmed, a second setup overwrites the secret of the first, whose codes then
  // no longer match.
  context.database.run('UPDATE users SET totp_pending = ? WHERE id = ?', sealSecret(context, userId, secret), userId)
  const authenticator = authenticatorOf(secret, email)
  return { secret: authenticator.secret.base32, otpauthUrl: authenticator.toString() }
}

/** If the response is lost, another code from the same authenticator returns new recovery codes. */
export function enableTwoFactor(
  context: ServerContext,
  { session, body: { code } }: ServerRequest<'account.twoFactor.enable'>,
): RouteResponse<'account.twoFactor.enable'> {
  assertMayChangeFactors(context, session)
  const { userId } = session
  context.limits.check('failedSecondFactor', userId)
  // Spaces go, so "123 456" is checked as "123456". The code is compared with the pending secret,
  // since `totp_secret` is still empty the first time.
  const step = stepOf(context, userId, code.replaceAll(/\s/g, ''), 'totp_pending')
  if (step === null) return refuseCode(context, userId)
  const { database } = context
  // `totp_pending` is kept on purpose: a repeated call is checked against it again.
  database.run('UPDATE users SET totp_secret = totp_pending, totp_step = ? WHERE id = ?', step, userId)
  // A repeated call replaces the whole set, so the codes of a lost response stop working.
  database.run('DELETE FROM recovery_codes WHERE user_id = ?', userId)
  const recoveryCodes = Array.from({ length: RECOVERY_CODES }, newRecoveryCode)
  for (const recoveryCode of recoveryCodes)
    database.run(
      'INSERT INTO recovery_codes (digest, user_id) VALUES (?, ?)',
      digestOfRecoveryCode(recoveryCode),
      userId,
    )
  noteSecondFactor(context, session)
  return { recoveryCodes }
}

export function disableTwoFactor(
  context: ServerContext,
  { session: { userId }, body: { code } }: ServerRequest<'account.twoFactor.disable'>,
): Record<string, never> {
  // The code has to be checked first, because the next call erases what it is checked against.
  checkCode(context, userId, code).spend()
  dropTwoFactor(context, userId)
  return {}
}

/** Teams that require a second factor then close their vaults, except where the device signed in with a passkey. */
export function dropTwoFactor({ database }: Pick<ServerContext, 'database'>, userId: string): void {
  // The pending secret goes too. Otherwise a code from the old authenticator could enable it again
  // without a new setup.
  database.run('UPDATE users SET totp_secret = NULL, totp_pending = NULL, totp_step = NULL WHERE id = ?', userId)
  database.run('DELETE FROM recovery_codes WHERE user_id = ?', userId)
  // The comparison yields 1 or 0 in SQLite: a session opened with a passkey gets 1, one opened
  // with a password gets 0.
  database.run(`UPDATE sessions SET has_second_factor = factor = 'passkey' WHERE user_id = ?`, userId)
}

/** In groups of characters, to be read from paper. */
const newRecoveryCode = (): string =>
  randomBytes(RECOVERY_CODE_BYTES)
    .toString('hex')
    .replaceAll(/(.{5})(?=.)/g, '$1-')
