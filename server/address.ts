import type { IncomingMessage } from 'node:http'

/**
 * The client's address, used only for rate limits. The server listens on loopback only, so the last entry of the header
 * was written by the proxy in front of it.
 */
export function addressOf({ headers, socket }: IncomingMessage): string {
  const entries = String(headers['x-forwarded-for'] ?? '').split(',')
  return entries.at(-1)?.trim() || (socket.remoteAddress ?? '')
}
