/*
 * Looks after the session logs and recordings of one profile as its context changes state. When
 * the profile opens, interrupted ones are finished and old recordings pruned; when sessions are
 * made, recorders are attached to them, and these are disposed of when the sessions are dropped.
 * The two storage services are built on first use, and both ask back here for live state: which
 * logs a page has shown, and which recordings are still running. A failed recording is brought to
 * the user, who may have another one started.
 */
import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import { RecordingService } from '#sessions/recordings/recordings'
import { SessionLogs } from '#sessions/logs/session-logs'
import { SessionRecorders } from '#sessions/recordings/session-recorders'
import { toIpcError } from '../ipc/errors.ts'
import type { ProfileContext, SessionWiring } from '../context/context.ts'

const logger = createLogger('container')

/** Session logs and recordings of the profile, running and stored. */
export class RecordingServices {
  readonly #context: ProfileContext
  /**
   * Prunes go through this queue so that `sessionsDropped` can wait for those still under way.
   */
  readonly #tidying = new TaskQueue()
  /** The logs that each window's page has shown. */
  readonly #read = new Map<number, Set<string>>()
  #logs: SessionLogs | undefined
  #stored: RecordingService | undefined
  #recorders: SessionRecorders | undefined

  constructor(context: ProfileContext) {
    this.#context = context
    context.on('opened', () => this.#finishInterrupted())
    context.on('sessionsMade', (wiring) => this.#follow(wiring))
    context.on('sessionsDropped', async () => {
      // The field is cleared before the wait, so that code running meanwhile finds no recorders
      // instead of ones being disposed of. The queue is awaited last, since a recording that ends
      // during the disposal adds a prune through `onPart`.
      const recorders = this.#recorders
      this.#recorders = undefined
      await recorders?.dispose()
      await this.#tidying.settled()
    })
    context.on('entitiesChanged', ({ types }) => {
      if (types.includes('host') || types.includes('group')) void this.applyPolicy()
    })
    context.on('pageLost', (pageId) => this.#read.delete(pageId))
    // A sync may have brought the vaults of a team whose policy asks for recordings.
    context.on('syncState', ({ status }) => status === 'idle' && this.applyPolicy())
  }

  get logs(): SessionLogs {
    // Looks at the map on each call, so the answer follows pages that come and go after the
    // service was made.
    const isRead = (id: string) => this.#read.values().some((ids) => ids.has(id))
    return (this.#logs ??= new SessionLogs(this.#context.app, isRead))
  }

  get stored(): RecordingService {
    // While there are no recorders, no recording counts as running.
    return (this.#stored ??= new RecordingService(this.#context.app, (id) => this.#recorders?.isRecording(id) ?? false))
  }

  /** A tab keeps showing a log for as long as its window is open, so newer ones do not replace it until then. */
  noteRead(pageId: number, logId: string): void {
    // `add` returns the set itself, so the same expression serves a page's first log and later
    // ones. Noting a log twice changes nothing.
    this.#read.set(pageId, (this.#read.get(pageId) ?? new Set()).add(logId))
  }

  /** Recorders of the running sessions. Never starts the core. */
  get live(): SessionRecorders | undefined {
    return this.#recorders
  }

  /** Never fails. */
  async applyPolicy(): Promise<void> {
    await this.#recorders?.applyPolicy().catch((error: unknown) => {
      logger.warn('applying the recording policy failed', { error: messageOf(error) })
    })
  }

  notifyOfChange(): void {
    this.#context.options.events.emit('recordings.changed', {})
  }

  #follow({ manager: sessions, deps, offs }: SessionWiring): void {
    const { app, options } = this.#context
    const recorders = new SessionRecorders({
      sessions,
      deps,
      logs: this.logs,
      recordings: app.store.recordings,
      deviceName: options.deviceName,
      // A function, because the user may sign in or out while sessions run. If the status cannot
      // be read, nobody counts as signed in.
      userId: () =>
        app.account.status().then(
          ({ user }) => user?.id ?? null,
          () => null,
        ),
      // A part of a running recording only changes the list. One that comes with `live` off also
      // sets off a prune, which ends with the same notice.
      onPart: (recording) => (recording.live ? this.notifyOfChange() : void this.#prune()),
      onFailed: (sessionId, recording, error) => void this.#reportFailure(sessionId, recording, error),
    })
    this.#recorders = recorders
    offs.push(
      recorders.onRecording((sessionId, state) => options.events.emit('session.recording', { sessionId, state })),
    )
  }

  async #finishInterrupted(): Promise<void> {
    try {
      await Promise.all([this.logs.finishInterrupted(), this.stored.finishInterrupted()])
    } catch (error) {
      logger.warn('finishing interrupted recordings failed', { error: messageOf(error) })
    }
    // Runs even if the step above failed.
    await this.#prune()
  }

  async #prune(): Promise<void> {
    await this.#tidying
      .run(() => this.stored.prune())
      .catch((error: unknown) => logger.warn('deleting old recordings failed', { error: messageOf(error) }))
    // Sent after a failed prune too: when a recording has ended, this is the notice that tells of
    // it.
    this.notifyOfChange()
  }

  async #reportFailure(sessionId: string, { hostLabel, input }: Readonly<SessionRecording>, error: unknown) {
    const tr = this.#context.options.language.notify()
    const recordsAgain = await this.#context.notify({
      title: tr('confirm.recordingFailed.title'),
      message: tr('confirm.recordingFailed.message', { host: hostLabel }),
      detail: tr('confirm.recordingFailed.detail', {
        error: this.#context.options.language.errorText(toIpcError(error)),
      }),
      confirmLabel: tr('confirm.recordingFailed.confirm'),
      cancelLabel: tr('confirm.notNow'),
    })
    if (!recordsAgain) return
    // The prompt may stay open for long, and the sessions may be dropped meanwhile. The recorders
    // are therefore looked up again after each wait, and nothing happens if they are gone.
    this.#recorders?.forgiveFailure(sessionId)
    // The host or its team may still ask for a recording; then it is theirs again.
    await this.applyPolicy()
    // `input` repeats the choice that was made for the recording that failed.
    await this.#recorders?.start(sessionId, input)
  }
}
