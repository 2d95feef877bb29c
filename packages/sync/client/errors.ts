import { isVelmarchError, messageOf, VelmarchError } from '#core-model/errors'
import type { ErrorBody } from '#contract/api/values'

/** No answer came. */
export const NETWORK = 'NETWORK'
const MALFORMED = 'SYNC_ERROR'

/** These say nothing of what was asked for: the line is down, or the account is no longer signed in here. */
const OF_THE_ACCOUNT: ReadonlySet<string> = new Set([NETWORK, 'PASSWORD_CHANGED', 'DEVICE_REVOKED', 'ACCOUNT_DELETED'])
export const concernsAccount = ({ code }: VelmarchError): boolean => OF_THE_ACCOUNT.has(code)

/** What a server refused: its own code and message, and its details beside the status. */
export function refusal(status: number, { code, message, details }: ErrorBody): VelmarchError {
  return new VelmarchError(code, message, details === undefined ? { status } : { status, details })
}

/** Every failure of a conversation with the account server leaves as one of these. */
export function toVelmarchError(error: unknown): VelmarchError {
  return isVelmarchError(error) ? error : new VelmarchError(MALFORMED, messageOf(error))
}

/** The status of the answer; nothing when none came. */
export function httpStatus(error: VelmarchError): number | undefined {
  const status = memberOf(error.details, 'status')
  return typeof status === 'number' ? status : undefined
}

/** An older server does not know what it was asked for. */
export function isMissingRoute(error: VelmarchError): boolean {
  return [404, 501].includes(httpStatus(error) ?? 0) || error.code === 'NOT_IMPLEMENTED'
}

/** What the server added to its refusal. */
export function serverDetails(error: VelmarchError): unknown {
  return memberOf(error.details, 'details')
}

function memberOf(details: unknown, name: string): unknown {
  return typeof details === 'object' && details !== null ? Reflect.get(details, name) : undefined
}
