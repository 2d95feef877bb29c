/*
 * Builds the URL of a share relay and opens a socket to it, bridging the time between the
 * connection and the caller's listen(). Until then, messages wait in a list and a close code in a
 * variable; listen() replays them, messages first, and later events go straight to the listener.
 */
import { API_PREFIX } from '#contract/api/route'
import { internalError } from '#core-model/errors'
import type { RelayListener, RelaySocket, RelayTerms } from '#services/account/sync-ports'
import { setWsAuth, type WsAuth } from './realtime.ts'

export function relayUrl(serverUrl: string, shareSessionId: string, auth: WsAuth, terms?: RelayTerms): string {
  const url = new URL(`${API_PREFIX}/relay/${encodeURIComponent(shareSessionId)}`, serverUrl)
  url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:'
  setWsAuth(url, auth)
  url.searchParams.set('role', terms ? 'host' : 'guest')
  if (terms) {
    url.searchParams.set('expires', String(terms.expiresAt))
    url.searchParams.set('readOnly', terms.readOnly ? '1' : '0')
  }
  return url.href
}

/** Resolves when the socket is open. */
export function openRelaySocket(url: string, Socket: typeof WebSocket = WebSocket): Promise<RelaySocket> {
  const { promise, resolve, reject } = Promise.withResolvers<RelaySocket>()
  const socket = new Socket(url)
  // The relay may send messages before the caller, who is still waiting for this promise, can listen.
  const early: string[] = []
  let closedBy: number | undefined
  let listener: RelayListener | undefined
  // A settled promise ignores further rejections. After a failed connection the first event
  // decides the message, and a close after opening reaches only the listener.
  const refused = (message: string, details?: object) => reject(internalError('SHARE_CONNECT_FAILED', message, details))

  socket.addEventListener('error', () => refused('Could not reach the share relay'))
  socket.addEventListener('close', ({ code }) => {
    refused('The share relay refused the connection', { code })
    closedBy = code
    listener?.onClose(code)
  })
  socket.addEventListener('message', ({ data }) => {
    const text: unknown = data
    // Binary messages are dropped, since the listener takes text.
    if (typeof text !== 'string') return
    if (listener) listener.onMessage(text)
    else early.push(text)
  })
  socket.addEventListener('open', () =>
    resolve({
      send(text) {
        if (socket.readyState !== Socket.OPEN) throw internalError('CLOSED', 'The share relay is closed')
        socket.send(text)
      },
      get unsent() {
        return socket.bufferedAmount
      },
      close: (code, reason) => socket.close(code, reason),
      listen(given) {
        listener = given
        // splice empties the list, so a second listen() would not hear the same messages again.
        for (const text of early.splice(0)) given.onMessage(text)
        if (closedBy !== undefined) given.onClose(closedBy)
      },
    }),
  )
  return promise
}
