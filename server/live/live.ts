import type { WebSocket } from 'ws'
import type { WsMessage } from '#contract/api/realtime'
import type { SessionEnd } from '../refusal.ts'

/** The account and device that a socket belongs to. */
export interface Peer {
  userId: string
  deviceId: string
}
interface Connection extends Peer {
  socket: WebSocket
  /** Whether the socket receives the server's notifications. */
  isNotified: boolean
  isAlive: boolean
}

/** Proxies and routers close an idle connection after a minute or more. */
const PING_EVERY_MS = 30_000
/** The close code for a socket whose session has ended. */
const POLICY_VIOLATION = 1008

/** All open sockets, by account. */
export class OpenSockets {
  readonly #connections = new Map<string, Set<Connection>>()

  /** Tracks a socket until it closes. */
  add(socket: WebSocket, { userId, deviceId }: Peer, isNotified: boolean): void {
    const connection = { socket, userId, deviceId, isNotified, isAlive: true }
    const own = this.#connections.get(userId) ?? new Set()
    this.#connections.set(userId, own.add(connection))
    // Each at its own time: thousands of pings in one turn would hold up everybody.
    const pings = setInterval(() => ping(connection), PING_EVERY_MS).unref()
    socket.on('pong', () => (connection.isAlive = true))
    // "close" follows.
    socket.on('error', () => {})
    socket.on('close', () => {
      clearInterval(pings)
      own.delete(connection)
      if (own.size === 0 && this.#connections.get(userId) === own) this.#connections.delete(userId)
    })
  }

  /** Notifies all devices of these accounts, except the one that caused the message. */
  tell(userIds: Iterable<string>, message: WsMessage, cause?: Peer): void {
    const text = JSON.stringify(message)
    for (const userId of userIds)
      for (const { socket, isNotified, deviceId } of this.#connections.get(userId) ?? [])
        if (isNotified && !(cause?.userId === userId && cause.deviceId === deviceId)) socket.send(text)
  }

  /** Closes a device's sockets because its session has ended. */
  end(userId: string, deviceId: string, why: SessionEnd | 'SIGNED_OUT'): void {
    for (const connection of this.#connections.get(userId) ?? []) {
      if (connection.deviceId !== deviceId) continue
      const message: WsMessage = { type: 'device-revoked' }
      if (why === 'DEVICE_REVOKED' && connection.isNotified) connection.socket.send(JSON.stringify(message))
      connection.socket.close(POLICY_VIOLATION, why)
    }
  }

  /** Waits until all sockets have closed, since their "close" listeners may still use the database. */
  async close(): Promise<void> {
    const sockets = [...this.#connections.values()].flatMap((own) => [...own].map(({ socket }) => socket))
    await Promise.all(
      sockets.map((socket) => {
        const closed = new Promise((resolve) => socket.on('close', resolve))
        socket.terminate()
        return closed
      }),
    )
  }
}

function ping(connection: Connection): void {
  if (!connection.isAlive) return connection.socket.terminate()
  connection.isAlive = false
  connection.socket.ping()
}
