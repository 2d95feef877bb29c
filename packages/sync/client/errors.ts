import { z } from 'zod'
import { ErrorBody } from '#contract/api/values'
import { errorWithText } from '#core-model/error-text'
import { internalError, isVelmarchError, messageOf, VelmarchError } from '#core-model/errors'

/** The server could not be reached, or did not respond. */
export const NETWORK = 'NETWORK'
const MALFORMED = 'SYNC_ERROR'

/** Errors that do not depend on the request: there is no connection, or the account is no longer signed in here. */
const OF_THE_ACCOUNT: ReadonlySet<string> = new Set([NETWORK, 'PASSWORD_CHANGED', 'DEVICE_REVOKED', 'ACCOUNT_DELETED'])
export const concernsAccount = ({ code }: VelmarchError): boolean => OF_THE_ACCOUNT.has(code)

/** The error of a request without a response. "NETWORK_file" is for an address that need not be a Velmarch server's. */
export function unanswered(
  url: string,
  error: unknown,
  otherwise: 'NETWORK_unanswered' | 'NETWORK_file' = 'NETWORK_unanswered',
): VelmarchError {
  const code = String(memberOf(memberOf(error, 'cause'), 'code'))
  const [, key = otherwise] = REASONS.find(([codes]) => codes.test(code)) ?? []
  const { host, origin } = new URL(url)
  return errorWithText(key, { host, origin, url })
}

/** By the codes of the system and of OpenSSL. */
const REASONS = [
  [/^(?:UND_ERR_SOCKET|ECONNRESET)$/, 'NETWORK_cut'],
  [/^(?:ENOTFOUND|EAI_AGAIN)$/, 'NETWORK_dns'],
  [/^CERT_HAS_EXPIRED$/, 'NETWORK_expired'],
  [/ALTNAME_INVALID|HOSTNAME_MISMATCH/, 'NETWORK_otherName'],
  [/CERT|LEAF_SIGNATURE|INVALID_CA/, 'NETWORK_untrusted'],
  [/^ERR_SSL|^EPROTO$/, 'NETWORK_noHttps'],
] as const

/**
 * The error of a response that reports a failure: the server's own, or that of somebody else who answers at its address.
 * `details` has the status, and the server's own details.
 */
export function refusal(serverUrl: string, { status, headers }: Response, answer: unknown): VelmarchError {
  const { data } = ErrorBody.safeParse(answer)
  if (data) {
    const { code, message, details } = data
    // What selects the text and fills it stands beside the status.
    return VelmarchError.from({
      code,
      message,
      details: details === undefined ? { status } : { ...details, status, details },
    })
  }
  const { host, origin } = new URL(serverUrl)
  // The page of a proxy whose server restarts.
  if (status >= 500) return errorWithText('NETWORK_unavailable', { host, status })
  const target = status >= 300 && status < 400 && URL.parse(headers.get('location') ?? '', origin)
  if (target && target.origin !== origin)
    return errorWithText('SYNC_ERROR_elsewhere', { origin, target: target.origin })
  return errorWithText('SYNC_ERROR_noServer', { origin })
}

/** The error of a successful response that does not match its schema. */
export function unreadable(serverUrl: string, answer: unknown, error: z.ZodError): VelmarchError {
  const { host, origin } = new URL(serverUrl)
  if (answer === undefined) return errorWithText('SYNC_ERROR_noServer', { origin })
  const fields = error.issues.map(({ path }) => path.join('.'))
  return errorWithText('SYNC_ERROR_versions', { host, fields })
}

/** The content of a response. Undefined if it is not JSON, like the page of a proxy or of another server. */
export function readJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Turns any failure of a request to the account server into a VelmarchError. */
export function toVelmarchError(error: unknown): VelmarchError {
  if (isVelmarchError(error)) return error
  return internalError(MALFORMED, error instanceof z.ZodError ? wordsOf(error) : messageOf(error))
}

const wordsOf = ({ issues }: z.ZodError): string =>
  issues.map(({ path, message }) => [path.join('.'), message].filter(Boolean).join(': ')).join('. ')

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
