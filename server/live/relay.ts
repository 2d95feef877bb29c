import type { WebSocket } from 'ws'
import { RELAY_CLOSE, RELAY_MAX_GUESTS, RelayMessage } from '#contract/api/relay'
import type { RoutePart } from '#contract/api/routes'
import { DAY_MS } from '#core-model/expiry'
import type { ServerContext, Session } from '../handler.ts'
import { refuseClient } from '../refusal.ts'
import { listen } from './listen.ts'

type Terms = RoutePart<'ws.relay', 'query'>

interface Participant {
  userId: string
  name: string
  email?: string
}
interface Share {
  id: string
  host: { socket: WebSocket; person: Participant }
  isReadOnly: boolean
  expiresAt: number
  /** Includes guests who are waiting to be admitted. */
  guests: Map<WebSocket, { person: Participant; isAdmitted: boolean }>
  timer: NodeJS.Timeout
}

/** The longest lifetime of an invite. */
const MAX_LIFETIME_MS = 7 * DAY_MS
/** Frames build on each other, so none may be skipped. A guest whose unsent data exceeds this is disconnected. */
const MAX_BEHIND_BYTES = 8 * 1024 * 1024

/**
 * Relays a shared terminal session between its host and the guests that the host admits. The content is encrypted end
 * to end.
 */
export class Relay {
  readonly #context: ServerContext
  readonly #shares = new Map<string, Share>()

  constructor(context: ServerContext) {
    this.#context = context
  }

  /** Throws if the account has no access to a share. Returns a function that connects its socket. */
  admit(shareId: string, { userId }: Session, terms: Terms): (socket: WebSocket) => void {
    const person = this.#personOf(userId)
    const share = this.#shares.get(shareId)
    if (terms.role === 'host') {
      if (share) refuseClient('CONFLICT', 'This session is shared already')
      const expiresAt = Math.min(terms.expires ?? Infinity, this.#context.now() + MAX_LIFETIME_MS)
      return (socket) => this.#open(shareId, socket, person, terms.readOnly === '1', expiresAt)
    }
    if (!share) refuseClient('NOT_FOUND', 'Nobody shares this session')
    if (share.guests.size >= RELAY_MAX_GUESTS) refuseClient('RATE_LIMITED', 'Too many people wait for this session')
    return (socket) => this.#join(share, socket, person)
  }

  /** Ends shares that have expired. */
  sweep(): void {
    for (const share of this.#shares.values())
      if (share.expiresAt <= this.#context.now()) this.#end(share, RELAY_CLOSE.expired)
  }

  #open(id: string, socket: WebSocket, person: Participant, isReadOnly: boolean, expiresAt: number): void {
    const timer = setTimeout(() => this.#end(share, RELAY_CLOSE.expired), expiresAt - this.#context.now()).unref()
    const share: Share = { id, host: { socket, person }, isReadOnly, expiresAt, guests: new Map(), timer }
    this.#shares.set(id, share)
    listen(socket, RelayMessage, (message, text) => this.#fromHost(share, message, text))
    socket.on('close', () => this.#end(share, RELAY_CLOSE.ended))
  }

  #join(share: Share, socket: WebSocket, person: Participant): void {
    share.guests.set(socket, { person, isAdmitted: false })
    listen(socket, RelayMessage, (message, text) => this.#fromGuest(share, socket, message, text))
    socket.on('close', () => this.#leave(share, socket))
    say(share.host.socket, { t: 'admit-request', ...person })
  }

  #fromHost(share: Share, message: RelayMessage, text: string): void {
    switch (message.t) {
      case 'frame':
        if (message.from !== share.host.person.userId) return
        return pass(text, admittedOf(share))
      case 'control-grant':
        return pass(text, admittedOf(share))
      case 'admit':
        return this.#admitGuest(share, message.userId)
      case 'deny':
        for (const [socket, { person, isAdmitted }] of share.guests)
          if (person.userId === message.userId && !isAdmitted) socket.close(RELAY_CLOSE.refused, 'denied')
        return
      case 'end':
        this.#end(share, RELAY_CLOSE.ended)
    }
  }

  #fromGuest(share: Share, socket: WebSocket, message: RelayMessage, text: string): void {
    const guest = share.guests.get(socket)
    if (!guest?.isAdmitted || share.isReadOnly) return
    const { userId } = guest.person
    const sender = message.t === 'frame' ? message.from : 'userId' in message ? message.userId : undefined
    const isForHost = message.t === 'frame' || message.t === 'control-request' || message.t === 'control-release'
    if (isForHost && sender === userId) passToHost(share, socket, text)
  }

  /**
   * The guest receives frames before the others are told. The host then answers the message with the current screen.
   */
  #admitGuest(share: Share, userId: string): void {
    for (const [socket, guest] of share.guests) {
      if (guest.person.userId !== userId || guest.isAdmitted) continue
      const present = [share.host, ...[...share.guests.values()].filter(({ isAdmitted }) => isAdmitted)]
      guest.isAdmitted = true
      for (const { person } of present) say(socket, { t: 'join', ...person })
      for (const other of [share.host.socket, ...admittedOf(share)]) say(other, { t: 'join', ...guest.person })
    }
  }

  #leave(share: Share, socket: WebSocket): void {
    const guest = share.guests.get(socket)
    if (!guest || this.#shares.get(share.id) !== share) return
    share.guests.delete(socket)
    const { userId, name } = guest.person
    if ([...share.guests.values()].some(({ person }) => person.userId === userId)) return
    // The other guests were never told about somebody who was only waiting.
    for (const other of [share.host.socket, ...(guest.isAdmitted ? admittedOf(share) : [])])
      say(other, { t: 'leave', userId, name })
  }

  #end(share: Share, code: number): void {
    // By the time a socket closes, its share's id may be in use again.
    if (this.#shares.get(share.id) !== share) return
    this.#shares.delete(share.id)
    clearTimeout(share.timer)
    for (const [socket, { isAdmitted }] of share.guests) {
      if (isAdmitted && code === RELAY_CLOSE.ended) say(socket, { t: 'end' })
      socket.close(code)
    }
    share.host.socket.close(code)
  }

  /**
   * Without an address that the person could have verified, but has not: anybody can enter one, and the host decides by
   * it whom to admit.
   */
  #personOf(userId: string): Participant {
    const { database, mailer } = this.#context
    const person = database.get<{ userId: string; name: string; email: string; isVerified: number }>(
      'SELECT id AS userId, name, email, email_verified AS isVerified FROM users WHERE id = ?',
      userId,
    )
    if (!person) refuseClient('UNAUTHORIZED', 'Sign in again')
    const { email, isVerified, ...named } = person
    return isVerified || !mailer.isOn ? { ...named, email } : named
  }
}

const admittedOf = ({ guests }: Share): WebSocket[] =>
  [...guests].filter(([, { isAdmitted }]) => isAdmitted).map(([socket]) => socket)

/**
 * If the host reads too slowly, the guest's messages are held back. Otherwise the host would be disconnected, which
 * ends the session for everybody.
 */
function passToHost({ host }: Share, guest: WebSocket, text: string): void {
  if (host.socket.bufferedAmount <= MAX_BEHIND_BYTES / 2) return host.socket.send(text)
  guest.pause()
  host.socket.send(text, () => guest.resume())
}

const say = (socket: WebSocket, message: RelayMessage): void => pass(JSON.stringify(message), [socket])

function pass(text: string, sockets: Iterable<WebSocket>): void {
  for (const socket of sockets) {
    if (socket.bufferedAmount > MAX_BEHIND_BYTES) socket.terminate()
    else socket.send(text)
  }
}
