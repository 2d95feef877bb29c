/*
 * Takes over the HTTP server's upgrade requests and hands each to one of two WebSocket endpoints,
 * chosen by path. Authentication and, for shared sessions, admission run before the handshake, so
 * a refusal is thrown and answered as plain HTTP. Once upgraded, a socket is registered in
 * `context.live`, which lets the end of a session close it, and is then served by `Presence` or
 * `Relay`.
 */
import type { IncomingMessage, Server } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer } from 'ws'
import { ClientPresence } from '#contract/api/realtime'
import { pathOf } from '#contract/api/route'
import { routes } from '#contract/api/routes'
import { addressOf } from '../address.ts'
import type { ServerContext, Session } from '../handler.ts'
import { Refusal, refuseClient } from '../refusal.ts'
import { listen } from './listen.ts'
import { Presence } from './presence.ts'
import { Relay } from './relay.ts'

const PRESENCE_MAX_BYTES = 16 * 1024
/** A shared terminal may send several megabytes of screen content at once. */
const RELAY_MAX_BYTES = 4 * 1024 * 1024

const REALTIME = pathOf(routes['ws.connect'])
const RELAY = pathOf(routes['ws.relay']).replace(/:\w+$/, '')

/** Accepts the WebSockets: the one for notifications, and those of shared sessions. */
export function acceptSockets(context: ServerContext, http: Server): Relay {
  // `noServer` leaves the choice of path to the listener below. `ws` needs no client list of its
  // own, since `context.live` tracks the sockets.
  const options = { noServer: true, clientTracking: false, perMessageDeflate: false }
  const realtime = new WebSocketServer({ ...options, maxPayload: PRESENCE_MAX_BYTES })
  const relayed = new WebSocketServer({ ...options, maxPayload: RELAY_MAX_BYTES })
  const presence = new Presence(context)
  const relay = new Relay(context)

  const accept = (request: IncomingMessage, socket: Duplex, head: Buffer): void => {
    const { pathname, searchParams } = new URL(request.url ?? '', 'http://localhost')
    const query = Object.fromEntries(searchParams)
    if (pathname === REALTIME) {
      const session = authenticate(context, request, query)
      realtime.handleUpgrade(request, socket, head, (peer) => {
        // Comes first because `add` also attaches the "error" listener, without which a socket
        // error would be thrown as an uncaught exception.
        context.live.add(peer, session, true)
        presence.greet(peer, session)
        listen(peer, ClientPresence, (message) => presence.take(peer, session, message))
        peer.on('close', () => presence.leave(peer))
      })
    } else if (pathname.startsWith(RELAY)) {
      const session = authenticate(context, request, query)
      const sessionId = decodeURIComponent(pathname.slice(RELAY.length))
      // `admit` throws while an HTTP answer is still possible, and the function it returns
      // connects the socket after the handshake.
      const join = relay.admit(sessionId, session, routes['ws.relay'].query.parse(query))
      relayed.handleUpgrade(request, socket, head, (peer) => {
        // A relayed socket gets no notifications, but is still pinged and closed when its session
        // ends.
        context.live.add(peer, session, false)
        join(peer)
      })
    } else refuseClient('NOT_FOUND', 'There is no such address')
  }

  http.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    // The client may disconnect before it gets an answer.
    socket.on('error', () => {})
    try {
      accept(request, socket, head)
    } catch (error) {
      // Other errors, such as a query that does not parse or a malformed percent escape in the id,
      // count as a bad request.
      const status = error instanceof Refusal ? error.status : 400
      // An upgrade request comes with a raw socket and no response object, so the answer is
      // written by hand.
      socket.end(`HTTP/1.1 ${status} Refused\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`)
    }
  })
  return relay
}

/** Sockets are opened with a ticket, because their URLs end up in logs, where a session token must not appear. */
function authenticate(
  context: ServerContext,
  request: IncomingMessage,
  { ticket = '' }: Record<string, string>,
): Session {
  const session = context.socketTickets.spend(ticket)
  // The session may have ended after the ticket was issued, so its row is checked again.
  const isOpen =
    session &&
    context.database.get(
      'SELECT 1 FROM sessions WHERE user_id = ? AND device_id = ? AND ended IS NULL',
      session.userId,
      session.deviceId,
    )
  if (isOpen) return session
  // Only failed attempts are counted against the address.
  context.limits.take('anonymousCall', addressOf(request))
  refuseClient('UNAUTHORIZED', 'Ask for a new ticket')
}
