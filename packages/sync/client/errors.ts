import { isVelmarchError, messageOf, VelmarchError } from '#core-model/errors'
import type { ErrorBody } from '#contract/api/values'

/** The server could not be reached, or did not respond. */
export const NETWORK = 'NETWORK'
const MALFORMED = 'SYNC_ERROR'

/** Errors that do not depend on the request: there is no connection, or the account is no longer signed in here. */
const OF_THE_ACCOUNT: ReadonlySet<string> = new Set([NETWORK, 'PASSWORD_CHANGED', 'DEVICE_REVOKED', 'ACCOUNT_DELETED'])
export const concernsAccount = ({ code }: VelmarchError): boolean => OF_THE_ACCOUNT.has(code)

/** An error from the server, with its code and message. `details` has the status, and the server's own details. */
export function refusal(status: number, { code, message, details }: ErrorBody): VelmarchError {
  return new VelmarchError(code, message, details === undefined ? { status } : { status, details })
}

/** Turns any failure of a request to the account server into a VelmarchError. */
export function toVelmarchError(error: unknown): VelmarchError {
  return isVelmarchError(error) ? error : new VelmarchError(MALFORMED, messageOf(error))
}

/** The HTTP status of the response. Undefined if there was none. */
export function httpStatus(error: VelmarchError): number | undefined {
  const status = memberOf(error.details, 'status')
  return typeof status === 'number' ? status : undefined
}

/** Whether the server is too old to know the route. */
export function isMissingRoute(error: VelmarchError): boolean {
  return [404, 501].includes(httpStatus(error) ?? 0) || error.code === 'NOT_IMPLEMENTED'
}

/** The details that the server added to its error. */
export function serverDetails(error: VelmarchError): unknown {
  return memberOf(error.details, 'details')
}

function memberOf(details: unknown, name: string): unknown {
  return typeof details === 'object' && details !== null ? Reflect.get(details, name) : undefined
}
