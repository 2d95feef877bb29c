/*
 * Keeps both ends of a connection in memory: sent lines are parsed into `sent`, and `receive` and
 * `lose` call the callback registered last, or do nothing before that.
 */
import type { LineTransport } from '#rpc/peer'

/** A transport whose other end is controlled by the test. */
export function wire() {
  const sent: Record<string, unknown>[] = []
  let onMessage = (_text: string): void => {}
  let onClose = (_error?: Error): void => {}
  const transport: LineTransport = {
    send: (text) => void sent.push(JSON.parse(text)),
    onMessage: (callback) => ((onMessage = callback), () => {}),
    onClose: (callback) => ((onClose = callback), () => {}),
    close: () => {},
  }
  return {
    sent,
    transport,
    // A string goes through unchanged, which allows malformed messages.
    receive: (message: object | string) =>
      onMessage(typeof message === 'string' ? message : JSON.stringify({ jsonrpc: '2.0', ...message })),
    lose: (error?: Error) => onClose(error),
  }
}
