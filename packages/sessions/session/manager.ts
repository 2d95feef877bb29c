import type { HostStatusCard, MetricsSample, Reachability } from '#contract/ipc/views/host-status'
import type { ConnLogEntry, LeftBehind } from '#contract/ipc/views/sessions'
import { Emitter } from '#core-model/emitter'
import { VelmarchError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { SessionOpenRequest } from '#core-model/connect/session-request'
import type { LoginShell } from '#core-model/snippets/snippet-template'
import type { TypingProblem } from '#core-model/terminal/prompt'
import type { RpcErrorData } from '#rpc/types'
import type { KeyInstallation } from '../authorized-keys.ts'
import { ConnectionPool, type PoolConnection } from '../connect/pool.ts'
import type { SessionDeps } from '../connect/ports.ts'
import { ConnectTracker } from '../connect/progress.ts'
import { telnetSpec } from '../connect/spec.ts'
import { stillLeads } from '../connect/still-leads.ts'
import { type RemoteTarget, type ResolvedTarget } from '../connect/target.ts'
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
import type { SessionEvent, SessionHooks, SessionInfo } from './records.ts'
import { type SecretScope, secretScopeOf } from './secret-scope.ts'
import { Session, type SessionContext } from './session.ts'
import type { TypedKeys, TypingPlace } from './shell-line.ts'
import { type SftpChannelInfo, SftpChannels, type SftpOpenOut, type SftpOptions } from '../sftp/channels.ts'
import { type SessionStatus, StatusTracker } from './status.ts'

const STEADY_DELAY_SEC = 60

const logger = createLogger('session-services:session')
const lossyUtf8 = new TextDecoder()

type Off = () => void
const NOTHING_TO_END: Off = () => {}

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
export class SessionManager implements SessionHooks {
  readonly connections: ConnectionPool
  readonly forwards: ForwardManager
  readonly transfers: TransferService
  readonly status = new StatusTracker()
  readonly progress: ConnectTracker
  readonly reconnectPolicy: ReconnectPolicy
  readonly osDetect: OsDetectionService
  readonly #deps: SessionDeps
  readonly #metrics: MetricsReader
  readonly #sftps: SftpChannels
  readonly #context: SessionContext
  readonly #sessions = new Map<string, Session>()
  readonly #firstConnects = new Map<string, Promise<void>>()
  readonly #closing = new Map<string, Promise<void>>()
  readonly #states = new Emitter<[SessionEvent]>(logger.warn, 'state listener threw')
  readonly #cutLines = new Emitter<[sessionId: string, isCut: boolean]>(logger.warn, 'line listener threw')
  readonly #unsent = new Emitter<[UnsentText]>(logger.warn, 'line listener threw')
  readonly #created = new Emitter<[SessionInfo]>(logger.warn, 'session listener threw')
  readonly #removed = new Emitter<[sessionId: string]>(logger.warn, 'session listener threw')
  readonly #subscriptions: Off[]
  #isOver = false

  constructor(deps: SessionDeps, { reconnect, readyIdleMs = READY_IDLE_MS, forwards }: SessionManagerOptions = {}) {
    this.#deps = deps
    this.progress = new ConnectTracker(deps.clock)
    this.reconnectPolicy = new ReconnectPolicy({ steadyDelaySec: STEADY_DELAY_SEC, ...reconnect })
    this.connections = new ConnectionPool(deps)
    this.osDetect = new OsDetectionService(deps, this.connections)
    this.#metrics = new MetricsReader(this.connections)
    this.#sftps = new SftpChannels(deps, this.connections, this.progress, this.osDetect)
    this.forwards = new ForwardManager(deps, this.connections, forwards)
    this.transfers = new TransferService(deps, this.#sftps)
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
      this.#sftps.onChange(() => void this.transfers.sweepUnfinished()),
      deps.core.onNotification('telnet.echo', ({ sid, remoteEcho }) => {
        for (const info of this.list()) if (info.sid === sid) this.status.setRemoteEcho(info.sessionId, remoteEcho)
      }),
    ]
  }

  /** Returns immediately; the session connects in the background. */
  start(input: unknown): string {
    if (this.#isOver) throw new VelmarchError('CLOSED', 'The session services have stopped')
    const request = SessionOpenRequest.parse(input)
    if ('local' in request.target) assertLocalShellAllowed(this.#deps)
    const session = new Session(request, this.#context)
    const { id } = session
    this.#sessions.set(id, session)
    this.status.track(id)
    this.#created.emit(session.info())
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

  async reconnect(id: string): Promise<void> {
    const session = this.#sessions.get(id)
    if (!session) throw sessionNotFound(id)
    await session.reconnect()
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

  /** Called when the network changes or the device wakes up. Sessions that wait to reconnect try immediately. */
  onNetworkChange(): void {
    this.connections.checkAll()
    for (const session of this.#sessions.values()) session.retryNow()
  }

  /** Records have moved to another vault, where they have new ids. What is open with them goes on there. */
  follow(newIds: Readonly<Record<string, string>>): void {
    for (const session of this.#sessions.values()) session.follow(newIds)
    for (const service of [this.connections, this.#sftps, this.forwards, this.transfers]) service.follow(newIds)
  }

  /** Ends every transfer, session, forward and connection. Call this before `dispose` if the core keeps running. */
  async closeAll(): Promise<void> {
    this.#isOver = true
    const closed = [...this.#sessions.keys()].map((id) => this.close(id))
    // While their channels are still open, so that each transfer reports the part file that it leaves.
    await this.transfers.pauseAll()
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
    this.#sftps.failAll()
    return this.transfers.failAll(error)
  }

  /** Stops all work without emitting events or closing anything. */
  async dispose(): Promise<void> {
    this.#isOver = true
    for (const session of this.#sessions.values()) session.dispose()
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    this.forwards.dispose()
    const saved = this.transfers.dispose()
    this.connections.dispose()
    await saved
  }

  list(): SessionInfo[] {
    return [...this.#sessions.values()].map((session) => session.info())
  }

  info(id: string): SessionInfo | undefined {
    return this.#sessions.get(id)?.info()
  }

  /** The request with which another session to the same place can be opened. */
  request(id: string): SessionOpenRequest | undefined {
    return structuredClone(this.#sessions.get(id)?.request)
  }

  connIdOf(id: string): string | null {
    return this.connectionOf(id)?.connId ?? null
  }

  /** Undefined once the SSH connection has ended. */
  connectionOf(id: string): PoolConnection | undefined {
    return this.#sessions.get(id)?.connection
  }

  /** Also finds sessions that are still logging in. */
  sessionOfConn(connId: string): string | undefined {
    return this.#sessions.values().find(({ connIds }) => connIds.has(connId))?.id
  }

  /** The log of a session, or of the file pane that connects under this id. */
  connectionLog(id: string): ConnLogEntry[] {
    return this.connections.connectionLog(this.#sessions.get(id)?.connIds ?? this.#sftps.connIdsOf(id))
  }

  /** Null also for a session that stays where its host led before it was edited. */
  async secretScopeOf(id: string): Promise<SecretScope | null> {
    const session = this.#sessions.get(id)
    if (!session?.resolved) return null
    const { resolved, origin } = session
    const { hostId, protocol } = session.info()
    const before = protocol === 'telnet' ? { spec: telnetSpec(resolved), hops: [] } : origin?.built
    return before && (await stillLeads(this.#deps, hostId, before, { protocol })) ? secretScopeOf(resolved) : null
  }

  isAwaitingSecret(id: string): boolean {
    return this.status.isAwaitingSecret(id)
  }

  /** Whether a program like `less` has the whole screen. */
  isFullScreen(id: string): boolean {
    return this.#sessions.get(id)?.isFullScreen ?? false
  }

  isInProgram(id: string): boolean {
    return this.#sessions.get(id)?.isInProgram ?? false
  }

  setVisible(id: string, visible: boolean): void {
    this.status.setVisible(id, visible)
  }

  async probe(id: string): Promise<{ secondChannel: boolean }> {
    const connection = this.#requireConnection(id)
    return this.connections.holding(connection, () =>
      this.#deps.core.request('conn.probe', { connId: connection.connId }),
    )
  }

  /** Saves the result in the session's host. */
  async detectOs(id: string): Promise<string | null> {
    const connection = this.connectionOf(id)
    return connection ? this.osDetect.detectAndStore(connection) : null
  }

  loginShellOf(id: string): Promise<LoginShell> {
    return this.osDetect.loginShell(this.#sessions.get(id)?.origin)
  }

  async loginShellForHost(hostId: string): Promise<LoginShell> {
    return this.osDetect.loginShell(await this.connections.forHost(hostId))
  }

  metricsSample(id: string): Promise<MetricsSample> {
    return this.#metrics.sample(this.connectionOf(id))
  }

  /**
   * For what the person types; text that is typed for the person goes through `type`. Returns false if some of several
   * sessions are asking for a password, and the person declined to send the line to all. `sourceId`: the session in
   * which the person types; it comes last, and the others only get lines that they have from the beginning.
   */
  async write(
    sessionIds: readonly string[],
    text: string,
    { sourceId = '', confirmed = false }: { sourceId?: string; confirmed?: boolean } = {},
  ): Promise<boolean> {
    const targets = sessionIds.flatMap((id) => this.#sessions.get(id) ?? [])
    const source = this.#sessions.get(sourceId)
    const isShared = targets.length > 1 || source !== undefined
    if (!confirmed && isShared && text.includes('\r')) {
      const asking = targets.map(({ id }) => id).filter((id) => this.status.isAwaitingInput(id))
      if (asking.length > 0) {
        const { confirm } = await this.#deps.prompts.request('broadcast-confirm', { sessionIds: asking })
        if (!confirm) return false
      }
    }
    for (const session of targets) session.write(text, { isShared, source: session === source ? undefined : source })
    return true
  }

  /** Types a text that has yet to be read. Keys that follow it wait. */
  async writeOnceRead(id: string, read: () => Promise<string | undefined>): Promise<void> {
    await this.#sessions.get(id)?.writeOnceRead(read)
  }

  /** Aborted when the current stream ends. Undefined without one. */
  streamSignal(id: string): AbortSignal | undefined {
    return this.#sessions.get(id)?.streamSignal
  }

  /** For `TypingPlace.mark`. */
  lineMark(id: string): number | undefined {
    return this.#sessions.get(id)?.lineMark
  }

  /** Why nothing may be typed for the person now. */
  typingProblem(id: string, place?: TypingPlace): TypingProblem | undefined {
    const session = this.#sessions.get(id)
    return session ? session.typingProblem(place) : 'disconnected'
  }

  /** Types for the person, at an empty prompt of the session's machine or not at all. */
  type(id: string, keys: TypedKeys, place?: TypingPlace): TypingProblem | undefined {
    const session = this.#sessions.get(id)
    return session ? session.type(keys, place) : 'disconnected'
  }

  writeBytes(id: string, bytes: Uint8Array): void {
    this.#sessions.get(id)?.write(lossyUtf8.decode(bytes), { bytes })
  }

  /** See `ShellLine`. */
  isAtOwnPrompt(id: string): boolean {
    return this.#sessions.get(id)?.isAtOwnPrompt ?? false
  }

  /** The process of a local shell. */
  shellPid(id: string): number | undefined {
    return this.#sessions.get(id)?.shellPid
  }

  /** See `ShellLine`. */
  asksForPasswordOf(id: string, account: string | null, { isChosen = false } = {}): boolean {
    return this.#sessions.get(id)?.asksForPasswordOf(account, isChosen) ?? false
  }

  /** Types a secret without calling the input hooks. */
  writeSecret(id: string, text: string): void {
    this.#sessions.get(id)?.writeSecret(text)
  }

  async resize(id: string, cols: number, rows: number): Promise<void> {
    await this.#sessions.get(id)?.resize(cols, rows)
  }

  /** Called for each attempt before connecting. Never called for local shells and serial lines. */
  onResolved(id: string, listener: (target: ResolvedTarget) => void): Off {
    return this.#sessions.get(id)?.hooks.resolved.on(listener) ?? NOTHING_TO_END
  }

  onOutput(id: string, listener: (bytes: Uint8Array) => void): Off {
    return this.#sessions.get(id)?.hooks.output.on(listener) ?? NOTHING_TO_END
  }

  /**
   * Called after the output hooks. If a listener returns a promise, the core receives no acknowledgement until it
   * settles, which slows down the host.
   */
  onData(id: string, listener: (bytes: Uint8Array) => void | Promise<unknown>): Off {
    return this.#sessions.get(id)?.hooks.data.on(listener) ?? NOTHING_TO_END
  }

  onInput(id: string, listener: (text: string) => void): Off {
    return this.#sessions.get(id)?.hooks.input.on(listener) ?? NOTHING_TO_END
  }

  onNextShell(id: string, listener: (reset: string) => void): Off {
    return this.#sessions.get(id)?.hooks.nextShell.on(listener) ?? NOTHING_TO_END
  }

  onReady(id: string, listener: (signal: AbortSignal) => void): Off {
    return this.#sessions.get(id)?.hooks.atPrompt.on(listener) ?? NOTHING_TO_END
  }

  onResize(id: string, listener: (cols: number, rows: number) => void): Off {
    return this.#sessions.get(id)?.hooks.resize.on(listener) ?? NOTHING_TO_END
  }

  onClosed(id: string, listener: (error?: RpcErrorData) => void): Off {
    return this.#sessions.get(id)?.hooks.closed.on(listener) ?? NOTHING_TO_END
  }

  /** The last event of a session. */
  onRemoved(id: string, listener: () => void): Off {
    return this.#sessions.get(id)?.hooks.removed.on(listener) ?? NOTHING_TO_END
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

  onStatus(listener: (id: string, status: SessionStatus) => void): Off {
    return this.status.onChange(listener)
  }

  /** Called within `start`, before the session connects. */
  onSession(listener: (info: SessionInfo) => void): Off {
    return this.#created.on(listener)
  }

  onSessionRemoved(listener: (id: string) => void): Off {
    return this.#removed.on(listener)
  }

  /** Uses the session's own connection, without another login. */
  async openSftp(id: string, options: Omit<SftpOptions, 'progressId'> = {}): Promise<SftpOpenOut> {
    return this.#sftps.openOn(this.#requireConnection(id), options)
  }

  openSftpFor(target: RemoteTarget, options: SftpOptions = {}): Promise<SftpOpenOut> {
    return this.#sftps.openFor(target, options)
  }

  openSftpForHost(hostId: string, options: SftpOptions = {}): Promise<SftpOpenOut> {
    return this.openSftpFor({ hostId }, options)
  }

  closeSftp(sftpId: string): Promise<void> {
    return this.#sftps.close(sftpId)
  }

  /** Cancels the connect of a file pane. To cancel that of a session, close the session. */
  cancelConnect(progressId: string): void {
    if (!this.#sessions.has(progressId)) this.#sftps.cancelConnect(progressId)
  }

  listSftps(): SftpChannelInfo[] {
    return this.#sftps.list()
  }

  onSftpLost(listener: (sftpId: string) => void): () => void {
    return this.#sftps.onLost(listener)
  }

  async leftBehind(): Promise<LeftBehind> {
    const connIds = new Set<string | null>()
    for (const { connId, hostId, built } of this.connections.list())
      if ((await stillLeads(this.#deps, hostId, built)) === false) connIds.add(connId)
    return {
      sessionIds: this.list().flatMap(({ connId, sessionId }) => (connIds.has(connId) ? sessionId : [])),
      sftpIds: this.listSftps().flatMap(({ connId, sftpId }) => (connIds.has(connId) ? sftpId : [])),
    }
  }

  liveSftpForHost(hostId: string): string | undefined {
    return this.#sftps.liveSftpForHost(hostId)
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
    if (connect) return withHostConnection(pool, hostId, read, signal)
    const live = await pool.forHost(hostId)
    return live ? read(live) : { state: 'not-connected' }
  }

  async reachability(hostId: string): Promise<Reachability> {
    const target = await this.connections.resolve({ hostId })
    return probeReachability(this.#deps.core, target, await this.#deps.linkedConnect?.(hostId))
  }

  installKeyOnHost(hostId: string, publicKey: string): Promise<KeyInstallation> {
    return installKeyOnHost(this.#deps, this.connections, hostId, publicKey)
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
  }

  #requireConnection(id: string): PoolConnection {
    const connection = this.connectionOf(id)
    if (!connection) throw new VelmarchError('NOT_CONNECTED', 'Session has no live SSH connection')
    return connection
  }
}

export function sessionNotFound(sessionId: string): VelmarchError {
  return new VelmarchError('NOT_FOUND', `Session ${sessionId} not found`, { sessionId })
}
