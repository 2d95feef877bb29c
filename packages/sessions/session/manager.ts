import { errorWithText } from '#core-model/error-text'
import type { HostStatusCard, Reachability } from '#contract/ipc/views/host-status'
import type { ConnLogEntry, LeftBehind } from '#contract/ipc/views/sessions'
import type { ConnectLink } from '#core-model/connect/connect-input'
import { Emitter } from '#core-model/emitter'
import { CONNECT_TEXT } from '#core-model/connect/connect-text'
import { internalError, VelmarchError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { SessionOpenRequest } from '#core-model/connect/session-request'
import type { LoginShell } from '#core-model/snippets/snippet-template'
import type { RpcErrorData } from '#rpc/types'
import type { KeyInstallation } from '../authorized-keys.ts'
import { toErrorData } from '../connect/errors.ts'
import { ConnectionPool, type PoolConnection } from '../connect/pool.ts'
import type { SessionDeps } from '../connect/ports.ts'
import { ConnectTracker } from '../connect/progress.ts'
import { stillLeads } from '../connect/still-leads.ts'
import { typedTarget } from '../connect/typed-target.ts'
import { ForwardManager, type ForwardOptions } from '../forwards/manager.ts'
import { readHostStatus } from '../probes/host-status.ts'
import { MetricsReader } from '../probes/metrics.ts'
import { OsDetectionService } from '../probes/os-detection.ts'
import { probeReachability } from '../probes/reachability.ts'
import { TransferService } from '../transfers/service.ts'
import { installKeyOnHost, wake, withHostConnection } from './host-ops.ts'
import { assertLocalShellAllowed } from './open-stream.ts'
import { READY_IDLE_MS } from './prompt-watch.ts'
import { type ReconnectOptions, ReconnectPolicy } from '../connect/reconnect.ts'
import type { SessionEvent, SessionInfo } from './records.ts'
import { Session, type SessionContext } from './session.ts'
import { SftpChannels, type SftpOpenOut, type SftpOptions } from '../sftp/channels.ts'
import { StatusTracker } from './status.ts'

const STEADY_DELAY_SEC = 60

const logger = createLogger('session-services:session')

type Off = () => void

export interface SessionManagerOptions {
  reconnect?: ReconnectOptions
  readyIdleMs?: number
  forwards?: ForwardOptions
}

interface UnsentText {
  sessionId: string
  character: string
  charset: string
}

/** The sessions of one profile on one core, and the services that share their connections. */
export class SessionManager {
  readonly connections: ConnectionPool
  readonly forwards: ForwardManager
  readonly transfers: TransferService
  readonly status = new StatusTracker()
  readonly progress: ConnectTracker
  readonly reconnectPolicy: ReconnectPolicy
  readonly osDetect: OsDetectionService
  readonly #deps: SessionDeps
  readonly metrics: MetricsReader
  readonly sftps: SftpChannels
  readonly #context: SessionContext
  readonly #sessions = new Map<string, Session>()
  readonly #firstConnects = new Map<string, Promise<void>>()
  readonly #closing = new Map<string, Promise<void>>()
  readonly #states = new Emitter<[SessionEvent]>(logger.warn, 'state listener threw')
  readonly #cutLines = new Emitter<[sessionId: string, isCut: boolean]>(logger.warn, 'line listener threw')
  readonly #unsent = new Emitter<[UnsentText]>(logger.warn, 'line listener threw')
  readonly #created = new Emitter<[Session]>(logger.warn, 'session listener threw')
  readonly #removed = new Emitter<[sessionId: string]>(logger.warn, 'session listener threw')
  readonly #subscriptions: Off[]
  #isOver = false

  constructor(deps: SessionDeps, { reconnect, readyIdleMs = READY_IDLE_MS, forwards }: SessionManagerOptions = {}) {
    this.#deps = deps
    this.progress = new ConnectTracker(deps.clock)
    this.reconnectPolicy = new ReconnectPolicy({ steadyDelaySec: STEADY_DELAY_SEC, ...reconnect })
    this.connections = new ConnectionPool(deps)
    this.osDetect = new OsDetectionService(deps, this.connections)
    this.metrics = new MetricsReader(this.connections)
    this.sftps = new SftpChannels(deps, this.connections, this.progress, this.osDetect, this.reconnectPolicy)
    this.forwards = new ForwardManager(deps, this.connections, forwards)
    this.transfers = new TransferService(deps, this.sftps)
    this.#context = {
      deps,
      pool: this.connections,
      status: this.status,
      progress: this.progress,
      policy: this.reconnectPolicy,
      readyIdleMs,
      onState: (event) => this.#states.emit(event),
      onCutLine: (sessionId, isCut) => this.#cutLines.emit(sessionId, isCut),
      onUnsent: (sessionId, character, charset) => this.#unsent.emit({ sessionId, character, charset }),
    }
    this.#subscriptions = [
      this.sftps.onChange(() => {
        void this.transfers.sweepUnfinished()
        void this.transfers.resumeCutOff()
      }),
      deps.core.onNotification('telnet.echo', ({ sid, remoteEcho }) => {
        for (const info of this.list()) if (info.sid === sid) this.status.setRemoteEcho(info.sessionId, remoteEcho)
      }),
    ]
  }

  /**
   * Returns immediately; the session connects in the background. With `isShown` false, its shell begins only once the
   * session's `shown` is called: what a host prints first is often a notice, and it is printed for a size.
   */
  start(input: unknown, { isShown = true } = {}): string {
    if (this.#isOver) throw internalError('CLOSED', 'The session services have stopped')
    const request = SessionOpenRequest.parse(input)
    if ('local' in request.target) assertLocalShellAllowed(this.#deps)
    const session = new Session(request, this.#context, isShown)
    const { id } = session
    this.#sessions.set(id, session)
    this.status.track(id)
    this.#created.emit(session)
    const connected = session.start()
    // A failure is reported by the session's state, so nobody has to await this promise.
    connected.catch(() => {})
    this.#firstConnects.set(id, connected)
    return id
  }

  async open(input: unknown): Promise<{ sessionId: string }> {
    const sessionId = this.start(input)
    await this.whenConnected(sessionId)
    return { sessionId }
  }

  /** Settles with the first connect, or when the session is closed before. */
  whenConnected(id: string): Promise<void> {
    return this.#firstConnects.get(id) ?? Promise.reject(sessionNotFound(id))
  }

  /** Closes the session for good. This can take two seconds; further calls return the same promise. */
  close(id: string): Promise<void> {
    const session = this.#sessions.get(id)
    if (session && !this.#closing.has(id)) {
      const { promise, resolve } = Promise.withResolvers<void>()
      this.#closing.set(id, promise)
      resolve(this.#close(session))
    }
    return this.#closing.get(id) ?? Promise.resolve()
  }

  /** Called when the network changes or the device wakes up. What waits to reconnect tries immediately. */
  onNetworkChange(): void {
    this.connections.checkAll()
    this.sftps.retryNow()
    for (const session of this.#sessions.values()) session.retryNow()
  }

  /** Records have moved to another vault, where they have new ids. What is open with them goes on there. */
  follow(newIds: ReadonlyMap<string, string>): void {
    for (const session of this.#sessions.values()) session.follow(newIds)
    for (const service of [this.connections, this.sftps, this.forwards, this.transfers]) service.follow(newIds)
  }

  /** The person has lost the access to a vault. What leads to one of its hosts, or through it, ends. */
  async endVault(vaultId: string): Promise<void> {
    const error = toErrorData(internalError('ACCESS_ENDED', CONNECT_TEXT['reason.ACCESS_ENDED']))
    // While their channels are still open, or they would wait for these to return.
    await this.transfers.endVault(vaultId, error)
    const ended = [...this.#sessions.values()].filter((session) => session.isIn(vaultId)).map((each) => each.end(error))
    await Promise.all([...ended, this.forwards.stopDeleted(), this.connections.closeVault(vaultId)])
  }

  /** Ends every transfer, session, forward and connection. Call this before `dispose` if the core keeps running. */
  async closeAll(): Promise<void> {
    this.#isOver = true
    this.sftps.dispose()
    const closed = [...this.#sessions.keys()].map((id) => this.close(id))
    // While their channels are still open.
    await this.transfers.suspend()
    // In parallel, because a forward that is starting stops only when its connect is cancelled.
    await Promise.all([...closed, this.forwards.stopAll(), this.connections.closeAll()])
  }

  /**
   * Called when the core has crashed. Whoever follows sessions, forwards, files or transfers hears how they have ended.
   * Returns the events about transfers that the core would have sent.
   */
  failAll(error: RpcErrorData): ReturnType<TransferService['failAll']> {
    this.#isOver = true
    for (const session of this.#sessions.values()) session.fail(error)
    this.forwards.failAll(error)
    this.sftps.failAll()
    return this.transfers.failAll(error)
  }

  /** Stops all work without emitting events or closing anything. */
  async dispose(): Promise<void> {
    this.#isOver = true
    for (const session of this.#sessions.values()) {
      session.dispose()
      session.endHooks()
    }
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    this.forwards.dispose()
    this.sftps.dispose()
    const saved = this.transfers.dispose()
    this.connections.dispose()
    await saved
  }

  list(): SessionInfo[] {
    return [...this.#sessions.values()].map((session) => session.info())
  }

  /** Throws for a session that has been closed. */
  session(id: string): Session {
    const session = this.#sessions.get(id)
    if (!session) throw sessionNotFound(id)
    return session
  }

  /** For whoever may come late: undefined for a session that has been closed. */
  find(id: string): Session | undefined {
    return this.#sessions.get(id)
  }

  /** Also finds sessions that are still logging in. */
  sessionOfConn(connId: string): string | undefined {
    return this.#sessions.values().find(({ connIds }) => connIds.has(connId))?.id
  }

  /** The log of a session, or of the file pane that connects under this id. */
  connectionLog(id: string): ConnLogEntry[] {
    return this.connections.connectionLog(this.#sessions.get(id)?.connIds ?? this.sftps.connIdsOf(id))
  }

  async loginShellForHost(hostId: string): Promise<LoginShell> {
    return this.osDetect.loginShell(await this.connections.forHost(hostId))
  }

  /**
   * For what the person types; text that is typed for the person goes through `Session.type`. `sourceId`: the one of
   * several sessions in which the person types; it comes last, and the others only get lines that they have from the
   * beginning.
   */
  write(sessionIds: readonly string[], text: string, sourceId = ''): void {
    const source = this.#sessions.get(sourceId)
    const isShared = sessionIds.length > 1 || source !== undefined
    for (const id of sessionIds)
      this.find(id)?.keyboard.write(text, { isShared, source: id === sourceId ? undefined : source?.keyboard })
  }

  onState(listener: (event: SessionEvent) => void): Off {
    return this.#states.on(listener)
  }

  /** Called when keys of a session begin to be dropped because the line's beginning was lost, and when that ends. */
  onCutLine(listener: (sessionId: string, isCut: boolean) => void): Off {
    return this.#cutLines.on(listener)
  }

  /** Called when a key or paste was not sent, because the host's charset lacks the character. */
  onUnsent(listener: (text: UnsentText) => void): Off {
    return this.#unsent.on(listener)
  }

  /** Called within `start`, before the session connects. */
  onSession(listener: (session: Session) => void): Off {
    return this.#created.on(listener)
  }

  onSessionRemoved(listener: (id: string) => void): Off {
    return this.#removed.on(listener)
  }

  /** Uses the session's own connection, without another login. */
  async openSftp(id: string, options: Omit<SftpOptions, 'progressId'> = {}): Promise<SftpOpenOut> {
    const { connection } = this.session(id)
    if (!connection) throw internalError('NOT_CONNECTED', 'Session has no live SSH connection')
    return this.sftps.openOn(connection, options)
  }

  /** Cancels the connect of a file pane. To cancel that of a session, close the session. */
  cancelConnect(progressId: string): void {
    if (!this.#sessions.has(progressId)) this.sftps.cancelConnect(progressId)
  }

  async leftBehind(): Promise<LeftBehind> {
    const connIds = new Set<string | null>()
    for (const { connId, hostId, built } of this.connections.list())
      if ((await stillLeads(this.#deps, hostId, built)) === false) connIds.add(connId)
    return {
      sessionIds: this.list().flatMap(({ connId, sessionId }) => (connIds.has(connId) ? sessionId : [])),
      sftpIds: this.sftps.list().flatMap(({ connId, sftpId }) => (connIds.has(connId) ? sftpId : [])),
    }
  }

  withHostConnection<Value>(hostId: string, work: (connId: string) => Promise<Value>): Promise<Value> {
    return withHostConnection(this.connections, hostId, ({ connId }) => work(connId))
  }

  /** Opens a connection for this only if `connect` is set. */
  async hostStatus(
    hostId: string,
    { connect, signal }: { connect?: boolean; signal?: AbortSignal } = {},
  ): Promise<HostStatusCard> {
    const pool = this.connections
    const read = (connection: PoolConnection) => readHostStatus(pool, connection, this.#deps.clock, signal)
    if (connect) return withHostConnection(pool, hostId, read, { signal })
    const live = await pool.forHost(hostId)
    return live ? read(live) : { state: 'not-connected' }
  }

  async reachability(hostId: string): Promise<Reachability> {
    const target = await this.connections.resolve({ hostId })
    return probeReachability(this.#deps.core, target, await this.#deps.linkedConnect(hostId))
  }

  targetOf(typed: ConnectLink): ReturnType<typeof typedTarget> {
    return typedTarget(this.#deps, typed)
  }

  installKeyOnHost(hostId: string, publicKey: string, jobId?: string): Promise<KeyInstallation> {
    return installKeyOnHost(this.#deps, this.connections, hostId, publicKey, jobId)
  }

  wake(hostId: string): Promise<void> {
    return wake(this.#deps, this.connections, hostId)
  }

  async #close(session: Session): Promise<void> {
    const { id } = session
    await session.close()
    for (const byId of [this.#sessions, this.#firstConnects, this.#closing]) byId.delete(id)
    this.progress.forget(id)
    this.status.untrack(id)
    session.hooks.removed.emit()
    this.#removed.emit(id)
    session.endHooks()
  }
}

function sessionNotFound(sessionId: string): VelmarchError {
  return errorWithText('NOT_FOUND_record', { id: sessionId })
}
