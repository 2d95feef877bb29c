import { VelmarchError } from '#core-model/errors'
import { isRecord } from '#crypto/envelope'
import { RpcError, RpcErrorCode, toRpcError } from '#rpc/errors'
import { type HopSpec, RpcErrorData } from '#rpc/types'

/** Converts any error into the form in which the session services report it. */
export function toErrorData(error: unknown): RpcErrorData {
  if (error instanceof RpcError || !(error instanceof VelmarchError)) return toRpcError(error).toData()
  const { code: kind, message, details } = error
  const code = kind === 'HOSTKEY_REVOKED' ? RpcErrorCode.HOSTKEY_REJECTED : RpcErrorCode.INTERNAL
  return { code, kind, message, ...(isRecord(details) && { details }) }
}

export function connectionLost(message = 'The connection was lost'): RpcError {
  return new RpcError('CONNECTION_LOST', message)
}

/** The kind of the underlying error, whichever hop it occurred at. */
export function errorKind(error: unknown): string | undefined {
  return error instanceof VelmarchError ? (causeOf(toErrorData(error))?.kind ?? error.code) : undefined
}

export function failedHopOf(error: unknown): number | undefined {
  const hop = error instanceof RpcError ? error.details?.['hop'] : undefined
  return typeof hop === 'number' ? hop : undefined
}

/** The core wraps the errors of all hops after the first. */
export function causeOf({ kind, details }: RpcErrorData): RpcErrorData | undefined {
  return kind === 'HOP_FAILED' ? RpcErrorData.safeParse(details?.['cause']).data : undefined
}

/** Adds to an error of "conn.open" which hop failed, and whether its server requires a key. */
export function describeOpenError(error: unknown, hops: readonly HopSpec[]): unknown {
  const index = failedHopOf(error) ?? -1
  const hop = hops[index]
  if (!(error instanceof RpcError) || !hop) return error
  const cause = causeOf(error.toData())
  const failure = cause ?? error.toData()
  const reason = failure.message + missingKeyNote(failure, hop)
  const isLast = index === hops.length - 1
  const place = isLast
    ? `${hop.label} (through ${hops[index - 1]?.label ?? 'the jump host'})`
    : `Jump host ${hop.label}`
  const message = cause ? `${place}: ${reason}` : reason
  return message === error.message ? error : new RpcError(error.kind, message, error.details, error.rpcCode)
}

function missingKeyNote({ kind, details }: RpcErrorData, { label, auth }: HopSpec): string {
  const listOf = (name: string): unknown[] => (Array.isArray(details?.[name]) ? details[name] : [])
  const offered = listOf('serverMethods')
  const lacksKey = !auth.keys?.length && offered.includes('publickey') && !listOf('methodsTried').includes('publickey')
  if (kind !== 'AUTH_FAILED' || !lacksKey) return ''
  return `. ${offered.length === 1 ? 'The server only accepts a key, and ' : ''}${label} has no key on this device`
}
