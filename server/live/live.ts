import type { WebSocket } from 'ws'
import type { WsMessage } from '#contract/api/realtime'
import type { SessionEnd } from '../refusal.ts'

/** Whose socket it is. */
export interface Peer {
  userId: string
  deviceId: string
}
interface Connection extends Peer {
  socket: WebSocket
  /** Takes what the server says unasked. */
  hears: boolean
  isAlive: boolean
}

/** Whatever stands between a client and the server cuts a silent line after a minute or more. */
const PING_EVERY_MS = 30_000
/** Of a socket whose session has ended. */
const POLICY_VIOLATION = 1008

/** All open sockets, by their account. */
export class Live {
  readonly #connections = new Map<string, Set<Connection>>()
  readonly #pings = setInterval(() => this.#ping(), PING_EVERY_MS).unref()

  /** Keeps a socket until it closes. */
  add(socket: WebSocket, { userId, deviceId }: Peer, hears: boolean): void {
    const connection = { socket, userId, deviceId, hears, isAlive: true }
    const own = this.#connections.get(userId) ?? new Set()
    this.#connections.set(userId, own.add(connection))
    socket.on('pong', () => (connection.isAlive = true))
    // The close that follows is what counts.
    socket.on('error', () => {})
    socket.on('close', () => {
      own.delete(connection)
      if (own.size === 0 && this.#connections.get(userId) === own) this.#connections.delete(userId)
    })
  }

  /** Tells all devices of these accounts, but for the one that caused it. */
  tell(userIds: Iterable<string>, message: WsMessage, cause?: Peer): void {
    const text = JSON.stringify(message)
    for (const userId of userIds)
      for (const { socket, hears, deviceId } of this.#connections.get(userId) ?? [])
        if (hears && !(cause?.userId === userId && cause.deviceId === deviceId)) socket.send(text)
  }

  /** The session of a device has ended, and its sockets end with it. */
  end(userId: string, deviceId: string, why: SessionEnd | 'SIGNED_OUT'): void {
    for (const connection of this.#connections.get(userId) ?? []) {
      if (connection.deviceId !== deviceId) continue
      const message: WsMessage = { type: 'device-revoked' }
      if (why === 'DEVICE_REVOKED' && connection.hears) connection.socket.send(JSON.stringify(message))
      connection.socket.close(POLICY_VIOLATION, why)
    }
  }

  /** Ends when all have closed: whoever hears of that may still ask the database. */
  async close(): Promise<void> {
    clearInterval(this.#pings)
    const sockets = [...this.#connections.values()].flatMap((own) => [...own].map(({ socket }) => socket))
    await Promise.all(
      sockets.map((socket) => {
        const closed = new Promise((resolve) => socket.on('close', resolve))
        socket.terminate()
        return closed
      }),
    )
  }

  #ping(): void {
    for (const connections of this.#connections.values())
      for (const connection of connections) {
        if (!connection.isAlive) connection.socket.terminate()
        connection.isAlive = false
        connection.socket.ping()
      }
  }
}
