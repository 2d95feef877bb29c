import { Secret, TOTP } from 'otpauth'
import type { z } from 'zod'
import { concatBytes, utf8 } from '#core-model/bytes'
import type { SignInFactors } from '#contract/api/account'
import { NONCE_BYTES } from '#crypto/envelope'
import { SERVER_KEY_INFO } from '#crypto/labels'
import { openVaults } from '../access.ts'
import type { ServerContext, Session } from '../handler.ts'
import { refuseClient, refuseWithText } from '../refusal.ts'
import { digestOf } from '../secrets.ts'
import { closedByPolicies } from '../teams/policies.ts'

const STEP_S = 30
/** Accepts clocks that are up to one step (30 seconds) off. */
const STEPS_OFF = 1
const SIX_DIGITS = /^\d{6}$/

interface ProvenFactor {
  factor: 'totp' | 'recovery' | 'passkey' | null
  /** Invalidates the proof. Called only if the request succeeds, so that the client can repeat a failed one. */
  spend(): void
}

/** Checks the proof of an account's second factor. An account without one needs none. */
export function checkSecondFactor(
  context: ServerContext,
  userId: string,
  { totp, recoveryCode, passkeyTicket }: z.infer<typeof SignInFactors>,
): ProvenFactor {
  const { database, passkeyTickets } = context
  if (passkeyTicket !== undefined) {
    if (passkeyTickets.read(passkeyTicket)?.userId !== userId)
      refuseClient('PASSKEY_INVALID', 'This passkey belongs to another account, or its sign-in has expired')
    return { factor: 'passkey', spend: () => database.afterCommit(() => passkeyTickets.spend(passkeyTicket)) }
  }
  if (!database.get('SELECT 1 FROM users WHERE id = ? AND totp_secret IS NOT NULL', userId))
    return { factor: null, spend: () => {} }
  const code = totp?.trim() || recoveryCode?.trim()
  if (!code) refuseClient('TOTP_REQUIRED', 'Enter the code of your second factor')
  return checkCode(context, userId, code)
}

/**
 * Where a team's vaults are closed to a session for lack of a second factor, the password alone must not be enough to
 * replace the passkey that would open them.
 */
export function assertMayChangeFactors(context: ServerContext, session: Session): void {
  const { userId, hasSecondFactor } = session
  if (hasSecondFactor || !context.database.get('SELECT 1 FROM passkeys WHERE user_id = ?', userId)) return
  const codes = new Set(closedByPolicies(context, session, openVaults(context, userId)).values())
  if (codes.has('TEAM_2FA_REQUIRED') || codes.has('TEAM_PASSKEY_REQUIRED'))
    refuseClient('TEAM_PASSKEY_REQUIRED', 'Sign in with your passkey first')
}

/** Checks a code from an authenticator, or a recovery code: people type both into the same field. */
export function checkCode(context: ServerContext, userId: string, typed: string): ProvenFactor {
  const { database, limits } = context
  limits.check('failedSecondFactor', userId)
  const code = typed.replaceAll(/\s/g, '')
  if (SIX_DIGITS.test(code)) {
    const step = stepOf(context, userId, code, 'totp_secret')
    if (step !== null)
      return {
        factor: 'totp',
        spend: () => database.run('UPDATE users SET totp_step = ? WHERE id = ?', step, userId),
      }
  } else {
    const digest = digestOfRecoveryCode(code)
    if (database.get('SELECT 1 FROM recovery_codes WHERE digest = ? AND user_id = ?', digest, userId))
      return { factor: 'recovery', spend: () => database.run('DELETE FROM recovery_codes WHERE digest = ?', digest) }
  }
  return refuseCode(context, userId)
}

export function refuseCode({ limits }: ServerContext, userId: string): never {
  limits.count('failedSecondFactor', userId)
  refuseWithText('TOTP_INVALID')
}

/** The time step of a code. Null if the code is wrong or its step was already used. */
export function stepOf(
  context: ServerContext,
  userId: string,
  code: string,
  column: 'totp_secret' | 'totp_pending',
): number | null {
  const user = context.database.get<{ sealed: Uint8Array<ArrayBuffer> | null; lastStep: number | null }>(
    `SELECT ${column} AS sealed, totp_step AS lastStep FROM users WHERE id = ?`,
    userId,
  )
  if (!user?.sealed) return null
  const timestamp = context.now()
  const off = authenticatorOf(openSecret(context, userId, user.sealed)).validate({
    token: code,
    timestamp,
    window: STEPS_OFF,
  })
  if (off === null) return null
  const step = Math.floor(timestamp / 1000 / STEP_S) + off
  return user.lastStep !== null && step <= user.lastStep ? null : step
}

export const authenticatorOf = (secret: Uint8Array<ArrayBuffer>, email = ''): TOTP =>
  new TOTP({ issuer: 'Velmarch', label: email, secret: new Secret({ buffer: secret.buffer }), period: STEP_S })

/** Ignores spaces, hyphens and upper case. */
export const digestOfRecoveryCode = (code: string): Uint8Array => digestOf(code.replaceAll(/[\s-]/g, '').toLowerCase())

/** Encrypts an authenticator's secret, so that the database alone does not reveal it. */
export function sealSecret({ crypto, secrets }: ServerContext, userId: string, secret: Uint8Array): Uint8Array {
  const nonce = crypto.randomBytes(NONCE_BYTES)
  return concatBytes(nonce, crypto.aeadEncrypt(secret, utf8(userId), nonce, secrets.derive(SERVER_KEY_INFO.totp)))
}

function openSecret({ crypto, secrets }: ServerContext, userId: string, sealed: Uint8Array): Uint8Array<ArrayBuffer> {
  const [nonce, ciphertext] = [sealed.subarray(0, NONCE_BYTES), sealed.subarray(NONCE_BYTES)]
  return new Uint8Array(crypto.aeadDecrypt(ciphertext, utf8(userId), nonce, secrets.derive(SERVER_KEY_INFO.totp)))
}
