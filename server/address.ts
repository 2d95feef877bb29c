import type { IncomingMessage } from 'node:http'

/**
 * Whose request it is, for limits alone. The server listens on this machine only, so the last entry of the header was
 * written by the proxy before it.
 */
export function addressOf({ headers, socket }: IncomingMessage): string {
  const entries = String(headers['x-forwarded-for'] ?? '').split(',')
  return entries.at(-1)?.trim() || (socket.remoteAddress ?? '')
}
