import { once } from 'node:events'
import { setImmediate as laterTurn } from 'node:timers/promises'
import type { ProfileStatus } from '#contract/ipc/views/profiles'
import { ENTITY_TYPES } from '#core-model/base'
import type { LockState } from '#core-model/settings/lock-state'
import type { CoreClient } from '#rpc/client'
import type { VelmarchApp } from '#services/app'
import { DeviceDiscovery } from '#sessions/discovery'
import { LinkHandler } from '#sessions/links'
import { TeamPresence } from '#sessions/presence'
import { SaveGrants } from '#sessions/save-grants'
import type { SessionManager } from '#sessions/session/manager'
import { coalesceChanges } from '#store/coalesce'
import type { PromptBroker } from '../ipc/prompt-broker.ts'
import type { Gate } from '../ipc/router.ts'
import { rendererSettings } from '../ipc/secret-mask.ts'
import type { StreamBridge } from '../ipc/stream-bridge.ts'
import type { ProfileFailure } from '../profile/failure.ts'
import type { LockController } from '../profile/lock-controller.ts'
import type { ProfilePaths } from '../profile/paths.ts'
import { FileServices } from './files.ts'
import { type Hindrance, hindered, isActivity, passes } from './gate.ts'
import { ProfileOpening } from './opening.ts'
import type { AppContainerOptions, Question } from './options.ts'
import { presencePorts } from './presence.ts'
import { SessionLayer } from './sessions.ts'

/** There is no lock screen to show, and nothing that a PIN would open. */
const NO_LOCK: LockState = { locked: false, hasPin: false, mode: 'pin', failedAttempts: 0 }

/**
 * Owns what lives as long as one profile is open, and is the one way by which handlers reach it. A service is a member
 * here and a line in `close`; what it takes to wire one stands in a file of its own beside this.
 */
export class AppContainer {
  readonly options: AppContainerOptions
  readonly paths: ProfilePaths
  readonly saveGrants = new SaveGrants()
  readonly sessionLayer: SessionLayer
  readonly bridge: StreamBridge
  readonly prompts: PromptBroker
  readonly files: FileServices
  readonly links: LinkHandler
  readonly discovery = new DeviceDiscovery(() => this.core())
  readonly presence = new TeamPresence(presencePorts(this))

  readonly #opening: ProfileOpening
  #subscriptions: (() => void)[] = []
  #started: Promise<void> | undefined
  #isClosed = false
  /** Aborted by the next lock, unlock or close. */
  #lockChange = new AbortController()

  constructor(options: AppContainerOptions) {
    const { events } = options
    this.options = options
    this.paths = options.paths
    this.#opening = new ProfileOpening(options, {
      opened: (app) => this.#follow(app),
      lockChanged: () => this.#onLockChange(),
    })
    this.sessionLayer = new SessionLayer(this)
    this.bridge = this.sessionLayer.bridge
    this.prompts = this.sessionLayer.prompts
    this.files = new FileServices(this)
    this.links = new LinkHandler({
      registrar: options.protocols,
      enabled: () => this.hasApp && this.app.settings.get()['links.handleSsh'],
      ready: () => !this.isLocked(),
      notify: () => events.emit('link.pending', {}),
    })
    this.discovery.onChange((state) => events.emit('discovery.state', state))
    this.presence.onChange((state) => events.emit('presence.state', state))
  }

  /** Ends when the profile is open or waits for its passphrase. A failure stays in `failure` as well. */
  start(): Promise<void> {
    return (this.#started ??= this.#opening.start())
  }

  /** Also while the app lock is locked. */
  get app(): VelmarchApp {
    const app = this.lock?.app
    if (!app) throw hindered(this.failure ? 'unavailable' : 'locked')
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

  /** From the moment `close` begins. */
  get isClosed(): boolean {
    return this.#isClosed
  }

  /** Also as long as the profile is not open. */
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

  readonly gate: Gate = (request) => {
    const hindrance = this.#hindrance()
    if (hindrance) return passes(request, hindrance) ? undefined : hindered(hindrance, { channel: request.channel })
    if (isActivity(request)) this.app.lock.touch()
    return undefined
  }

  /** The question would lie above the lock screen: it goes at a lock, and comes again at the unlock. */
  async confirm(question: Question): Promise<boolean> {
    while (!this.#isClosed) {
      const { signal } = this.#lockChange
      if (this.isLocked()) await once(signal, 'abort')
      else {
        const isAgreed = await this.options.confirm({ ...question, signal })
        if (!signal.aborted) return isAgreed
      }
    }
    return false
  }

  /** With the picture behind the terminals, where the backup holds one. */
  restoreBackup(bytes: Uint8Array, password: string) {
    const { exporter, settings } = this.app
    const device = async (record: unknown) => {
      const look = await this.files.terminalBackground.restore(record)
      if (look) await settings.set(look)
    }
    return exporter.restore(bytes, password, { device })
  }

  onSystemSleep(): void {
    if (this.hasApp && this.app.settings.get()['security.lockOnSleep']) this.app.lock.lockNow()
  }

  /** Starts the core if need be. */
  core(): Promise<CoreClient> {
    return this.options.core.client()
  }

  /** Starts the core if need be. */
  sessions(): Promise<SessionManager> {
    return this.sessionLayer.manager()
  }

  /** Never starts the core. */
  get liveSessions(): SessionManager | undefined {
    return this.sessionLayer.live
  }

  /** The computer has another address, or has woken: what waits to reconnect tries now. */
  onNetworkChange(): void {
    this.liveSessions?.onNetworkChange()
    this.liveSessions?.forwards.onNetworkChange()
  }

  /** The page has closed, crashed or been loaded anew. */
  closeSessionsOwnedBy(pageId: number): Promise<void> {
    return this.sessionLayer.closeOwnedBy(pageId)
  }

  async close(): Promise<void> {
    if (this.#isClosed) return
    this.#isClosed = true
    this.#lockChange.abort()
    await runEvery([
      // The profile may be opening just now. Whoever began that hears how it went.
      () => Promise.allSettled([this.#started, this.lock?.settled()]),
      () => this.discovery.reset(),
      () => this.presence.dispose(),
      () => this.files.close(),
      () => this.sessionLayer.close(),
      () => this.#subscriptions.forEach((stop) => stop()),
      () => this.options.events.forgetMissed(),
      () => this.lock?.app?.close(),
    ])
  }

  #hindrance(): Hindrance | undefined {
    if (this.failure) return 'unavailable'
    if (this.#isClosed) return 'closed'
    if (!this.isLocked()) return undefined
    return this.lock?.setupPending ? 'setup' : 'locked'
  }

  /** Ties the profile that has just opened to windows and services. */
  #follow(app: VelmarchApp): void {
    const { events, language } = this.options
    const changes = coalesceChanges((change) => events.emit('entities.changed', change))
    let { 'links.handleSsh': handlesLinks } = app.settings.get()
    this.#subscriptions = [
      app.settings.onChange((settings) => {
        events.emit('settings.changed', rendererSettings(settings))
        language.choose(settings.language)
        void this.presence.refresh()
        // Asking the system takes a program's start, and a setting changes with every tab.
        if (settings['links.handleSsh'] !== handlesLinks) void this.links.sync()
        handlesLinks = settings['links.handleSsh']
      }),
      app.lock.onChange(() => this.#onLockChange()),
      app.entities.context.onChange((change) => changes.push(change)),
      app.entities.context.onChange(({ types, ids }) => {
        const hasAccountEnded = types.length === ENTITY_TYPES.length && ids.length === 0
        if (hasAccountEnded) this.sessionLayer.forgetPassphrases()
      }),
      () => changes.dispose(),
    ]
    language.choose(app.settings.get().language)
    // By then the lock controller holds the profile, and `this.app` gives it.
    void laterTurn().then(() => this.sessionLayer.autoStartForwards())
  }

  /** Locking closes nothing. What windows did not hear meanwhile, they hear at the unlock. */
  #onLockChange(): void {
    const { events } = this.options
    events.emit('lock.state', this.lockStatus())
    this.#lockChange.abort()
    this.#lockChange = new AbortController()
    void this.presence.refresh()
    if (this.isLocked()) {
      this.options.uncoverWindows()
      this.discovery.reset()
      return this.sessionLayer.forgetPassphrases()
    }
    this.sessionLayer.catchUp()
    void this.links.sync()
    this.links.release()
    events.resendMissed()
    events.emit('entities.changed', { types: [...ENTITY_TYPES], ids: [] })
    events.emit('settings.changed', rendererSettings(this.app.settings.get()))
  }
}

/** One after the other, also after a failure: the database must not stay open. Fails with the first failure. */
async function runEvery(steps: (() => unknown)[]): Promise<void> {
  const failures: unknown[] = []
  for (const step of steps) await Promise.try(step).catch((error: unknown) => failures.push(error))
  if (failures.length > 0) throw failures[0]
}
