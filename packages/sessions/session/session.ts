import type { SessionState } from '#contract/ipc/views/sessions'
import { assertSupported, createDecoder } from '#core-model/terminal/charsets'
import { quickConnectLabel } from '#core-model/connect/connect-input'
import { newId } from '#core-model/ids'
import type { SessionOpenRequest, SessionTarget } from '#core-model/connect/session-request'
import type { ConnectionHistory } from '#core-model/records/history'
import { beforeNextShell } from '#core-model/terminal/next-shell'
import type { ExitInfo, RpcErrorData } from '#rpc/types'
import { unlessCancelled } from '../connect/cancel.ts'
import { LOG_MAX_CONNS } from '../connect/connection-logs.ts'
import { connectionLost, errorKind, toErrorData } from '../connect/errors.ts'
import { appendHistory } from '../connect/history.ts'
import { assertSameMachine, type MachineMarks } from '../connect/machine.ts'
import type { PoolConnection } from '../connect/pool.ts'
import type { SessionDeps } from '../connect/ports.ts'
import { type ConnectTracker, connectErrorOf } from '../connect/progress.ts'
import { telnetSpec } from '../connect/spec.ts'
import { leadsLike, stillLeads } from '../connect/still-leads.ts'
import { leadsThrough, type ResolvedTarget, resolveTarget } from '../connect/target.ts'
import { keepNewest } from '../keep-newest.ts'
import { sessionHooks } from './hooks.ts'
import { charsetOf, discardStream, type Opened, openStream } from './open-stream.ts'
import { Keyboard, type KeyboardContext } from './keyboard.ts'
import { PromptWatch } from './prompt-watch.ts'
import { LASTING_MS, NOT_RETRIED, reconnectsByItself, type ReconnectPolicy } from '../connect/reconnect.ts'
import type { SessionEvent, SessionInfo } from './records.ts'
import { type SecretScope, secretScopeOf } from './secret-scope.ts'
import { SHOWN_TAIL, ShellLine, type ShownLine } from './shell-line.ts'
import { TypedLine } from './typed-line.ts'

/** How long `close` waits for a closed stream to report its end. */
const STREAM_EXIT_WAIT_MS = 2000
/** The maximum length in UTF-8 of the characters that are examined. */
const TAIL_BYTES = SHOWN_TAIL * 4

/** Shared by all sessions of a manager. */
export interface SessionContext extends KeyboardContext {
  deps: SessionDeps
  progress: ConnectTracker
  policy: ReconnectPolicy
  readyIdleMs: number
  onState(event: SessionEvent): void
  onCutLine(sessionId: string, isCut: boolean): void
}

/** One terminal, from its first connect through all reconnects until it is closed. */
export class Session {
  readonly id = `sess_${newId()}`
  /** With which another session to the same place can be opened. */
  readonly request: SessionOpenRequest
  readonly hooks = sessionHooks()
  /** The connection ids of all attempts, to find their logs. */
  readonly connIds = new Set<string>()
  readonly keyboard: Keyboard
  /** The line that the person types, whichever shell gets it. */
  readonly typedLine: TypedLine
  #line: ShellLine
  readonly #context: SessionContext
  readonly #startedAt: number
  #size: { cols: number; rows: number }
  readonly #terminal = Promise.withResolvers<void>()
  #state: SessionState = 'connecting'
  #error: RpcErrorData | undefined
  #exitCode: number | undefined
  #exitSignal: string | undefined
  #resolved: ResolvedTarget | undefined
  #sid: string | null = null
  #attached: (Opened & { watch: PromptWatch }) | undefined
  /** Belongs to the newest attempt and its stream. Once it is aborted, their late events are ignored. */
  #generation = new AbortController()
  /** The timer for the next automatic attempt. */
  #waiting: NodeJS.Timeout | undefined
  #attachedAt = 0
  /** How many streams in a row have broken soon after the login. */
  #soonLost = 0
  /** Where the last stream led. */
  #machine: MachineMarks | undefined
  /** Whether the current attempts follow a change of the network. */
  #isFreshRound = false
  /** What a terminal needs before the output of the next shell. Undefined before the first one. */
  #reset: string | undefined
  #wasCutOff = false
  #isOver = false

  constructor(request: SessionOpenRequest, context: SessionContext, isShown = true) {
    this.request = request
    this.#context = context
    this.typedLine = new TypedLine((isCut) => context.onCutLine(this.id, isCut))
    this.#line = new ShellLine(this.typedLine)
    this.keyboard = new Keyboard(this, () => this.#line, context)
    this.#startedAt = context.deps.clock()
    this.#size = { cols: request.cols, rows: request.rows }
    if (isShown) this.shown()
  }

  /** Null for a quick address, a local shell or a serial line. */
  get hostId(): string | null {
    const { target } = this.request
    return 'hostId' in target ? target.hostId : null
  }

  get label(): string {
    return this.#resolved?.label ?? firstLabel(this.request.target)
  }

  /** Known once the session has connected. */
  get charset(): string {
    return charsetOf(this.#resolved)
  }

  get size(): { cols: number; rows: number } {
    return this.#size
  }

  /** Whether the session has ended, though it may be reconnected. */
  get hasEnded(): boolean {
    return this.#state === 'closed' || this.#state === 'error'
  }

  /** Whether it is lost again after each login. What a login starts is then not started each time. */
  get keepsBreaking(): boolean {
    return this.#soonLost > 1
  }

  get isAttached(): boolean {
    return this.#attached !== undefined
  }

  /** What stands at the cursor. */
  get line(): ShownLine {
    return this.#line
  }

  get isAwaitingSecret(): boolean {
    return this.#context.status.isAwaitingSecret(this.id)
  }

  /** The last line on the screen. Empty after Enter, until the host prints something. */
  get lastLine(): string {
    return this.#context.status.lastLine(this.id)
  }

  /** Aborted when the current stream ends. Undefined without one. */
  get streamSignal(): AbortSignal | undefined {
    return this.#attached && this.#generation.signal
  }

  /** Undefined once the SSH connection has ended. A mosh session continues without it. */
  get connection(): PoolConnection | undefined {
    return this.origin?.closed ? undefined : this.origin
  }

  /** The SSH connection that the stream was opened on, also after its end. */
  get origin(): PoolConnection | undefined {
    return this.#attached?.connection
  }

  info(): SessionInfo {
    const { paneId, protocol, tmuxSession } = this.request
    return {
      sessionId: this.id,
      paneId,
      protocol,
      hostId: this.hostId,
      label: this.label,
      state: this.#state,
      status: this.#context.status.get(this.id) ?? 'idle',
      connId: this.connection?.connId ?? null,
      sid: this.#sid,
      ...this.#size,
      charset: this.charset,
      startedAt: this.#startedAt,
      ...(tmuxSession !== undefined && { tmuxSession }),
      ...(this.#error && { error: this.#error }),
    }
  }

  follow(newIds: ReadonlyMap<string, string>): void {
    const { target } = this.request
    if ('hostId' in target) target.hostId = newIds.get(target.hostId) ?? target.hostId
  }

  /** The person has saved this quick connection. Returns whether the host leads to the same machine and account. */
  async becomeHost(hostId: string): Promise<boolean> {
    const { deps } = this.#context
    const { target } = this.request
    if (!('quick' in target) || !(await leadsLike(deps, hostId, target))) return false
    this.request.target = { hostId }
    this.#resolved = await resolveTarget(deps, { hostId })
    if (this.#hasConnected) await appendHistory(deps, this.#resolved, historyOf(this.request))
    return true
  }

  get #hasConnected(): boolean {
    return this.#attached !== undefined || this.#reset !== undefined
  }

  /** The first connect, which is never retried automatically. */
  start(): Promise<void> {
    return this.#isOver ? Promise.resolve() : this.#connect('connecting')
  }

  /** Reconnects manually, in place of a scheduled automatic attempt. */
  async reconnect(): Promise<void> {
    const isDown = this.#state === 'reconnecting' || this.hasEnded
    if (!isDown || this.#isOver) return
    this.typedLine.beginAnew()
    await this.#connect('reconnecting')
  }

  /** Only if an attempt is scheduled: one that is running is not interrupted. */
  retryNow(): void {
    if (!this.#waiting) return
    this.#isFreshRound = true
    this.#schedule(1, 0)
  }

  /** The process of a local shell. */
  get shellPid(): number | undefined {
    return this.#attached?.shellPid
  }

  /** The records whose secrets may be typed here. Null also where it may not be the host that they are for. */
  async secretScope(): Promise<SecretScope | null> {
    const { hostId, origin } = this
    const { protocol } = this.request
    const resolved = this.#resolved
    if (!resolved || origin?.isUnexpected) return null
    const before = protocol === 'telnet' ? { spec: telnetSpec(resolved), hops: [] } : origin?.built
    const isCurrent = before && (await stillLeads(this.#context.deps, hostId, before, { protocol }))
    return isCurrent ? secretScopeOf(resolved) : null
  }

  /** A terminal is there for what the host prints, and its size is known. */
  shown(): void {
    this.#terminal.resolve()
  }

  async resize(cols: number, rows: number): Promise<void> {
    const isChanged = cols !== this.#size.cols || rows !== this.#size.rows
    this.#size = { cols, rows }
    if (isChanged) this.hooks.resize.emit(cols, rows)
    await this.#attached?.stream.resize(cols, rows)
  }

  async close(): Promise<void> {
    const opened = this.#attached
    this.dispose()
    if (opened) await this.#discard(opened)
    if (this.hasEnded) return
    this.#error = undefined
    this.#setState('closed')
    this.hooks.closed.emit(undefined)
  }

  /** Whether it leads to a host of the vault, or through one. */
  isIn(vaultId: string): boolean {
    return this.#resolved !== undefined && leadsThrough(this.#resolved, vaultId)
  }

  /** The person may not use it any more. Unlike after `close`, its pane stays, and says why. */
  async end(error: RpcErrorData): Promise<void> {
    const opened = this.#attached
    this.fail(error)
    if (opened) await this.#discard(opened)
  }

  /** The core has crashed, and the session with it. */
  fail(error: RpcErrorData): void {
    if (!this.hasEnded) this.#finish('error', error)
  }

  /** Stops the session without emitting events or closing anything. */
  dispose(): void {
    this.#isOver = true
    this.#endGeneration()
    this.typedLine.dispose()
  }

  /** After its last event, or instead of it. */
  endHooks(): void {
    for (const hook of Object.values(this.hooks)) hook.clear()
  }

  /**
   * Only automatic attempts have a number, and their promise never rejects. Neither does that of an attempt that is
   * closed or replaced.
   */
  async #connect(state: 'connecting' | 'reconnecting', attempt?: number): Promise<void> {
    this.#endGeneration()
    this.#generation = new AbortController()
    const { signal } = this.#generation
    const { deps, pool, progress } = this.#context
    const { id, request } = this
    const reconnect = state === 'reconnecting'
    progress.apply(id, {
      type: 'begin',
      protocol: request.protocol,
      label: this.label,
      reconnect,
      ...this.#count(attempt),
    })
    this.#setState(state, attempt)

    let sizeSent = this.#size
    let opened: Opened
    try {
      opened = await openStream({
        deps,
        pool,
        request,
        signal,
        progressId: id,
        isAutomatic: attempt !== undefined,
        size: async () => {
          await this.#terminal.promise
          return (sizeSent = this.#size)
        },
        onResolved: (resolved) => {
          this.#resolved = resolved
          assertSupported(charsetOf(resolved))
          this.hooks.resolved.emit(resolved)
        },
        onConnId: (connId) => keepNewest(this.connIds.add(connId), LOG_MAX_CONNS),
        onProgress: (event) => {
          if (signal.aborted) return
          if (event.type === 'wait' && !event.open) this.typedLine.beginAfterAnswer()
          progress.apply(id, event)
        },
        onState: (told) => {
          if (told === 'authenticating' && !signal.aborted && this.#state === 'connecting') this.#setState(told)
        },
      })
    } catch (error) {
      if (signal.aborted) return
      if (attempt !== undefined) return this.#onFailed(attempt, error)
      this.#finish('error', toErrorData(error))
      throw error
    }
    if (signal.aborted) return this.#discard(opened)
    if (attempt !== undefined && !opened.isAccepted)
      try {
        assertSameMachine(this.label, opened.machine, this.#machine)
      } catch (error) {
        await this.#discard(opened)
        return signal.aborted ? undefined : this.#onFailed(attempt, error)
      }

    this.#attach(opened, signal)
    // The pane was resized while the stream was opening. Resizing rejects only if the stream has already ended.
    if (sizeSent !== this.#size) opened.stream.resize(this.#size.cols, this.#size.rows).catch(() => {})
    // A connection that comes back by itself is still the same one.
    if (attempt === undefined && this.#resolved) await appendHistory(deps, this.#resolved, historyOf(request))
  }

  #attach(opened: Opened, signal: AbortSignal): void {
    const { status, progress, readyIdleMs } = this.#context
    const { id, hooks } = this
    const { stream } = opened
    const { charset } = this
    const decoder = createDecoder(charset)
    const watch = new PromptWatch(readyIdleMs, () => {
      this.typedLine.beginAtPrompt()
      hooks.atPrompt.emit(signal)
    })
    const show = (bytes: Uint8Array) => {
      const isEndEnough = charset === 'UTF-8' && !watch.isWatching
      const text = decoder.write(isEndEnough ? bytes.subarray(-TAIL_BYTES) : bytes)
      status.output(id, text)
      this.#line.output(bytes, text)
      watch.output(text)
      hooks.output.emit(bytes)
      return hooks.data.fire(bytes)
    }
    this.#attached = { ...opened, watch }
    this.keyboard.attach({ stream, show })
    this.#attachedAt = performance.now()
    this.#machine = opened.machine
    this.#sid = stream.sid
    this.#isFreshRound = false
    this.#error = undefined
    status.setError(id, false)
    if (this.#reset !== undefined) hooks.nextShell.emit(this.#reset, this.#wasCutOff)
    progress.apply(id, { type: 'ready' })
    this.#setState('ready')

    // Must come last: buffered output is delivered within this call, and its listeners must find the session attached.
    stream.onData((bytes) => {
      if (signal.aborted) return undefined
      const shown = this.keyboard.shownOf(bytes)
      return shown && show(shown)
    })
    void stream.exited.then((exit) => signal.aborted || this.#onExit(exit, opened))
  }

  #onExit({ reason, exitCode, signal, error }: ExitInfo, { connection }: Opened): void {
    this.#endGeneration()
    if (connection) void this.#context.pool.release(connection.connId)
    this.#context.status.setError(this.id, true)
    // What runs in tmux goes on, and nothing ran on a serial line.
    this.#wasCutOff = reason !== 'exited' && !this.request.tmuxSession && this.request.protocol !== 'serial'
    this.#exitCode = exitCode
    this.#exitSignal = signal
    if (reason === 'exited') return this.#finish('closed', error)
    this.#error = error ?? connectionLost(`Session ended (${reason})`).toData()
    this.#soonLost = performance.now() - this.#attachedAt < LASTING_MS ? this.#soonLost + 1 : 0
    // Local shells and serial lines are never resolved.
    if (this.#resolved && reconnectsByItself(this.#resolved, this.#context.deps.settings()))
      this.#schedule(Math.max(1, this.#soonLost))
    else this.#finish('error', this.#error)
  }

  #schedule(attempt: number, delayMs = this.#context.policy.delayMs(attempt)): void {
    if (delayMs === undefined) return this.#finish('error', this.#error)
    const { deps, progress } = this.#context
    clearTimeout(this.#waiting)
    this.#waiting = setTimeout(() => void this.#connect('reconnecting', attempt), delayMs)
    progress.apply(this.id, {
      type: 'retry',
      attempt,
      ...this.#count(attempt),
      retryAt: deps.clock() + delayMs,
      error: this.#error && connectErrorOf(this.#error),
    })
    this.#setState('reconnecting', attempt)
  }

  #onFailed(attempt: number, error: unknown): void {
    this.#error = toErrorData(error)
    const kind = errorKind(error) ?? ''
    // A server that is starting up may briefly refuse a valid login, but repeated attempts could lock the account.
    const isRefused = kind === 'AUTH_FAILED' && (this.#isFreshRound || attempt >= this.#context.policy.maxAttempts)
    if (isRefused || kind === 'MOSH_CHAIN_UNSUPPORTED' || NOT_RETRIED.includes(kind)) this.#finish('error', this.#error)
    else this.#schedule(attempt + 1)
  }

  #finish(state: 'closed' | 'error', error: RpcErrorData | undefined): void {
    const { status, progress } = this.#context
    this.#endGeneration()
    this.#error = error
    status.setError(this.id, true)
    progress.apply(
      this.id,
      state === 'error' && error ? { type: 'failed', error: connectErrorOf(error) } : { type: 'ended' },
    )
    this.#setState(state)
    this.hooks.closed.emit(error)
  }

  #endGeneration(): void {
    this.#generation.abort()
    clearTimeout(this.#waiting)
    if (this.#attached && !this.#isOver) {
      this.#reset = beforeNextShell(this.#line)
      this.typedLine.cut(this.#line.isEmpty)
      this.#line = new ShellLine(this.typedLine)
    }
    this.#attached?.watch.dispose()
    this.#waiting = this.#attached = undefined
    this.keyboard.detach()
  }

  async #discard({ stream, connection }: Opened): Promise<void> {
    // Do not wait longer for a host that does not respond.
    await unlessCancelled(discardStream(stream), AbortSignal.timeout(STREAM_EXIT_WAIT_MS)).catch(() => {})
    if (connection) await this.#context.pool.release(connection.connId)
  }

  #count(attempt: number | undefined): { attempt?: number; maxAttempts?: number } {
    const { policy } = this.#context
    return attempt === undefined || policy.isSteady(attempt)
      ? { attempt }
      : { attempt, maxAttempts: policy.maxAttempts }
  }

  #setState(state: SessionState, attempt?: number): void {
    // A listener of the progress event may have closed the session.
    if (this.#isOver && state !== 'closed') return
    this.#state = state
    const { deps, policy } = this.#context
    this.#context.onState({
      sessionId: this.id,
      state,
      ...((state === 'error' || state === 'reconnecting') && this.#error && { error: this.#error }),
      ...(attempt !== undefined && { attempt, ...(policy.isSteady(attempt) && { steady: true }) }),
      ...(this.hasEnded && {
        endedAt: deps.clock(),
        ...(this.#exitCode !== undefined && { exitCode: this.#exitCode }),
        ...(this.#exitSignal && { exitSignal: this.#exitSignal }),
      }),
    })
  }
}

function historyOf({ target, protocol }: SessionOpenRequest): Pick<ConnectionHistory, 'protocol' | 'quick' | 'routed'> {
  if (!('quick' in target)) return { protocol }
  const { username, address, port, ...more } = target.quick
  const isPlain = Object.values(more).every((value) => value === undefined)
  return isPlain ? { protocol, quick: { username, address, port } } : { protocol, routed: target.quick }
}

function firstLabel(target: SessionTarget): string {
  if ('local' in target) return 'Local terminal'
  if ('serial' in target) return target.serial.path
  return 'quick' in target ? quickConnectLabel({ ...target.quick, port: null }) : ''
}
