/*
 * Runs port forwards over SSH connections and reports their state to the app. `fwd.start` makes a
 * `RunningForward` listen, locally or on the host depending on the rule's type, and the forward
 * passes itself to the listener as its context. Sockets arrive through `keep` and failures to
 * reach a destination through `onUnreached`; both merely schedule a `fwd.state` notice. One abort
 * signal carries the end to the listener, to tunnels being opened and to the map of running
 * forwards.
 */
import { setMaxListeners } from 'node:events'
import type { Socket } from 'node:net'
import { newId } from '#core-model/ids'
import { RpcError, toRpcError } from '#rpc/errors'
import type { JsonRpcPeer } from '#rpc/peer'
import type { Endpoint, ForwardRule } from '#rpc/types'
import { orAbort } from '../abort.ts'
import type { Area } from '../area.ts'
import { type Connection, type Connections, endError } from '../ssh/connections.ts'
import { openTunnel } from '../ssh/route.ts'
import { type ListenerContext, listenLocally, listenOnHost } from './listeners.ts'
import { serveSocks } from './socks.ts'

/** A browser opens dozens of connections at once, and each report goes to every window. */
const COUNT_MS = 100

export function forwards(app: JsonRpcPeer, connections: Connections): Area {
  const running = new Map<string, RunningForward>()
  return {
    capabilities: ['forward'],
    methods: {
      async 'fwd.start'({ connId, rule }, { signal }) {
        const forward = new RunningForward(app, connections.get(connId))
        await forward.start(rule, signal)
        const { fwdId } = forward
        running.set(fwdId, forward)
        forward.signal.addEventListener('abort', () => running.delete(fwdId))
        return { fwdId, boundPort: rule.bindPort }
      },
      'fwd.stop'({ fwdId }) {
        const forward = running.get(fwdId)
        if (!forward) throw new RpcError('NOT_FOUND', 'The forward has ended')
        forward.end()
      },
    },
  }
}

class RunningForward implements ListenerContext {
  readonly fwdId = newId()
  readonly #ended = new AbortController()
  readonly signal = this.#ended.signal
  readonly #app: JsonRpcPeer
  readonly #connection: Connection
  readonly #sockets = new Set<Socket>()
  #isActive = false
  #countTimer: NodeJS.Timeout | undefined
  /** Why the destination could not be reached since the last report. */
  #failure: RpcError | undefined

  constructor(app: JsonRpcPeer, connection: Connection) {
    this.#app = app
    this.#connection = connection
    // Every connection that is being opened adds a listener.
    setMaxListeners(0, this.signal)
    connection.client.once('close', this.#onConnectionEnd)
  }

  async start(rule: ForwardRule, signal: AbortSignal): Promise<void> {
    try {
      await orAbort(this.#listen(rule), signal)
      // `listenOnHost` resolves even if the connection closed meanwhile, so without this check an
      // ended forward would become active.
      this.signal.throwIfAborted()
    } catch (error) {
      // Closes the sockets accepted so far. No notice goes out, since `#isActive` is still false;
      // the caller learns of the failure from the rejection.
      this.end()
      throw error
    }
    this.#isActive = true
    this.#count()
  }

  /**
   * An arrow function, because the listeners take it out of the context and call it without
   * `this`.
   */
  readonly keep = (socket: Socket): void => {
    this.#sockets.add(socket)
    // "close" follows and ends both sides.
    socket.on('error', () => {})
    socket.on('close', () => this.#sockets.delete(socket) && this.#recount())
    this.#recount()
  }

  readonly onUnreached = (error: unknown): void => {
    this.#failure = toRpcError(error)
    this.#recount()
  }

  /**
   * The first call after a successful start clears `#isActive`, so a second one sends no further
   * notice.
   */
  end(error?: RpcError): void {
    this.#ended.abort(error)
    this.#connection.client.off('close', this.#onConnectionEnd)
    for (const socket of this.#sockets) socket.destroy()
    if (!this.#isActive) return
    this.#isActive = false
    const { fwdId } = this
    this.#app.notify('fwd.state', {
      fwdId,
      state: error ? 'error' : 'stopped',
      error: error?.toData(),
      activeConnections: 0,
    })
  }

  #listen({ type, bindAddress, bindPort, destHost, destPort }: ForwardRule): Promise<void> {
    const { client } = this.#connection
    // Listens on all interfaces only if the address says so explicitly.
    const address = { host: bindAddress.trim() || '127.0.0.1', port: bindPort }
    const tunnelTo = (endpoint: Endpoint): ReturnType<typeof openTunnel> => openTunnel(client, endpoint, this.signal)
    // Each caller names its own destination here, so `serveSocks` reports a failure to that caller
    // and `onUnreached` is not involved.
    if (type === 'dynamic') return listenLocally(address, (caller) => serveSocks(caller, tunnelTo), this)
    if (!destHost || !destPort) {
      throw new RpcError('INVALID_PARAMS', 'The forward has no destination', {
        field: destHost ? 'destPort' : 'destHost',
      })
    }
    const destination = { host: destHost, port: destPort }
    if (type === 'remote') return listenOnHost(client, address, destination, this)
    const reach = (): ReturnType<typeof openTunnel> => {
      const opening = tunnelTo(destination)
      // Branches off only to report the failure. The returned promise still rejects, which makes
      // `listenLocally` close the caller.
      opening.catch(this.onUnreached)
      return opening
    }
    return listenLocally(address, reach, this)
  }

  #recount(): void {
    // A timer that is already running is kept, so 30 sockets opening within its 100 ms lead to one
    // notice instead of 30.
    void (this.#countTimer ??= setTimeout(() => this.#count(), COUNT_MS))
  }

  #count(): void {
    this.#countTimer = undefined
    // The timer can outlive the forward, and a late "active" would then follow the final notice.
    if (!this.#isActive) return
    const error = this.#failure?.toData()
    // A failure is reported once; the next notice has no error unless another attempt fails.
    this.#failure = undefined
    this.#app.notify('fwd.state', {
      fwdId: this.fwdId,
      state: 'active',
      ...(error && { error }),
      activeConnections: this.#sockets.size,
    })
  }

  readonly #onConnectionEnd = (): void => this.end(endError(this.#connection, 'The connection was closed'))
}
