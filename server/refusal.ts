import { errorWithText } from '#core-model/error-text'
import { VelmarchError } from '#core-model/errors'

/** All error codes of the server, with their HTTP status. Clients act on the code, proxies and logs on the status. */
const STATUS = {
  VALIDATION: 400,
  CLOCK_AHEAD: 400,
  SSO_INVALID: 400,
  REAUTH_EXPIRED: 400,
  UNAUTHORIZED: 401,
  INVALID_CREDENTIALS: 401,
  TOTP_REQUIRED: 401,
  TOTP_INVALID: 401,
  PASSKEY_INVALID: 401,
  PASSWORD_CHANGED: 401,
  DEVICE_REVOKED: 401,
  ACCOUNT_DELETED: 401,
  FORBIDDEN: 403,
  SSO_REQUIRED: 403,
  STEP_UP_REQUIRED: 403,
  APP_TOO_OLD: 403,
  TEAM_2FA_REQUIRED: 403,
  TEAM_PASSKEY_REQUIRED: 403,
  TEAM_POLICY_HOSTS: 403,
  TEAM_PROPOSAL_REQUIRED: 403,
  TEAM_CHANGE_NOT_ALLOWED: 403,
  NOT_FOUND: 404,
  SSO_NOT_CONFIGURED: 404,
  CONFLICT: 409,
  STALE_KEY_VERSION: 409,
  TEAM_POLICY_SIGNED: 409,
  TEAM_STATEMENT_EPOCH: 409,
  TEAM_OWNER_PRIORITY: 409,
  TEAM_CHECKPOINT_NEEDED: 409,
  TEAM_SIGNER_TAIL_SHARE: 409,
  TEAM_ROTATION_LIMIT: 409,
  TEAM_RELAX_TOO_EARLY: 409,
  CURSOR_EXPIRED: 410,
  TEAM_HISTORY_PRUNED: 410,
  TOO_LARGE: 413,
  RATE_LIMITED: 429,
  INTERNAL: 500,
  NOT_IMPLEMENTED: 501,
  AI_NOT_CONFIGURED: 501,
  SSO_PROVIDER_ERROR: 502,
  AI_REQUEST_FAILED: 502,
} as const
export type RefusalCode = keyof typeof STATUS

/** Why a session has ended for good. Two of these make the device delete the account's data. */
export type SessionEnd = Extract<RefusalCode, 'PASSWORD_CHANGED' | 'DEVICE_REVOKED' | 'ACCOUNT_DELETED'>

/** An error that is sent to the client. */
export class Refusal extends VelmarchError {
  readonly status: number

  constructor(code: RefusalCode, message: string, details?: Record<string, unknown>) {
    super(code, message, details)
    this.status = STATUS[code]
  }
}

/** Refuses what a person has asked for, with a text that they read in their language. */
export function refuseWithText(...text: Parameters<typeof errorWithText>): never {
  const { code, message, details } = errorWithText(...text)
  if (!isRefusalCode(code)) throw new Error(`${code} has no HTTP status`)
  refuseClient(code, message, { ...Object(details) })
}

/**
 * Refuses what a sound client does not ask for, or what it handles by the code. The message is for its developers, like
 * that of an `internalError`.
 */
export function refuseClient(code: RefusalCode, message: string, details?: Record<string, unknown>): never {
  throw new Refusal(code, message, details)
}

const isRefusalCode = (code: string): code is RefusalCode => Object.hasOwn(STATUS, code)
