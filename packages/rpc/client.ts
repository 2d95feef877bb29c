/*
 * Offers typed requests, notifications and streams over one JSON-RPC peer. Requests go straight to
 * the peer, while incoming `stream.data` and `stream.exit` notifications are routed by stream id
 * to the `StreamState` objects in one shared map. A stream enters the map when its id is first
 * looked up and is dropped a minute after it ends. When the peer closes, the streams still in the
 * map are ended with an error, and one first looked up later ends at once with the same error.
 */
import { RpcError } from './errors.ts'
import {
  type CoreNotification,
  type Params,
  REQUEST_METHODS,
  type RequestMethod,
  type Result,
  type ReverseMethod,
} from './methods.ts'
import {
  JsonRpcPeer,
  type LineTransport,
  type PeerOptions,
  type ProtocolErrorRecord,
  type RequestHandler,
  type RequestOptions,
} from './peer.ts'
import { StreamState } from './stream.ts'
import { type ExitInfo, PROTOCOL_VERSION } from './types.ts'

/** How long an ended stream can still be looked up. */
const ENDED_STREAM_MS = 60_000

type Methods = {
  [Method in RequestMethod]: (params: Params<Method>, options?: RequestOptions) => Promise<Result<Method>>
}

/** The main process's client for the running core. */
export class CoreClient {
  readonly peer: JsonRpcPeer
  readonly clientName: string | undefined
  readonly methods: Methods
  readonly #streams = new Map<string, StreamState>()
  #closingExit: ExitInfo | undefined

  constructor(transport: LineTransport, { clientName, ...options }: PeerOptions & { clientName?: string } = {}) {
    this.clientName = clientName
    this.peer = new JsonRpcPeer(transport, options)
    const byName = REQUEST_METHODS.map((method) => [
      method,
      (params: Params<typeof method>, opts?: RequestOptions) => this.request(method, params, opts),
    ])
    // The cast is unchecked: a method that `REQUEST_METHODS` does not list has no function here at
    // run time, whatever the type says.
    this.methods = Object.fromEntries(byName) as Methods
    this.peer.onNotification('stream.data', ({ sid, data }) => this.stream(sid).receive(data))
    this.peer.onNotification('stream.exit', ({ sid, info }) => this.#endStream(this.stream(sid), info))
    this.peer.onClose((error) => this.#endStreams(error))
  }

  async hello(client = this.clientName ?? 'velmarch'): Promise<Result<'core.hello'>> {
    const greeting = await this.request('core.hello', { protocolVersion: PROTOCOL_VERSION, client })
    // Widened because the value comes from another process, so its declared type proves nothing.
    // Only an equal version passes: a newer core is refused just like an older one.
    const version: unknown = greeting.protocolVersion
    if (version !== PROTOCOL_VERSION) {
      throw new RpcError('PROTOCOL', `core speaks protocol ${String(version)}, client needs ${PROTOCOL_VERSION}`)
    }
    return greeting
  }

  request<Method extends RequestMethod>(
    method: Method,
    params: Params<Method>,
    options?: RequestOptions,
  ): Promise<Result<Method>> {
    return this.peer.request(method, params, options)
  }

  notify<Method extends string>(method: Method, params: Params<Method>): void {
    this.peer.notify(method, params)
  }

  onNotification<Method extends CoreNotification>(
    method: Method,
    callback: (params: Params<Method>) => void,
  ): () => void {
    return this.peer.onNotification(method, callback)
  }

  setReverseHandler<Method extends ReverseMethod>(method: Method, handler?: NoInfer<RequestHandler<Method>>): void {
    this.peer.setRequestHandler(method, handler)
  }

  /**
   * Output may arrive before the response that contains the stream's id, so whichever comes first creates the stream.
   */
  stream(sid: string): StreamState {
    const known = this.#streams.get(sid)
    if (known) return known
    const stream = new StreamState(sid, this.peer)
    this.#streams.set(sid, stream)
    // After the close no exit notification can arrive, so a stream first looked up now would
    // otherwise never end.
    if (this.#closingExit) this.#endStream(stream, this.#closingExit)
    return stream
  }

  onClose(callback: (error?: Error) => void): () => void {
    return this.peer.onClose(callback)
  }

  recentProtocolErrors(): ProtocolErrorRecord[] {
    return this.peer.recentProtocolErrors()
  }

  close(): void {
    this.peer.close()
  }

  #endStream(stream: StreamState, info: ExitInfo): void {
    // On close this also runs for streams that ended less than a minute ago. A false result from
    // `end` keeps them from getting a second timer.
    if (!stream.end(info)) return
    const drop = (): void => {
      // Compares the object and not just the id, so that a timer cannot remove another stream that
      // has taken the same id.
      if (this.#streams.get(stream.sid) === stream) this.#streams.delete(stream.sid)
    }
    // Without `unref`, the timer would keep the process running for up to a minute after its work
    // is done.
    setTimeout(drop, ENDED_STREAM_MS).unref()
  }

  #endStreams(error?: Error): void {
    const why = new RpcError('INTERNAL', error ? `core closed: ${error.message}` : 'core closed')
    // Set before the loop, so that a stream created while the others are being ended is ended too.
    this.#closingExit = { reason: 'error', error: why.toData() }
    for (const stream of this.#streams.values()) this.#endStream(stream, this.#closingExit)
  }
}
