import { stripVTControlCharacters } from 'node:util'
import { faultText } from '#core-model/connect/connect-fault'
import type { ConnectFault } from '#core-model/connect/connect-progress'
import { stripControlChars } from '#core-model/text/unsafe-text'
import { RpcError, type RpcErrorKind, toRpcError } from '#rpc/errors'

// Every error on the way to a host is made here. What happened is known from numbers and from who had answered what:
// texts differ between systems, servers and languages. The other side's own words are passed on as `said`.

/** Enough for a notice of several lines, and little enough for the screen that shows it. */
const MOST_SAID = 2000
/** A server may send megabytes, and removing escape sequences takes quadratic time: 4 ms for this much. */
const MOST_READ = 2 * MOST_SAID

const BY_ERRNO: Record<string, RpcErrorKind> = {
  ENOTFOUND: 'DNS_FAILED',
  EAI_AGAIN: 'DNS_FAILED',
  EAI_FAIL: 'DNS_FAILED',
  ENODATA: 'DNS_FAILED',
  ECONNREFUSED: 'CONNECTION_REFUSED',
  ECONNRESET: 'CONNECTION_RESET',
  EPIPE: 'CONNECTION_RESET',
  EHOSTUNREACH: 'NETWORK_UNREACHABLE',
  ENETUNREACH: 'NETWORK_UNREACHABLE',
  ENETDOWN: 'NETWORK_UNREACHABLE',
  EHOSTDOWN: 'NETWORK_UNREACHABLE',
  EADDRNOTAVAIL: 'NETWORK_UNREACHABLE',
  ETIMEDOUT: 'CONNECT_TIMEOUT',
}

/** This computer could not reach `where`. */
export function networkError(error: unknown, where: string): RpcError {
  if (error instanceof RpcError) return error
  const { code, message } = error as NodeJS.ErrnoException
  return new RpcError(BY_ERRNO[code ?? ''] ?? 'NETWORK_UNREACHABLE', `${where}: ${message || code}`)
}

const PROHIBITED = 1

/** A jump host did not open the way, for a reason that it gives as a number (RFC 4254, 5.1). */
export function tunnelError(reason: unknown, where: string, words: string): RpcError {
  return reason === PROHIBITED
    ? withWords('FORWARDING_REFUSED', `Forwarding to ${where} is not allowed`, words)
    : withWords('TUNNEL_FAILED', `${where} could not be reached from the jump host`, words)
}

/** By the number that a SOCKS5 proxy replies (RFC 1928, 6). */
const BY_SOCKS_REPLY: Record<number, RpcErrorKind> = {
  3: 'NETWORK_UNREACHABLE',
  4: 'NETWORK_UNREACHABLE',
  5: 'CONNECTION_REFUSED',
  6: 'CONNECT_TIMEOUT',
}

/** The proxy was reached, but did not open the way. */
export function socksError(reply: number): RpcError {
  const kind = BY_SOCKS_REPLY[reply] ?? 'PROXY_FAILED'
  return new RpcError(kind, `The proxy answered with error ${reply}`, { byProxy: true })
}

export function proxyError(message: string, words?: string): RpcError {
  return withWords('PROXY_FAILED', message, words)
}

export function proxyCommandError(message: string, words: string): RpcError {
  return withWords('PROXY_FAILED', message, words, { variant: 'command' })
}

/** The proxy itself could not be reached. */
export function proxyUnreachable(failure: unknown): RpcError {
  const cause = toRpcError(failure)
  return new RpcError('PROXY_FAILED', `The proxy cannot be reached: ${cause.message}`, { cause: cause.toData() })
}

/** An error of the SSH library. `code` is a system's error, or the number of the server's reason for disconnecting. */
export interface SshFailure {
  message: string
  code?: string | number
  level?: string
  /** The server's words in its message about disconnecting. */
  said?: string
}

/** How far the server had come. */
export interface SshProgress {
  /** What it sent before it identified itself, or undefined once it has. */
  greeting: Buffer | undefined
  hasAgreedOnAlgorithms: boolean
  methodsTried: string[]
  serverMethods: readonly string[]
}

const [KEY_EXCHANGE_FAILED, MAC_ERROR] = [3, 5]

export function sshError(failure: SshFailure, progress: SshProgress): RpcError {
  const { greeting, hasAgreedOnAlgorithms, methodsTried, serverMethods } = progress
  const { message, code, level, said } = failure
  if (greeting) return greetingError(failure, greeting)
  // After too many attempts, servers disconnect with a numeric reason.
  if (level === 'client-authentication' || (typeof code === 'number' && methodsTried.length > 0)) {
    return withWords('AUTH_FAILED', message, said, { methodsTried, serverMethods })
  }
  if (level === 'handshake' && !hasAgreedOnAlgorithms) return withWords('ALGORITHM_NEGOTIATION_FAILED', message, said)
  if (code === KEY_EXCHANGE_FAILED) return withWords('ALGORITHM_NEGOTIATION_FAILED', message, said)
  if (level === 'client-socket') return withWords(code ? 'CONNECTION_RESET' : 'CONNECTION_CLOSED', message, said)
  if (typeof code === 'number' && code !== MAC_ERROR) return withWords('CONNECTION_CLOSED', message, said)
  // All that is left are packets that either side found to be damaged.
  return withWords('DATA_ALTERED', message, said)
}

/** The connection ended, or the time was up, before the server had identified itself. */
function greetingError({ message, code, level }: SshFailure, greeting: Buffer): RpcError {
  const text = greeting.toString()
  if (/^SSH-1\.(?!99)/m.test(text)) return withWords('SSH_TOO_OLD', message, text)
  const [firstLine] = text.split('\n', 1)
  const isHttp = text.startsWith('HTTP/')
  // The parser has failed, or still waits.
  const isOtherProtocol = greeting.length > 0 && (code === 'CONNECT_TIMEOUT' || (!code && !level))
  if (isHttp || isOtherProtocol) return withWords('NOT_SSH', message, firstLine)
  if (code === 'CONNECT_TIMEOUT') return new RpcError(code, message)
  const isReset = typeof code === 'string' && greeting.length === 0
  return withWords(isReset ? 'CONNECTION_RESET' : 'CONNECTION_CLOSED', message, text)
}

/** A connection that stood has broken. `host` is the machine that went away, which may be a jump host. */
export function lostError(host: string, { message, code, level, said }: SshFailure): RpcError {
  // The library gives neither only for packets that it cannot decrypt.
  const kind = code === undefined && !level ? 'DATA_ALTERED' : 'CONNECTION_LOST'
  const fault: ConnectFault = { kind, host, said: wordsOf(said), raw: message }
  return new RpcError('CONNECTION_LOST', faultText(fault), { fault })
}

export function withWords(
  kind: RpcErrorKind,
  message: string,
  words: string | undefined,
  details?: Record<string, unknown>,
): RpcError {
  const said = wordsOf(words)
  return new RpcError(kind, said ? `${message}: ${said}` : message, said ? { ...details, said } : details)
}

/** The other side's words as plain text. Notices often have many blank lines. */
export function wordsOf(text = ''): string | undefined {
  const lines = plainText(text)
    .split('\n')
    .map((line) => line.trimEnd())
  return lines.filter(Boolean).join('\n').trim().slice(0, MOST_SAID) || undefined
}

/** Without colours, and without whatever else could control a terminal. */
export function plainText(text: string): string {
  return stripControlChars(stripVTControlCharacters(text.slice(0, MOST_READ)), { keepNewlines: true })
}
