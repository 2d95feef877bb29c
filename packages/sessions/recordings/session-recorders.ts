import type { RecordingStateView } from '#contract/ipc/views/recordings'
import type { SessionState } from '#contract/ipc/views/sessions'
import { Charset } from '#core-model/base'
import { Emitter } from '#core-model/emitter'
import { messageOf } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import { recordingPartBytes } from '#core-model/terminal/recording-retention'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import type { SessionLog } from '#core-model/terminal/session-log'
import type { SessionDeps } from '../connect/ports.ts'
import type { ResolvedTarget } from '../connect/target.ts'
import type { SessionManager } from '../session/manager.ts'
import type { SessionEvent, SessionInfo } from '../session/records.ts'
import type { Session } from '../session/session.ts'
import { LogRecorder } from '../logs/log-recorder.ts'
import { type RecordingPlan, planRecording, type RecordingMode } from './plan.ts'
import { type RecordingSink, SessionRecorder } from './recorder.ts'
import type { SessionLogs } from '../logs/session-logs.ts'

const IS_DOWN: readonly SessionState[] = ['reconnecting', 'closed', 'error']

const logger = createLogger('session-services.extras')

export interface SessionRecorderPorts {
  sessions: SessionManager
  deps: Pick<SessionDeps, 'entities' | 'vaults' | 'settings' | 'connectContext' | 'clock'>
  logs: SessionLogs
  recordings: RecordingSink
  deviceName: string
  /** Null without an account. */
  userId(this: void): Promise<string | null>
  /** Called when the record of a started or finished part is stored. */
  onPart(this: void, recording: SessionRecording): void
  /** Called if a recording ended before its session. */
  onFailed(this: void, sessionId: string, recording: Readonly<SessionRecording>, error: unknown): void
}

interface Entry {
  readonly session: Session
  /** By `performance.now`, like the time of each event. */
  readonly begunAt: number
  /** The plan of the first attempt. Null if there could be none. */
  plan?: Promise<RecordingPlan | null>
  log?: LogRecorder
  recorder?: SessionRecorder
  /**
   * The recording could not be saved. Only the next login starts it again, or the person would see an error every minute.
   */
  hasFailed?: boolean
  /** Subscriptions to the session's output and other events, while it is logged or recorded. */
  hooks: (() => void)[]
  stopWaiting?: () => void
}

/** Logs and records the sessions of one manager. */
export class SessionRecorders {
  readonly #ports: SessionRecorderPorts
  readonly #entries = new Map<string, Entry>()
  readonly #work = new Set<Promise<unknown>>()
  readonly #changes = new Emitter<[sessionId: string, state: RecordingStateView | null]>(
    logger.warn,
    'recording listener threw',
  )
  readonly #subscriptions: (() => void)[]

  constructor(ports: SessionRecorderPorts) {
    const { sessions, logs } = ports
    this.#ports = ports
    this.#subscriptions = [
      sessions.onSession((session) => this.#attach(session)),
      sessions.onState((event) => this.#onState(event)),
      sessions.onSessionRemoved((sessionId) => this.#remove(sessionId)),
      logs.onDeleted((log) => this.#beginNextLog(log)),
    ]
  }

  /** Also called if the reason, the input setting or the part has changed. */
  onRecording(listener: (sessionId: string, state: RecordingStateView | null) => void): () => void {
    return this.#changes.on(listener)
  }

  /** Null if the session has ended, even though its recording continues after a reconnect. */
  recordingOf(sessionId: string): RecordingStateView | null {
    const { session, recorder } = this.#entries.get(sessionId) ?? {}
    const recording = recorder?.current
    if (!recording || session?.hasEnded) return null
    const { id: recordingId, reason, input } = recording
    return { sessionId, recordingId, reason, input }
  }

  isRecording(recordingId: string): boolean {
    return this.#entries.values().some(({ recorder }) => recorder?.current.id === recordingId)
  }

  /** Starts a recording for the person. Null if the session has ended. */
  async start(sessionId: string, input: boolean): Promise<RecordingStateView | null> {
    const entry = this.#entries.get(sessionId)
    const plan = await entry?.plan
    if (!entry || !plan || entry.session.hasEnded) return null
    if (!entry.recorder) this.#record(entry, plan, { reason: 'session', input })
    return this.recordingOf(sessionId)
  }

  /** After a failure, the person has started another recording, so the host and its team may require one again. */
  forgiveFailure(sessionId: string): void {
    delete this.#entries.get(sessionId)?.hasFailed
  }

  /** Returns false if the host or its team requires the recording, which then continues. */
  async stop(sessionId: string): Promise<boolean> {
    const entry = this.#entries.get(sessionId)
    if (!entry?.recorder) return true
    if (entry.recorder.current.reason !== 'session') return false
    await this.#stopRecording(entry)
    return true
  }

  /** Called after hosts, groups or vaults have changed. Recordings in progress continue. */
  async applyPolicy(): Promise<void> {
    const { deps } = this.#ports
    for (const entry of this.#entries.values()) {
      const { hostId } = entry.session
      if (hostId && (await entry.plan)) {
        const host = await deps.entities.get(hostId)
        if (host?.type !== 'host') continue
        const target = { host, vaultId: host.vaultId, ctx: await deps.connectContext(host.id) }
        this.#applyPlan(entry, await planRecording(deps, target))
      }
    }
  }

  /** Resolves when everything is written. Only then may the store be closed. */
  async dispose(): Promise<void> {
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    for (const sessionId of this.#entries.keys()) this.#remove(sessionId)
    await this.settled()
  }

  /** Waits until everything of ended sessions is written. */
  async settled(): Promise<void> {
    await Promise.all(this.#work)
  }

  #attach(session: Session): void {
    const { protocol } = session.request
    const entry: Entry = { session, begunAt: performance.now(), hooks: [] }
    this.#entries.set(session.id, entry)
    if (protocol === 'local' || protocol === 'serial') entry.plan = this.#begin(entry)
    else
      entry.stopWaiting = session.hooks.resolved.on((target) => {
        if (entry.hasFailed) this.#track(this.#recordAgain(entry, target))
        entry.plan ??= this.#begin(entry, target)
      })
  }

  /** What is required begins again with the next login. */
  async #recordAgain(entry: Entry, target: ResolvedTarget): Promise<void> {
    delete entry.hasFailed
    this.#applyPlan(entry, await planRecording(this.#ports.deps, target))
  }

  /** Output that arrives before the plan is known is held back, and so is the host. */
  async #begin(entry: Entry, target?: ResolvedTarget): Promise<RecordingPlan | null> {
    const { deps, userId } = this.#ports
    const { session } = entry
    const early: { bytes: Uint8Array; at: number }[] = []
    const planned = Promise.withResolvers<void>()
    const stopWaiting = session.hooks.data.on((bytes) => {
      early.push({ bytes, at: performance.now() })
      return planned.promise
    })
    try {
      const info = session.info()
      const [plan, authorUserId] = await Promise.all([planRecording(deps, target), userId()])
      const { protocol } = info
      // Mosh redraws the screen instead of passing on the original output.
      if (plan.isLogged && protocol !== 'mosh') entry.log = this.#startLog({ ...info, protocol }, plan, authorUserId)
      if (plan.recording) this.#record(entry, plan, plan.recording, info.startedAt)
      for (const { bytes, at } of early) void this.#onOutput(entry, bytes, at)
      this.#follow(entry)
      if (session.hasEnded) this.#save(entry)
      return plan
    } catch (error) {
      logger.warn('session extras skipped', { sessionId: session.id, error: messageOf(error) })
      return null
    } finally {
      stopWaiting()
      planned.resolve()
    }
  }

  #startLog(
    info: SessionInfo & Pick<SessionLog, 'protocol'>,
    { hostId, vaultId }: RecordingPlan,
    authorUserId: string | null,
  ): LogRecorder {
    const { logs, deps, deviceName } = this.#ports
    const { label: hostLabel, protocol, cols, rows } = info
    const now = deps.clock()
    return new LogRecorder(logs, {
      type: 'session_log',
      id: newId(),
      vaultId,
      createdAt: now,
      updatedAt: now,
      hostId,
      hostLabel,
      protocol,
      startedAt: now,
      endedAt: now,
      byteLength: 0,
      chunkCount: 0,
      truncated: false,
      charset: Charset.parse(info.charset),
      cols,
      rows,
      bookmarked: false,
      comment: '',
      authorUserId,
      deviceName,
    })
  }

  /** The person has deleted the log so far. What the session prints from now on gets another one. */
  #beginNextLog(deleted: SessionLog): void {
    const { logs, deps } = this.#ports
    const entry = this.#entries.values().find(({ log }) => log?.id === deleted.id)
    if (!entry?.log) return
    this.#track(entry.log.discard())
    const { cols, rows } = entry.session.info()
    const now = deps.clock()
    const next = {
      ...deleted,
      createdAt: now,
      updatedAt: now,
      startedAt: now,
      endedAt: now,
      id: newId(),
      cols,
      rows,
      bookmarked: false,
      comment: '',
      truncated: false,
    }
    entry.log = new LogRecorder(logs, next)
  }

  /** `startedAt` is only given for a new session, whose output has been buffered since then. */
  #record(entry: Entry, plan: RecordingPlan, mode: RecordingMode, startedAt?: number): void {
    const { deps, recordings, onPart, onFailed } = this.#ports
    const { session } = entry
    const { sessionId, label: hostLabel, protocol, cols, rows, charset } = session.info()
    const { hostId, vaultId, teamId } = plan
    const { 'recording.maxSizeMb': maxSizeMb, 'recording.storageMb': storageMb } = deps.settings()
    const subject = { hostId, hostLabel, protocol, cols, rows, ...mode, vaultId, ...(teamId !== null && { teamId }) }
    const recorder = new SessionRecorder(recordings, subject, {
      startedAt: startedAt ?? deps.clock(),
      begunAt: startedAt === undefined ? performance.now() : entry.begunAt,
      sessionHasEnded: startedAt === undefined && session.hasEnded,
      charset,
      maxBytes: recordingPartBytes({ maxSizeMb, storageMb }),
      clock: deps.clock,
      onPart: (recording) => {
        if (recording.live && entry.recorder === recorder) this.#announce(sessionId)
        onPart(recording)
      },
      onFailed: (error) => {
        entry.hasFailed = true
        this.#forgetRecorder(entry)
        onFailed(sessionId, recorder.current, error)
      },
    })
    entry.recorder = recorder
    this.#follow(entry)
  }

  /** Subscribes to nothing if the session is neither logged nor recorded. */
  #follow(entry: Entry): void {
    const { session, log, recorder } = entry
    const { hooks } = session
    for (const unhook of entry.hooks) unhook()
    entry.hooks = []
    if (log || recorder)
      entry.hooks.push(
        hooks.data.on((bytes) => this.#onOutput(entry, bytes, performance.now())),
        hooks.resize.on((cols, rows) => {
          entry.log?.resize(cols, rows, performance.now())
          recorder?.resize(cols, rows, performance.now())
        }),
        hooks.nextShell.on((reset) => {
          entry.log?.reconnected(this.#ports.deps.clock(), reset)
          recorder?.nextShell(reset, performance.now())
        }),
      )
    if (recorder)
      entry.hooks.push(
        // When the Enter after a secret arrives, the session is still asking for the secret.
        hooks.input.on((text) => {
          if (!session.isAwaitingSecret) recorder.input(text, performance.now())
        }),
      )
  }

  #onOutput({ log, recorder }: Entry, bytes: Uint8Array, at: number): Promise<void> | undefined {
    log?.output(bytes, at)
    return recorder?.output(bytes, at)
  }

  #onState({ sessionId, state, error }: SessionEvent): void {
    const entry = this.#entries.get(sessionId)
    if (!entry) return
    if (error?.kind === 'CORE_CRASHED' && entry.log) this.#ports.logs.keepBeside(entry.log.id)
    if (IS_DOWN.includes(state)) this.#save(entry)
    if (entry.recorder) this.#announce(sessionId)
  }

  /** Ends a log that is no longer wanted, and starts a required recording or updates who requires a running one. */
  #applyPlan(entry: Entry, plan: RecordingPlan): void {
    const { recording } = plan
    if (!plan.isLogged && entry.log) {
      this.#track(entry.log.stop())
      delete entry.log
      this.#follow(entry)
    }
    if (!this.#entries.has(entry.session.id)) return
    if (!entry.recorder) {
      if (recording && !entry.hasFailed) this.#record(entry, plan, recording)
      return
    }
    const { reason, input } = entry.recorder.current
    // One that nobody requires any more continues until the person stops it.
    const mode = { reason: recording?.reason ?? 'session', input: input || recording?.input === true }
    if (mode.reason === reason && mode.input === input) return
    entry.recorder.setMode(mode)
    this.#announce(entry.session.id)
  }

  /** The session has ended, but may be reconnected. */
  #save({ session, log, recorder }: Entry): void {
    this.#track(log?.save())
    this.#track(session.hasEnded ? recorder?.rest() : recorder?.save())
  }

  #remove(sessionId: string): void {
    const entry = this.#entries.get(sessionId)
    if (!entry) return
    this.#entries.delete(sessionId)
    entry.stopWaiting?.()
    // The session may have ended before its plan was known.
    const end = async () => {
      await entry.plan
      await Promise.all([entry.log?.stop(), this.#stopRecording(entry)])
      for (const unhook of entry.hooks) unhook()
    }
    this.#track(end())
  }

  async #stopRecording(entry: Entry): Promise<void> {
    const { recorder } = entry
    if (!recorder) return
    this.#forgetRecorder(entry)
    await recorder.stop()
  }

  #forgetRecorder(entry: Entry): void {
    delete entry.recorder
    this.#follow(entry)
    this.#announce(entry.session.id)
  }

  #announce(sessionId: string): void {
    this.#changes.emit(sessionId, this.recordingOf(sessionId))
  }

  #track(task: Promise<unknown> | undefined): void {
    const work = task
      ?.catch((error: unknown) => logger.warn('session extras work failed', { error: messageOf(error) }))
      .finally(() => this.#work.delete(work!))
    if (work) this.#work.add(work)
  }
}
