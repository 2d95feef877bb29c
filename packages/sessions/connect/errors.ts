import { faultText } from '#core-model/connect/connect-fault'
import { ConnectFault } from '#core-model/connect/connect-progress'
import { REASONS } from '#core-model/connect/connect-text'
import { VelmarchError } from '#core-model/errors'
import { bracketAddress } from '#core-model/hosts/host-address'
import type { ProxySpec } from '#core-model/hosts/proxy'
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

/** The server has refused the login, but takes a password as well as a key. */
export function takesPasswordInstead(error: unknown): boolean {
  const data = toErrorData(error)
  const { kind, details } = causeOf(data) ?? data
  const methods = details?.['serverMethods']
  const takes = (method: string): boolean => Array.isArray(methods) && methods.includes(method)
  return kind === 'AUTH_FAILED' && takes('publickey') && (takes('password') || takes('keyboard-interactive'))
}

/** The machines on a route. */
interface RouteNames {
  hops: readonly Pick<HopSpec, 'label' | 'endpoint' | 'auth'>[]
  proxy?: Pick<ProxySpec, 'host' | 'port'>
}

/**
 * Adds to an error of a connect who could not reach whom. Its message says that in English, for logs and the command
 * line.
 */
export function describeConnectError(
  error: unknown,
  route: RouteNames,
  hop = failedHopOf(error) ?? route.hops.length - 1,
  more?: Pick<ConnectFault, 'variant' | 'credential'>,
): unknown {
  if (!(error instanceof VelmarchError)) return error
  const data = toErrorData(error)
  const fault = { ...faultAt(data, hop, route), ...more }
  // The message then says more than any text for the kind.
  if (!REASONS.has(fault.kind) || fault.kind === 'CANCELLED') return error
  const details = { ...data.details, fault }
  const message = faultText(fault)
  return error instanceof RpcError
    ? new RpcError(error.kind, message, details, error.rpcCode)
    : VelmarchError.from({ code: error.code, message, details })
}

function faultAt(error: RpcErrorData, index: number, route: RouteNames): ConnectFault {
  const { kind, message, details = {} } = error
  const { proxy, hops } = route
  const cause = RpcErrorData.safeParse(details['cause']).data
  const proxyName = proxy && `${bracketAddress(proxy.host)}:${proxy.port}`
  if (cause && kind === 'PROXY_FAILED' && proxy) {
    return { kind: cause.kind, host: proxyName!, isProxy: true, address: proxy.host, port: proxy.port, raw: message }
  }
  if (cause && (kind === 'HOP_FAILED' || kind === 'TELNET_FAILED')) return faultAt(cause, index, route)
  const { label: host, endpoint, auth } = hops[index]!
  const isFromProxy = index === 0 && details['byProxy'] === true
  const from = isFromProxy ? proxyName : hops[index - 1]?.label
  const said = details['said']
  const variant =
    ConnectFault.shape.variant.safeParse(details['variant']).data ??
    (refusesPassword(error, auth) ? 'keysOnly' : lacksKey(error, auth) ? 'key' : undefined)
  return {
    kind,
    ...(variant && { variant }),
    host,
    address: endpoint.host,
    port: endpoint.port,
    ...(auth.username && { user: auth.username }),
    ...(from && { from }),
    ...(isFromProxy && { isFromProxy }),
    ...(typeof said === 'string' && { said }),
    raw: message,
  }
}

/** The server takes keys, but the host has none. */
const lacksKey = (error: RpcErrorData, { keys }: HopSpec['auth']): boolean =>
  !keys?.length && wasNotTried(error, 'publickey')

/** The server takes passwords, but a team's policy allows only keys. */
const refusesPassword = (error: RpcErrorData, { allowPrompt }: HopSpec['auth']): boolean =>
  !allowPrompt && ['password', 'keyboard-interactive'].some((method) => wasNotTried(error, method))

function wasNotTried({ kind, details }: RpcErrorData, method: string): boolean {
  const lists = (name: string): boolean => Array.isArray(details?.[name]) && details[name].includes(method)
  return kind === 'AUTH_FAILED' && lists('serverMethods') && !lists('methodsTried')
}
