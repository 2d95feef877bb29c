import { newId } from '#core-model/ids'
import { RpcError } from '#rpc/errors'
import type { Result } from '#rpc/methods'
import type { JsonRpcPeer } from '#rpc/peer'
import type { RpcErrorData } from '#rpc/types'
import type { Area } from '../area.ts'
import { lostError, type SshFailure } from '../connect-errors.ts'
import { isReplaced, type OwnAddress, ownAddressOf } from '../sockets/own-address.ts'
import { connect } from './connect.ts'
import type { Hop } from './hop.ts'
import {
  type Client,
  hasOpenChannels,
  isConnected,
  negotiatedOf,
  openSession,
  serverVersionOf,
  socketOf,
} from './ssh2.ts'

/** A server that is gone does not confirm the end of the connection. */
const CLOSE_MS = 2000

export interface Connection {
  readonly connId: string
  readonly hops: readonly Hop[]
  /** The client of the last hop, the destination. */
  readonly client: Client
  readonly ownAddress?: OwnAddress | undefined
  /** Why the connection broke. Set before its channels end. */
  lost?: RpcErrorData
  /** What the destination has said before the login. Its first terminal shows it. */
  banner?: string
  /** When a terminal on it last got input. */
  typedAt?: number
}

/** The error of what ran over a connection and has ended, with it or alone. */
export function endError({ lost, hops }: Connection, message: string): RpcError {
  return lost ? RpcError.fromData(lost) : lostError(hops.at(-1)!.label, { message, level: 'client-socket' })
}

export class Connections {
  readonly #app: JsonRpcPeer
  readonly #open = new Map<string, Connection>()

  constructor(app: JsonRpcPeer) {
    this.#app = app
  }

  get(connId: string): Connection {
    const connection = this.#open.get(connId)
    if (!connection) throw new RpcError('NOT_FOUND', 'The connection is closed')
    return connection
  }

  readonly capabilities = ['agent', 'pqc'] as const

  readonly methods: Area['methods'] = {
    'conn.open': async ({ connId = newId(), ...spec }, { signal }) => {
      try {
        const hops = await connect(this.#app, connId, spec, signal)
        const { client, banner } = hops.at(-1)!
        const connection = { connId, hops, client, banner, ownAddress: ownAddressOf(socketOf(hops[0]!.client)) }
        this.#keep(connection)
        return describe(connection)
      } catch (error) {
        this.#app.notify('conn.state', { connId, state: 'closed' })
        throw error
      }
    },
    'conn.close': ({ connId, force = false }) => {
      const connection = this.get(connId)
      if (!force && hasOpenChannels(connection.client)) {
        throw new RpcError('IN_USE', 'Channels are open on the connection')
      }
      this.#close(connection, force)
    },
    'conn.check': () => {
      for (const { hops, ownAddress } of this.#open.values())
        if (ownAddress && isReplaced(ownAddress))
          socketOf(hops[0]!.client).destroy(new Error('This computer has moved to another network'))
    },
    'conn.probe': async ({ connId }) => {
      const { client } = this.get(connId)
      try {
        const channel = await openSession(client)
        channel.close()
        return { secondChannel: true }
      } catch {
        // Most likely the server's limit on sessions, which is what this probe is for.
        return { secondChannel: false }
      }
    },
  }

  dispose(): void {
    for (const connection of this.#open.values()) this.#close(connection, true)
  }

  #keep(connection: Connection): void {
    const { connId, hops, client } = connection
    this.#open.set(connId, connection)
    // The first error is the cause: after a server's disconnect message, a connection reset follows.
    let cause: SshFailure | undefined
    for (const hop of hops) hop.client.on('error', (error: SshFailure) => (cause ??= error))
    client.on('close', () => {
      // What was reached through it ends with a jump host.
      const { label } = hops.find((hop) => !isConnected(hop.client)) ?? hops.at(-1)!
      for (const hop of hops) socketOf(hop.client).destroy()
      const lost = lostError(label, cause ?? { message: 'The connection ended', level: 'client-socket' })
      if (this.#open.delete(connId)) connection.lost = lost.toData()
      this.#app.notify('conn.state', { connId, state: 'closed', ...(connection.lost && { error: connection.lost }) })
    })
    this.#app.notify('conn.state', { connId, state: 'ready' })
  }

  #close({ connId, hops, client }: Connection, isForced: boolean): void {
    this.#open.delete(connId)
    client.end()
    const destroy = (): void => hops.forEach((hop) => socketOf(hop.client).destroy())
    if (isForced) return destroy()
    const timer = setTimeout(destroy, CLOSE_MS)
    client.once('close', () => clearTimeout(timer))
  }
}

function describe({ connId, hops, client }: Connection): Result<'conn.open'> {
  const negotiated = negotiatedOf(client)
  return {
    connId,
    serverVersion: serverVersionOf(client),
    hops: hops.map(({ label, hostKeyFingerprint, login }) => ({
      label,
      hostKeyFingerprint,
      ...(login.current && { auth: login.current.method }),
      ...(login.savedPassword && { savedPassword: true }),
    })),
    negotiated: {
      kex: negotiated.kex,
      cipher: negotiated.cs.cipher,
      // Some ciphers include authentication, and have no separate MAC.
      mac: negotiated.cs.mac || negotiated.cs.cipher,
      hostKey: negotiated.serverHostKey,
    },
  }
}
