import { isValidHostAddress } from '#core-model/hosts/host-address'
import type { PortForwardRule } from '#core-model/records/forwards'
import { portOf } from './text.ts'

/** A dynamic forward has no destination. */
export type ForwardSpec = Pick<PortForwardRule, 'kind' | 'bindAddress' | 'bindPort' | 'destHost' | 'destPort'>

export interface Target {
  user?: string
  host: string
  port?: number
}

export const LOOPBACK = '127.0.0.1'

/** Parses "host:22" and "[::1]:22". A port alone is only valid if there is a default address. */
function splitHostPort(text: string, defaultAddress?: string): { address: string; port: number } | undefined {
  const trimmed = text.trim()
  const colon = trimmed.lastIndexOf(':')
  const port = portOf(trimmed.slice(colon + 1))
  const address = /^\d+$/.test(trimmed) ? defaultAddress : withoutBrackets(trimmed.slice(0, Math.max(colon, 0)))
  return address && port ? { address, port } : undefined
}

/** Parses a jump host: "[ssh://][user@]host[:port]". */
export function parseUserHostPort(text: string): Target {
  const trimmed = text.trim().replace(/^ssh:\/\//, '')
  const at = trimmed.lastIndexOf('@')
  const rest = trimmed.slice(at + 1)
  const [, host = rest, port] = /^(.*):(\d+)$/s.exec(rest) ?? []
  return { ...(at > 0 && { user: trimmed.slice(0, at) }), host: withoutBrackets(host), ...(port && { port: +port }) }
}

/** What a list of hosts says of an address: many write the user and the port to it. */
export function parseListedAddress(text: string): Target {
  return isValidHostAddress(text) ? { host: text } : parseUserHostPort(text)
}

/** Parses the two sides of a forward as on a command line. A dynamic forward ignores the second one. */
export function forwardOf(kind: ForwardSpec['kind'], bindSide = '', destination = ''): ForwardSpec | undefined {
  const bind = splitHostPort(bindSide, LOOPBACK)
  if (!bind) return undefined
  const bound = { kind, bindAddress: bind.address, bindPort: bind.port }
  if (kind === 'dynamic') return bound
  const target = splitHostPort(destination)
  return target && { ...bound, destHost: target.address, destPort: target.port }
}

export function forwardLabel({ kind, bindAddress, bindPort, destHost, destPort }: ForwardSpec): string {
  const bound = `${bindAddress}:${bindPort}`
  if (kind === 'dynamic') return `SOCKS ${bound}`
  return `${bound} ${kind === 'local' ? '→' : '←'} ${destHost ?? '?'}:${destPort ?? '?'}`
}

/** The label for a host that a file mentions only as a jump host. */
export function hopLabel({ user, host }: Target): string {
  return user ? `${user}@${host}` : host
}

function withoutBrackets(address: string): string {
  return /^\[(.+)\]$/s.exec(address)?.[1] ?? address
}
