/*
 * Defines the numbered error kinds and the error class that carries them between processes. An
 * `RpcError` converts to and from two plain forms: the wire form, which keeps the kind inside
 * `data` among the details, and the data form, which has a field for each. Kind and number are
 * stored separately, so a kind or number that the table lacks survives the conversion. Failures of
 * other classes are wrapped as "INTERNAL".
 */
import { messageOf, VelmarchError } from '#core-model/errors'
import type { RpcErrorData } from './types.ts'

/**
 * Each number may occur only once: `KIND_BY_CODE` inverts this table, and of two kinds with the
 * same number only the later would be found.
 */
export const RpcErrorCode = {
  PARSE_ERROR: -32700,
  INVALID_REQUEST: -32600,
  METHOD_NOT_FOUND: -32601,
  RPC_INVALID_PARAMS: -32602,
  RPC_INTERNAL_ERROR: -32603,
  INTERNAL: 1000,
  INVALID_PARAMS: 1001,
  PROTOCOL: 1002,
  CANCELLED: 1003,
  NOT_FOUND: 1004,
  IN_USE: 1005,
  NOT_IMPLEMENTED: 1006,
  CONNECT_TIMEOUT: 1100,
  DNS_FAILED: 1101,
  CONNECTION_REFUSED: 1102,
  NETWORK_UNREACHABLE: 1103,
  CONNECTION_RESET: 1104,
  CONNECTION_CLOSED: 1105,
  NOT_SSH: 1106,
  SSH_TOO_OLD: 1107,
  DATA_ALTERED: 1108,
  HOP_FAILED: 1110,
  FORWARDING_REFUSED: 1111,
  TUNNEL_FAILED: 1112,
  PROXY_AUTH_FAILED: 1120,
  PROXY_FAILED: 1121,
  HOSTKEY_REJECTED: 1200,
  AUTH_FAILED: 1300,
  AUTH_CANCELLED: 1301,
  KEY_PASSPHRASE_REQUIRED: 1302,
  KEY_PASSPHRASE_WRONG: 1303,
  KEY_PARSE_FAILED: 1304,
  KEY_UNSUPPORTED: 1305,
  ALGORITHM_NEGOTIATION_FAILED: 1400,
  KEY_EXCHANGE_UNSAFE: 1401,
  CHANNEL_OPEN_FAILED: 1500,
  CONNECTION_LOST: 1501,
  TERMINAL_REFUSED: 1502,
  SFTP_NO_SUCH_FILE: 1600,
  SFTP_PERMISSION_DENIED: 1601,
  SFTP_FAILURE: 1602,
  SFTP_NOT_EMPTY: 1603,
  SFTP_EXISTS: 1604,
  SFTP_UNAVAILABLE: 1605,
  FWD_BIND_IN_USE: 1700,
  FWD_REMOTE_REFUSED: 1701,
  FWD_BIND_DENIED: 1702,
  MOSH_CLIENT_MISSING: 1800,
  MOSH_BOOTSTRAP_FAILED: 1801,
  SERIAL_OPEN_FAILED: 1900,
  SERIAL_DISCONNECTED: 1901,
  TELNET_FAILED: 2000,
  TRANSFER_CANCELLED: 2100,
  TRANSFER_FAILED: 2101,
  TRANSFER_INCOMPLETE: 2102,
} as const

export type RpcErrorKind = keyof typeof RpcErrorCode

const KIND_BY_CODE: ReadonlyMap<number, RpcErrorKind> = new Map(
  Object.keys(RpcErrorCode)
    .filter(isRpcErrorKind)
    .map((kind) => [RpcErrorCode[kind], kind]),
)

/**
 * Checks own properties only, because a kind can come from the other side: with `in`, a name such
 * as "toString" would count as a kind.
 */
function isRpcErrorKind(kind: string): kind is RpcErrorKind {
  return Object.hasOwn(RpcErrorCode, kind)
}

export function rpcErrorKindOf(code: number): RpcErrorKind {
  return KIND_BY_CODE.get(code) ?? 'INTERNAL'
}

/** The error object of a JSON-RPC response. `data` has the details next to the kind. */
export interface WireError {
  code: number
  message: string
  data?: Record<string, unknown>
}

type Details = Record<string, unknown>

/** Any error of the core or of the connection to it. Its kind may be one that `RpcErrorCode` does not list. */
export class RpcError extends VelmarchError {
  readonly rpcCode: number
  /**
   * `declare` emits no field. A real one could be initialized to undefined after `super` returns
   * and so erase the details set there.
   */
  declare readonly details?: Details

  constructor(kind: RpcErrorKind | (string & {}), message?: string, details?: Details, rpcCode?: number) {
    super(kind, message, details)
    this.name = 'RpcError'
    // A number that was received wins over the table, so passing an error on does not change it.
    this.rpcCode = rpcCode ?? (isRpcErrorKind(kind) ? RpcErrorCode[kind] : RpcErrorCode.INTERNAL)
  }

  get kind(): string {
    return this.code
  }

  toWire(): Required<WireError> {
    // The kind comes last, so a detail that is also named `kind` cannot replace it.
    return { code: this.rpcCode, message: this.message, data: { ...this.details, kind: this.kind } }
  }

  toData(): RpcErrorData {
    const { rpcCode: code, kind, message, details } = this
    return { code, kind, message, ...(details && { details }) }
  }

  static fromWire({ code, message, data }: WireError): RpcError {
    const { kind, ...details } = data ?? {}
    // The kind's name takes precedence over the number. Code 1600 without a kind becomes
    // "SFTP_NO_SUCH_FILE"; an unlisted 9999 becomes "INTERNAL" but keeps 9999 as its `rpcCode`.
    const name = typeof kind === 'string' && kind !== '' ? kind : rpcErrorKindOf(code)
    return new RpcError(name, message, Object.keys(details).length > 0 ? details : undefined, code)
  }

  static fromData({ kind, message, details, code }: RpcErrorData): RpcError {
    return new RpcError(kind, message, details, code)
  }
}

/**
 * The same error, about a file instead of its part file, which people do not know. Only a missing part file is named: it
 * was deleted by somebody who saw it.
 */
export function aboutFile(failure: unknown, part: string, path: string): unknown {
  // Only an error whose `path` detail is exactly the part file is rewritten; anything else is
  // returned as the same object.
  if (!(failure instanceof RpcError) || failure.details?.path !== part) return failure
  const { kind, message, details, rpcCode } = failure
  if (kind === 'SFTP_NO_SUCH_FILE') return failure
  // The new path is supplied by a function, because `replace` would expand sequences such as `$&`
  // in a plain string. Only the first mention in the message is replaced.
  return new RpcError(
    kind,
    message.replace(part, () => path),
    { ...details, path },
    rpcCode,
  )
}

/** Returns protocol errors unchanged; all others get the kind "INTERNAL". */
export function toRpcError(failure: unknown): RpcError {
  if (failure instanceof RpcError) return failure
  return new RpcError('INTERNAL', messageOf(failure))
}
