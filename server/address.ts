import type { IncomingMessage } from 'node:http'
import { isIPv6 } from 'node:net'

/**
 * The client's network, used only for rate limits. The server listens on loopback only, so the last entry of the header
 * was written by the proxy in front of it.
 */
export function addressOf({ headers, socket }: IncomingMessage): string {
  const entries = String(headers['x-forwarded-for'] ?? '').split(',')
  return networkOf(entries.at(-1)?.trim() || (socket.remoteAddress ?? ''))
}

/** An IPv6 customer gets at least a /64, and could send each request from another of its addresses. */
function networkOf(address: string): string {
  if (!isIPv6(address)) return address
  // A proxy that listens on both protocols writes IPv4 addresses like this.
  const [, ipv4] = /^::ffff:(\d+\.\d+\.\d+\.\d+)$/i.exec(address) ?? []
  if (ipv4) return ipv4
  const [head = [], tail = []] = address.split('::').map((part) => part.split(':'))
  const zeros = Array<string>(8 - head.length - tail.length).fill('0')
  const network = [...head, ...zeros, ...tail].slice(0, 4)
  return network.map((group) => Number.parseInt(group || '0', 16).toString(16)).join(':')
}
