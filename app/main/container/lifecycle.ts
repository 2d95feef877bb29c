/*
 * Leads one profile from opening through locks and unlocks to closing, and tells windows and
 * services about each step. `start` opens it; once there is an app, `#follow` subscribes to it and
 * passes its changes on, to windows through `options.events` and to services through the emitter.
 * Every lock change goes through `#onLockChange`, which also wakes those who wait in `unlocked` or
 * `confirm`. Requests of windows are judged by `gate`. `close` runs the steps that services
 * registered, stage by stage, and closes the app last.
 */
import { once } from 'node:events'
import type { ProfileStatus } from '#contract/ipc/views/profiles'
import { ENTITY_TYPES } from '#core-model/base'
import type { LockState } from '#core-model/settings/lock-state'
import type { CoreClient } from '#rpc/client'
import type { VelmarchApp } from '#services/app'
import type { LinkedConnect } from '#sessions/connect/ports'
import type { SessionExtras } from '#sessions/typing/session-extras'
import type { SessionManager } from '#sessions/session/manager'
import { coalesceChanges } from '#store/coalesce'
import { CLOSING_ORDER, type ClosingStage, type ProfileContext } from '../context/context.ts'
import type { AppContainerOptions, Question } from '../context/options.ts'
import type { PromptBroker } from '../ipc/prompt-broker.ts'
import type { Gate } from '../ipc/router.ts'
import { rendererSettings } from '../ipc/secret-mask.ts'
import type { StreamBridge } from '../ipc/stream-bridge.ts'
import type { ProfileFailure } from '../profile/failure.ts'
import type { LockController } from '../profile/lock-controller.ts'
import type { ProfilePaths } from '../profile/paths.ts'
import { ProfileEmitter } from './events.ts'
import { type Unavailability, unavailableError, passes } from './gate.ts'
import { ProfileOpening } from './opening.ts'
import { SessionLayer } from './sessions.ts'

/** Without a lock there is no lock screen, and nothing that a PIN would open. */
const NO_LOCK: LockState = { locked: false, hasPin: false, mode: 'pin', failedAttempts: 0 }

/** One profile from opening to closing. It knows no service: services subscribe to it. */
export abstract class ProfileLifecycle implements ProfileContext {
  readonly options: AppContainerOptions
  readonly paths: ProfilePaths
  readonly sessionLayer: SessionLayer
  readonly bridge: StreamBridge
  readonly prompts: PromptBroker

  readonly #opening: ProfileOpening
  readonly #emitter = new ProfileEmitter()
  /**
   * Steps run by the place of their stage in `CLOSING_ORDER`, and within a stage in the order of
   * registration.
   */
  readonly #closingSteps: { stage: ClosingStage; step: () => unknown }[] = []
  /** Subscriptions to the open profile. */
  #subscriptions: (() => void)[] | undefined
  /**
   * Kept so that a second `start` gets the same promise, and `close` can wait for an opening that
   * is still going on.
   */
  #started: Promise<void> | undefined
  #isClosed = false
  /**
   * This and the next promise are settled once, so 'shown' comes a single time: when the profile
   * has opened and a window has its first page, in either order.
   */
  readonly #hasOpened = Promise.withResolvers<VelmarchApp>()
  readonly #hasPage = Promise.withResolvers<void>()
  /** Aborted at the next lock, unlock or close. */
  #lockChange = new AbortController()

  constructor(options: AppContainerOptions) {
    this.options = options
    this.paths = options.paths
    // A profile that needs a passphrase opens long after `start` has settled. This callback is how
    // the lifecycle learns of it.
    this.#opening = new ProfileOpening(options, () => this.#onLockChange())
    this.sessionLayer = new SessionLayer(this, this.#emitter)
    this.bridge = this.sessionLayer.bridge
    this.prompts = this.sessionLayer.prompts
    // Runs in a later turn at the earliest, so services that subscribe while the container is
    // built do not miss it.
    void Promise.all([this.#hasOpened.promise, this.#hasPage.promise]).then(([app]) => this.#emitter.emit('shown', app))
    this.on('shown', (app) => app.tidy())
  }

  readonly on: ProfileContext['on'] = (event, listener) => this.#emitter.on(event, listener)

  /**
   * `close` puts its list together as soon as it is called, so a step registered after that does
   * not run.
   */
  onClose(stage: ClosingStage, step: () => unknown): void {
    this.#closingSteps.push({ stage, step })
  }

  /** Settles when the profile is open or waits for its passphrase. A failure is also kept in `failure`. */
  start(): Promise<void> {
    return (this.#started ??= this.#opening.start().then(() => this.#follow()))
  }

  /**
   * Throws instead of giving undefined: PROFILE_UNAVAILABLE after a failure, otherwise LOCKED.
   * Check `hasApp` first where a profile may not be open yet.
   */
  get app(): VelmarchApp {
    const app = this.lock?.app
    if (!app) throw unavailableError(this.failure ? 'unavailable' : 'locked')
    return app
  }

  get hasApp(): boolean {
    return Boolean(this.lock?.app)
  }

  get lock(): LockController | undefined {
    return this.#opening.lock
  }

  get failure(): ProfileFailure | undefined {
    return this.#opening.failure
  }

  get isClosed(): boolean {
    return this.#isClosed
  }

  /**
   * Without a lock the answer is true, so nothing is served before the profile is open.
   * `lockStatus` differs on purpose: it reports no lock then, and windows show no lock screen.
   */
  isLocked(): boolean {
    return this.lock?.isLocked() ?? true
  }

  lockStatus(): LockState {
    return this.lock && !this.failure ? this.lock.status() : NO_LOCK
  }

  profileStatus(): ProfileStatus {
    return this.#opening.status()
  }

  whileOpening<Result>(run: () => Promise<Result>): Promise<Result> {
    return this.#opening.whileOpening(run)
  }

  /**
   * Returns the error rather than throwing it; undefined means that the request may go on. The
   * channel is put into the details.
   */
  readonly gate: Gate = (request) => {
    const unavailability = this.#unavailability()
    if (!unavailability || passes(request, unavailability)) return undefined
    return unavailableError(unavailability, { channel: request.channel })
  }

  /**
   * Checks again after each change, since a change need not be an unlock. A closed profile is
   * checked for before waiting: its signal has already been aborted, and the event would not come
   * again.
   */
  readonly unlocked = async (): Promise<void> => {
    while (this.isLocked()) {
      if (this.#isClosed) throw unavailableError('closed')
      await once(this.#lockChange.signal, 'abort')
    }
  }

  /** The question must not show above the lock screen: it closes at a lock, and is asked again after the unlock. */
  async confirm(question: Question): Promise<boolean> {
    while (!this.#isClosed) {
      // Taken before the question is asked, so that an abort shows whether the lock changed in the
      // meantime.
      const { signal } = this.#lockChange
      if (this.isLocked()) await once(signal, 'abort')
      else {
        const isAgreed = await this.options.confirm({ ...question, signal })
        // An answer given after the abort does not count. The loop then waits for the unlock and
        // asks again, or ends with false if the profile has closed.
        if (!signal.aborted) return isAgreed
      }
    }
    return false
  }

  /**
   * The signal is taken out of the notice because the broker gets it separately. A cancelled
   * notice counts as not accepted.
   */
  async notify({ signal, ...notice }: Question): Promise<boolean> {
    // It is cancelled when the profile closes.
    const { accept } = await this.prompts.request('notice', notice, signal).catch(() => ({ accept: false }))
    return accept
  }

  onSystemSleep(): void {
    // The check for an app is needed because the getter throws while no profile is open.
    if (this.hasApp && this.app.settings.get()['security.lockOnSleep']) this.app.lock.lockNow()
  }

  abstract linkedConnect(hostId: string): Promise<LinkedConnect | null>

  core(): Promise<CoreClient> {
    return this.options.core.client()
  }

  sessions(): Promise<SessionManager> {
    return this.sessionLayer.manager()
  }

  /**
   * Unlike `sessions()`, this does not bring up a manager; callers must handle undefined.
   */
  get liveSessions(): SessionManager | undefined {
    return this.sessionLayer.live
  }

  pageOf(progressId: string): number | undefined {
    return this.sessionLayer.pageOf(progressId)
  }

  get liveExtras(): SessionExtras | undefined {
    return this.sessionLayer.liveExtras
  }

  /** The computer has a new address or has woken up: pending reconnects try at once. */
  onNetworkChange(): void {
    this.liveSessions?.onNetworkChange()
    this.liveSessions?.forwards.onNetworkChange()
  }

  onPageReady(pageId: number): void {
    void this.#emitter.emit('pageReady', pageId)
    // Later pages call this too, but a promise that is already resolved ignores it.
    this.#hasPage.resolve()
  }

  /** The page has closed, crashed or been reloaded. Never fails. */
  closeSessionsOwnedBy(pageId: number): Promise<void> {
    return this.#emitter.emit('pageLost', pageId)
  }

  async close(): Promise<void> {
    if (this.#isClosed) return
    // Set before the abort, so that whoever wakes up sees a closed profile and stops waiting.
    this.#isClosed = true
    this.#lockChange.abort()
    await runEvery([
      // The profile may still be opening. Whoever started that gets its failure.
      () => Promise.allSettled([this.#started, this.lock?.settled()]),
      ...CLOSING_ORDER.flatMap((now) =>
        this.#closingSteps.filter(({ stage }) => stage === now).map(({ step }) => step),
      ),
      () => this.#subscriptions?.forEach((stop) => stop()),
      () => this.#emitter.clear(),
      () => this.options.events.forgetMissed(),
      () => this.lock?.app?.close(),
    ])
  }

  /**
   * The order matters. A failure comes first, so a failed profile says 'unavailable' even after
   * closing, and 'closed' comes before the lock, so nobody is sent to a lock screen that leads
   * nowhere.
   */
  #unavailability(): Unavailability | undefined {
    if (this.failure) return 'unavailable'
    if (this.#isClosed) return 'closed'
    if (!this.isLocked()) return undefined
    return this.lock?.setupPending ? 'setup' : 'locked'
  }

  /** Connects the open profile to windows and services, once. */
  #follow(): void {
    const app = this.lock?.app
    // Called after `start` and at each lock change, because either can be the moment when the app
    // appears. The guard keeps it from subscribing twice, or after closing.
    if (!app || this.#subscriptions || this.#isClosed) return
    const { events, language } = this.options
    // Windows get entity changes combined, while services get each one at once through
    // 'entitiesChanged'.
    const changes = coalesceChanges((change) => events.emit('entities.changed', change))
    let current = app.settings.get()
    this.#subscriptions = [
      app.settings.onChange((settings) => {
        const previous = current
        // Replaced before anyone is told. A listener that changes the settings again then gets the
        // right previous ones.
        current = settings
        events.emit('settings.changed', rendererSettings(settings))
        void language.choose(settings.language)
        void this.#emitter.emit('settingsChanged', settings, previous)
      }),
      app.policy.onChange(() => void this.#emitter.emit('policiesChanged')),
      app.lock.onChange(() => this.#onLockChange()),
      app.entities.context.onChange((change) => {
        changes.push(change)
        void this.#emitter.emit('entitiesChanged', change)
      }),
      app.onAccessEnded((vaultId) => void this.#emitter.emit('accessEnded', vaultId)),
      app.accountLink.onSyncState((state) => {
        events.emit('sync.state', state)
        void this.#emitter.emit('syncState', state)
      }),
      app.accountLink.onAccountChange(() => events.emit('account.changed', {})),
      app.folderSync.onStatus((status) => events.emit('folderSync.status', status)),
      app.accountLink.onAccountEnded((code) => {
        // The end of an account can change both, so windows get the settings and the lock state
        // anew.
        events.emit('settings.changed', rendererSettings(app.settings.get()))
        events.emit('lock.state', this.lockStatus())
        void this.#emitter.emit('accountEnded', code)
      }),
      () => changes.dispose(),
    ]
    void language.choose(current.language)
    void this.#emitter.emit('opened', app)
    this.#hasOpened.resolve(app)
    // The subscription above reports later changes, so the present state is sent once here. It
    // follows 'opened', so services have heard of the app first.
    void this.#emitter.emit('syncState', app.accountLink.syncState)
  }

  /** Locking closes nothing. Windows get the events that they missed at the unlock. */
  #onLockChange(): void {
    const { events } = this.options
    events.emit('lock.state', this.lockStatus())
    // Before the waiting requests are woken and before 'unlocked', so at the first unlock services
    // hear 'opened' first.
    this.#follow()
    this.#lockChange.abort()
    // A controller can be aborted once, so each change needs a new one. Those who waited on the
    // old signal continue after this method has gone on, and then find the new state.
    this.#lockChange = new AbortController()
    if (this.isLocked()) {
      this.options.closeWindowOverlays()
      return void this.#emitter.emit('locked')
    }
    void this.#emitter.emit('unlocked')
    // Follows the lock state sent above, so windows know that they are unlocked when the missed
    // events arrive.
    events.resendMissed()
    // No ids, but all types: windows should read everything again, whatever changed during the
    // lock.
    events.emit('entities.changed', { types: [...ENTITY_TYPES], ids: [] })
    events.emit('settings.changed', rendererSettings(this.app.settings.get()))
  }
}

/** Runs all steps in order, even after a failure: the database must not stay open. Then throws the first failure. */
async function runEvery(steps: (() => unknown)[]): Promise<void> {
  const failures: unknown[] = []
  // One step at a time, since later steps rely on earlier ones being done. If the second and
  // fourth of five fail, the fifth still runs, and the error of the second is thrown.
  for (const step of steps) await Promise.try(step).catch((error: unknown) => failures.push(error))
  if (failures.length > 0) throw failures[0]
}
