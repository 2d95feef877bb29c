/*
 * Runs terminal sessions from the request to their end. `start` registers a session and connects
 * it in the background: a local target gets a pty, a quick SSH target first a connection and then
 * a shell on it. Output goes from the stream to the data listeners, and input reaches the stream
 * only while the session is "ready". A session ends by `close`, by the exit of its stream or by a
 * failure to connect; all three release the connection and report through `#end`, which lets only
 * the first end count.
 */
import { VelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { SessionOpenRequest } from '#core-model/session-request'
import type { CoreClient } from '#rpc/client'
import { RpcError } from '#rpc/errors'
import type { StreamState } from '#rpc/stream'
import type { ExitInfo, RpcErrorData } from '#rpc/types'
import { type Connector, connectSpecOf } from './connector.ts'
import { Listeners } from './listeners.ts'

/** "ready" says that a stream is open and attached, not that a shell has shown its prompt. */
export type SessionState = 'connecting' | 'authenticating' | 'ready' | 'reconnecting' | 'closed' | 'error'

export interface SessionEvent {
  sessionId: string
  state: SessionState
  error?: RpcErrorData
  endedAt?: number
  exitCode?: number
}

/**
 * `connId` is set only while the session has a connection to give back, and `stream` only once one
 * is attached. `abort` fires in `close` and tells the steps still running that the session is
 * gone.
 */
interface Session {
  id: string
  request: SessionOpenRequest
  cols: number
  rows: number
  state: SessionState
  abort: AbortController
  connId?: string
  stream?: StreamState
}

/** Turns requests for a terminal into sessions on the core, and carries their input and output. */
export class SessionManager {
  readonly #core: CoreClient
  readonly #connector: Connector
  readonly #sessions = new Map<string, Session>()
  readonly #data = new Listeners<[Uint8Array], void | Promise<unknown>>()
  readonly #closed = new Listeners<[RpcErrorData | undefined]>()
  readonly #stateListeners = new Set<(event: SessionEvent) => void>()
  readonly #sessionListeners = new Set<(sessionId: string) => void>()

  constructor(core: CoreClient, connector: Connector) {
    this.#core = core
    this.#connector = connector
  }

  /** Answers at once; the session connects in the background. */
  start(input: unknown): string {
    const request = SessionOpenRequest.parse(input)
    const { cols, rows } = request
    const session: Session = {
      id: `sess_${newId()}`,
      request,
      cols,
      rows,
      state: 'connecting',
      abort: new AbortController(),
    }
    this.#sessions.set(session.id, session)
    // Listeners hear of the session before it connects, so they can subscribe in time for its
    // first output. `#connect` runs at once up to its first wait, so the first "connecting" event
    // also comes before `start` returns.
    for (const listener of [...this.#sessionListeners]) listener(session.id)
    void this.#connect(session)
    return session.id
  }

  write(sessionIds: string[], text: string): void {
    for (const id of sessionIds) this.#readyStream(id)?.write(text)
  }

  writeBytes(id: string, bytes: Uint8Array): void {
    this.#readyStream(id)?.write(bytes)
  }

  async resize(id: string, cols: number, rows: number): Promise<void> {
    const session = this.#sessions.get(id)
    if (!session) return
    session.cols = cols
    session.rows = rows
    await this.#readyStream(id)?.resize(cols, rows)
  }

  async close(id: string): Promise<void> {
    const session = this.#sessions.get(id)
    if (!session) return
    // Removed first, so that a second `close` does nothing and `#onExit`, which the closing stream
    // may set off, leaves the report to this method. The listeners are dropped last, because
    // `#end` still calls those for the end.
    this.#sessions.delete(id)
    session.abort.abort()
    await session.stream?.close()
    await this.#release(session)
    this.#end(session, 'closed')
    this.#data.drop(id)
    this.#closed.drop(id)
  }

  async dispose(): Promise<void> {
    await Promise.all([...this.#sessions.keys()].map((id) => this.close(id)))
  }

  /** A returned promise holds back the acknowledgement of the chunk to the core until it settles. */
  onData(id: string, listener: (data: Uint8Array) => void | Promise<unknown>): () => void {
    return this.#data.add(id, listener)
  }

  /**
   * Called for both kinds of end, after the state listeners. The error is undefined if the session
   * ended as "closed".
   */
  onClosed(id: string, listener: (error: RpcErrorData | undefined) => void): () => void {
    return this.#closed.add(id, listener)
  }

  onState(listener: (event: SessionEvent) => void): () => void {
    this.#stateListeners.add(listener)
    return () => this.#stateListeners.delete(listener)
  }

  /** Called inside `start`, before any output. */
  onSession(listener: (sessionId: string) => void): () => void {
    this.#sessionListeners.add(listener)
    return () => this.#sessionListeners.delete(listener)
  }

  async #connect(session: Session): Promise<void> {
    this.#setState(session, 'connecting')
    try {
      const sid = await this.#openStream(session)
      const stream = this.#core.stream(sid)
      // `close` may have run while the stream was being opened and found none to close, so it is
      // closed here and the session never becomes "ready".
      if (session.abort.signal.aborted) {
        await stream.close()
        return
      }
      session.stream = stream
      stream.onData((data) => this.#deliver(session.id, data))
      // Even if the shell has already exited, this callback runs after the "ready" event below,
      // since promise callbacks wait for the current code to finish.
      void stream.exited.then((info) => this.#onExit(session, info))
      this.#setState(session, 'ready')
    } catch (error) {
      // If the connection opened but the shell did not, nothing else would close the connection.
      // After an abort, `close` reports the end itself, so no "error" is sent.
      await this.#release(session)
      if (!session.abort.signal.aborted) this.#end(session, 'error', { error: errorData(error) })
    }
  }

  async #openStream(session: Session): Promise<string> {
    const { target, protocol } = session.request
    const { signal } = session.abort
    const size = { cols: session.cols, rows: session.rows, termType: 'xterm-256color' }
    if ('local' in target) return (await this.#core.request('pty.open', { ...size, ...target.local }, { signal })).sid
    if (!('quick' in target) || protocol !== 'ssh')
      throw new VelmarchError('NOT_AVAILABLE', `A ${protocol} session to this target is not available`)
    // Stored before the shell is requested, so that a failure there still finds the connection to
    // release.
    session.connId = await this.#connector.open(session.id, connectSpecOf(target.quick), signal, () =>
      this.#setState(session, 'authenticating'),
    )
    return (await this.#core.request('shell.open', { ...size, connId: session.connId }, { signal })).sid
  }

  #deliver(id: string, data: Uint8Array): void | Promise<unknown> {
    const results = this.#data.call(id, data)
    // A single listener's result is passed on as it is, so one that returns nothing delays
    // nothing. With several, all are waited for, and one that rejects does not cut the wait for
    // the others short.
    return results.length === 1 ? results[0] : Promise.allSettled(results.map((result) => Promise.resolve(result)))
  }

  async #onExit(session: Session, { reason, error, exitCode }: ExitInfo): Promise<void> {
    await this.#release(session)
    if (!this.#sessions.has(session.id)) return
    // Compared with undefined, so that exit code 0 is reported too.
    const code = exitCode === undefined ? {} : { exitCode }
    if (reason === 'exited' || reason === 'closed') return this.#end(session, 'closed', code)
    const lost = new RpcError('CONNECTION_LOST', `Session ended (${reason})`).toData()
    this.#end(session, 'error', { ...code, error: error ?? lost })
  }

  async #release(session: Session): Promise<void> {
    const { connId } = session
    // Forgotten before the wait: `close` and `#onExit` can overlap, and the second to come finds
    // no id and closes nothing.
    delete session.connId
    if (connId) await this.#connector.close(connId)
  }

  #end(session: Session, state: 'closed' | 'error', facts: { error?: RpcErrorData; exitCode?: number } = {}): void {
    if (session.state === 'closed' || session.state === 'error') return
    this.#setState(session, state, { ...facts, endedAt: Date.now() })
    this.#closed.call(session.id, facts.error)
  }

  #setState(session: Session, state: SessionState, facts: Partial<SessionEvent> = {}): void {
    // Set before the listeners are called, so that one told of "ready" can write at once.
    session.state = state
    for (const listener of [...this.#stateListeners]) listener({ sessionId: session.id, state, ...facts })
  }

  #readyStream(id: string): StreamState | undefined {
    const session = this.#sessions.get(id)
    return session?.state === 'ready' ? session.stream : undefined
  }
}

/**
 * Keeps the code of a known error, such as NOT_AVAILABLE for an unsupported target; others become
 * INTERNAL with their message.
 */
const errorData = (error: unknown): RpcErrorData =>
  (error instanceof RpcError
    ? error
    : new RpcError(error instanceof VelmarchError ? error.code : 'INTERNAL', String((error as Error).message))
  ).toData()
