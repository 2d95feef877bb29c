/*
 * Turns one line of text from a command into one line of JSON to send back. The line is parsed and
 * checked first, then the token goes to the `auth` port, then its scopes are compared with the
 * call, and only after that does a handler run. A failure in one of these steps becomes a refusal
 * with a code and a message. The token is needed until the end, because it is masked in the
 * finished text. The hello that precedes a request is read here too, but its caller makes the
 * proof that answers it.
 */
import type { CliTokenView } from '#contract/ipc/views/cli'
import { parseObject, PROTOCOL_VERSION } from '../link/endpoint.js'
import { CLI_ERROR_CODES, CliHandlerError, CliProtocolError, type CliErrorCode } from '../errors.ts'
import { type CliArgs, type CliCall, type CliOp, checkArgs, object } from './arguments.ts'
import { isCliOp, scopeRefusal } from './scopes.ts'
import type { TokenCheck } from './tokens.ts'

const MAX_TOKEN = 512
/**
 * Exactly 32 bytes in lowercase hex: capitals do not match.
 */
const HELLO_RE = /^[0-9a-f]{64}$/

export interface CliContext {
  token: CliTokenView
  /** Aborts when the command disconnects. */
  signal: AbortSignal
}

/**
 * `whoami` has no handler, because `perform` answers it from the token's view.
 */
export type CliHandlers = {
  [Op in Exclude<CliOp, 'whoami'>]: (args: CliArgs[Op], context: CliContext) => Promise<unknown>
}

export interface CliPorts {
  auth(token: string): Promise<TokenCheck | { ok: false; reason: 'locked' }>
  handlers: CliHandlers
  /** Called for unexpected errors of an operation. */
  onError?(op: CliOp, error: Error): void
}

export type CliAnswer = { ok: true; result: unknown } | { ok: false; error: { code: CliErrorCode; message: string } }

/**
 * Needs a key for each `reason` that `auth` can return, since `perform` looks the answer up by it.
 */
const REFUSED = {
  unknown: refusal(
    'UNAUTHORIZED',
    'Velmarch does not recognize this token. It may have been revoked: create a new one in Settings › CLI tokens.',
  ),
  expired: refusal('EXPIRED', 'This token has expired. Create a new one in Settings › CLI tokens.'),
  locked: refusal('LOCKED', 'Velmarch is locked. Unlock it and try again.'),
}

/** Returns the command's nonce. Undefined if the hello is invalid. */
export function readHello(line: string): Buffer | undefined {
  const message = parseObject(line)
  // Exactly two members: an extra one makes the hello invalid even if `v` and `hello` are right.
  if (!message || Object.keys(message).length !== 2) return undefined
  const { v, hello } = message
  return v === PROTOCOL_VERSION && typeof hello === 'string' && HELLO_RE.test(hello)
    ? Buffer.from(hello, 'hex')
    : undefined
}

/** Validates everything except the token. Malformed requests are refused before the token is checked. */
function parseRequest(line: string, platform?: string): { token: string; call: CliCall } {
  let message: unknown
  try {
    message = JSON.parse(line)
  } catch {
    throw new CliProtocolError('the request is not JSON')
  }
  const request = object(message, 'the request', ['v', 'token', 'op', 'args'])
  const { v, token, op, args } = request
  if (v !== PROTOCOL_VERSION)
    throw new CliProtocolError(`this app uses version ${PROTOCOL_VERSION} of the protocol: update velmarch-cli`)
  // An empty token passes this check, and is left to `auth`.
  if (typeof token !== 'string' || token.length > MAX_TOKEN) throw new CliProtocolError('the token is not valid')
  if (!isCliOp(op)) throw new CliProtocolError('unknown operation')
  return { token, call: checkArgs(op, args, platform) }
}

export async function answerRequest(line: string, ports: CliPorts, signal: AbortSignal): Promise<string> {
  let token = ''
  let answer: CliAnswer
  try {
    const request = parseRequest(line)
    token = request.token
    answer = await perform(request.call, token, ports, signal)
  } catch (error) {
    // Only the text of a protocol error is sent back. Other errors get a fixed message.
    answer = refusal('BAD_REQUEST', error instanceof CliProtocolError ? error.message : 'Cannot read the request')
  }
  // The result may quote the arguments, and with them the token.
  return scrub(JSON.stringify(answer), token)
}

export function refusal(code: CliErrorCode, message: string): CliAnswer {
  return { ok: false, error: { code, message } }
}

async function perform(call: CliCall, token: string, ports: CliPorts, signal: AbortSignal): Promise<CliAnswer> {
  try {
    const check = await ports.auth(token)
    if (!check.ok) return REFUSED[check.reason]
    const forbidden = scopeRefusal(check.token.scopes, call)
    if (forbidden) return refusal('FORBIDDEN', forbidden)
    const { token: view } = check
    const { op, args } = call
    if (op === 'whoami') return { ok: true, result: view }
    // Keeps `ports.handlers` as `this`, like a normal method call. TypeScript cannot match the
    // union of operations with the union of their arguments in a direct call.
    const result: unknown = await Reflect.apply(ports.handlers[op], ports.handlers, [args, { token: view, signal }])
    // JSON leaves out a member that is undefined, so a handler without a result would send an
    // answer without `result`.
    return { ok: true, result: result ?? null }
  } catch (error) {
    // A `CliHandlerError` is an expected failure and is not reported. For others, a new error is
    // made from the masked text, so that the original message and stack are not passed on.
    if (!(error instanceof CliHandlerError)) ports.onError?.(call.op, new Error(scrub(String(error), token)))
    return refusal(codeOf(error), (error instanceof Error && error.message) || 'The command failed')
  }
}

function codeOf(error: unknown): CliErrorCode {
  // A code that is not in `CLI_ERROR_CODES`, or a thrown value that is not an `Error`, becomes
  // `FAILED`.
  const code = error instanceof Error && 'code' in error ? error.code : undefined
  return CLI_ERROR_CODES.find((known) => known === code) ?? 'FAILED'
}

/**
 * Keeps the length of the text, since parts of an output are found by theirs. Short tokens are not replaced, such as the
 * empty one of an invalid request: they would match other text.
 */
function scrub(text: string, token: string): string {
  // A token of 18 characters becomes 18 asterisks, while one of 7 is left as it is.
  return token.length < 8 ? text : text.replaceAll(token, '*'.repeat(token.length))
}
