import { isDeepStrictEqual } from 'node:util'
import type { EntityType } from '#core-model/base'
import type { LeftBehind } from '#contract/ipc/views/sessions'
import { hasAttemptEnded } from '#core-model/connect/connect-progress'
import { errorWithText } from '#core-model/error-text'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'
import type { PromptRequestMessage } from '#core-model/connect/prompts'
import type { CoreClient } from '#rpc/client'
import { RpcErrorCode } from '#rpc/errors'
import type { RpcErrorData } from '#rpc/types'
import type { SessionDeps } from '#sessions/connect/ports'
import { errorKind } from '#sessions/connect/errors'
import { SessionExtras } from '#sessions/typing/session-extras'
import { TouchNotices } from '#sessions/connect/touch-notices'
import { SessionManager } from '#sessions/session/manager'
import { UNFINISHED_META } from '#sessions/transfers/unfinished'
import type { ProfileContext, SessionWiring } from '../context/context.ts'
import type { EventBus } from '../ipc/event-bus.ts'
import { PromptBroker } from '../ipc/prompt-broker.ts'
import { StreamBridge } from '../ipc/stream-bridge.ts'
import type { ProfileEmitter } from './events.ts'
import { profileDeps } from './session-deps.ts'

export const CORE_CRASHED: RpcErrorData = {
  code: RpcErrorCode.RPC_INTERNAL_ERROR,
  kind: 'CORE_CRASHED',
  message: 'velmarch-core stopped unexpectedly',
}

/** Records that decide where hosts and forwards lead. */
const LEADING_TYPES: readonly EntityType[] = ['port_forward_rule', 'host', 'group', 'identity', 'personal_credential']

const logger = createLogger('container')

/** Terminals and file channels that are about to be closed. */
export interface Closing {
  sessionIds: readonly string[]
  sftpIds: readonly string[]
}

/** All that runs on the core: created when first needed, dropped when the core dies, and created again when needed. */
export class SessionLayer {
  readonly bridge: StreamBridge
  readonly prompts: PromptBroker
  /** The page behind each connection attempt that belongs to no session, by progress id. */
  readonly progressOwners = new Map<string, number>()
  /** The page that opened an SFTP channel, by its id. */
  readonly sftpOwners = new Map<string, number>()
  readonly #context: ProfileContext
  readonly #emitter: ProfileEmitter
  readonly #events: EventBus
  readonly #pages = new Map<number, AbortController>()
  readonly #comparisons = new TaskQueue()
  #leftBehind: LeftBehind = { sessionIds: [], sftpIds: [] }
  #wiring: SessionWiring | undefined

  constructor(context: ProfileContext, emitter: ProfileEmitter) {
    const { core, events, ackTimeoutMs, promptTimeoutMs } = context.options
    this.#context = context
    this.#emitter = emitter
    this.#events = events
    this.bridge = new StreamBridge(
      (output, owner) =>
        owner === undefined ? events.emit('session.data', output) : events.emitTo(owner, 'session.data', output),
      ackTimeoutMs,
    )
    this.prompts = new PromptBroker(
      (message) => this.#showPrompt(message),
      (promptId) => events.emit('prompt.withdrawn', { promptId }),
      () => context.isLocked(),
      promptTimeoutMs,
    )

    context.on('shown', () => this.#autoStartForwards())
    for (const event of ['locked', 'accountEnded'] as const)
      context.on(event, () => this.live?.connections.auth.forgetPassphrases())
    context.on('unlocked', () => this.prompts.resendPending())
    context.on('entitiesChanged', async ({ types, moved }) => {
      // First, or the forwards of moved rules would end like those of deleted ones.
      if (moved) {
        this.live?.follow(moved)
        this.liveExtras?.follow(moved)
      }
      const forwards = this.live?.forwards
      if (types.includes('port_forward_rule')) await forwards?.stopDeleted()
      if (!types.some((type) => LEADING_TYPES.includes(type))) return
      await Promise.all([forwards?.compareWithSaved(), this.#reportLeftBehind()])
    })
    context.on('accessEnded', (vaultId) => this.live?.endVault(vaultId))
    context.on('policiesChanged', () => this.live?.forwards.stopForbidden())
    context.on('pageReady', () => this.prompts.resendPending())
    context.on('pageLost', (pageId) => this.#closeOwnedBy(pageId))
    context.onClose(
      'services',
      core.onCrash(() => this.#onCrash()),
    )
    context.onClose('sessions', () => this.#close())
  }

  /** The first call starts the core. */
  async wiring(): Promise<SessionWiring> {
    this.#assertOpen()
    if (this.#wiring) return this.#wiring
    const core = await this.#context.core()
    this.#assertOpen()
    return this.#wiring ?? this.#wire(core)
  }

  async manager(): Promise<SessionManager> {
    return (await this.wiring()).manager
  }

  /** Undefined while the core is not running: never starts it. */
  get live(): SessionManager | undefined {
    return this.#wiring?.manager
  }

  get liveExtras(): SessionExtras | undefined {
    return this.#wiring?.extras
  }

  pageOf(progressId: string): number | undefined {
    return this.bridge.ownerOf(progressId) ?? this.progressOwners.get(progressId)
  }

  /** The terminals and file channels that end with these pages. */
  ownedBy(pageIds: readonly number[]): Closing {
    const sftpIds = [...this.sftpOwners].filter(([, owner]) => pageIds.includes(owner)).map(([sftpId]) => sftpId)
    return { sessionIds: pageIds.flatMap((pageId) => this.bridge.sessionsOwnedBy(pageId)), sftpIds }
  }

  /** Never starts the core. */
  async hasUnfinishedTransfers(): Promise<boolean> {
    const saved = await profileDeps(() => this.#context.app).meta.get(UNFINISHED_META)
    return Array.isArray(saved) && saved.length > 0
  }

  /**
   * Aborts when the current page of the window goes. To open something for a page, take this before the first await.
   */
  pageSignal(pageId: number): AbortSignal {
    const page = this.#pages.get(pageId) ?? new AbortController()
    this.#pages.set(pageId, page)
    return page.signal
  }

  /** Closes first what reads and writes through the channel. */
  async closeSftp(sftpId: string): Promise<void> {
    this.sftpOwners.delete(sftpId)
    await this.#emitter.emit('sftpClosing', sftpId)
    await this.live?.sftps.close(sftpId)
  }

  /** Windows then open such a host anew, instead of showing what is open. */
  async #reportLeftBehind(): Promise<void> {
    await this.#comparisons.run(async () => {
      const leftBehind = await this.live?.leftBehind()
      if (!leftBehind || isDeepStrictEqual(leftBehind, this.#leftBehind)) return
      this.#leftBehind = leftBehind
      this.#events.emit('session.leftBehind', leftBehind)
    })
  }

  /** Starts the core only if a rule asks for it. */
  async #autoStartForwards(): Promise<void> {
    try {
      const rules = await this.#context.app.entities.listAll('port_forward_rule')
      if (rules.some(({ autoStart }) => autoStart === 'on-app-start'))
        await (await this.manager()).forwards.startAppRules()
    } catch (error) {
      logger.warn('auto-start forwards failed', { error })
    }
  }

  /** The lists are made before the first await: a reloaded page has the same id, and may open new ones. */
  async #closeOwnedBy(pageId: number): Promise<void> {
    this.#pages.get(pageId)?.abort(errorWithText('CANCELLED'))
    this.#pages.delete(pageId)
    const manager = this.live
    if (!manager) return
    for (const id of takeOwnedBy(this.progressOwners, pageId)) manager.cancelConnect(id)
    const channels = takeOwnedBy(this.sftpOwners, pageId).map((sftpId) =>
      this.closeSftp(sftpId).catch((error: unknown) => {
        // It closed with its connection.
        if (errorKind(error) === 'NOT_FOUND') return
        logger.warn('closing an SFTP channel owned by a gone window failed', { sftpId, error })
      }),
    )
    await Promise.all([...channels, ...this.bridge.sessionsOwnedBy(pageId).map((id) => manager.close(id))])
  }

  /** The core keeps running for the next profile, so nothing of this one may stay on it. */
  async #close(): Promise<void> {
    this.prompts.cancelAll('Velmarch is shutting down')
    const manager = this.live
    await Promise.all([this.#unwire(), manager?.closeAll()])
    await manager?.dispose()
  }

  #wire(core: CoreClient): SessionWiring {
    const events = this.#events
    const context = this.#context
    const deps: SessionDeps = {
      ...profileDeps(() => context.app, context.options.home),
      linkedConnect: (hostId) => context.linkedConnect(hostId),
      core,
      prompts: this.prompts,
    }
    const manager = new SessionManager(deps)
    const extras = new SessionExtras(manager, deps)
    const touches = new TouchNotices(manager, deps)
    const offs = [
      manager.onSession((session) => this.bridge.attach(session)),
      manager.onSessionRemoved((sessionId) => this.bridge.detach(sessionId)),
      manager.onState((event) => events.emit('session.state', event)),
      manager.onState(({ sessionId, state }) => {
        const { connection } = manager.session(sessionId)
        if (state === 'ready' && connection) void manager.osDetect.detectAndStore(connection)
      }),
      extras.onWait((sessionId, name) => events.emit('snippets.waits', { sessionId, name })),
      manager.onCutLine((sessionId, isCut) => events.emit('session.cutLine', { sessionId, isCut })),
      manager.onUnsent((text) => events.emit('session.unsent', text)),
      manager.progress.onChange((id, progress) => {
        events.emit('session.progress', { id, progress })
        if (!progress || hasAttemptEnded(progress)) this.prompts.cancelFor(id)
        if (!progress) this.progressOwners.delete(id)
      }),
      // A session that was left behind reconnects to where its host leads now.
      manager.connections.onConnected(() => {
        if (this.#leftBehind.sessionIds.length > 0) void this.#reportLeftBehind()
      }),
      manager.sftps.onLost((sftpId) => {
        events.emit('sftp.state', { sftpId, isOpen: false, isReturning: manager.sftps.isReturning(sftpId) })
      }),
      manager.sftps.onReturned((sftpId) => events.emit('sftp.state', { sftpId, isOpen: true })),
      manager.transfers.onSwept((count) => events.emit('xfer.swept', { count })),
      manager.forwards.onStatus((status) => events.emit('fwd.state', status)),
      manager.connections.auth.onUnsaved((label) => events.emitFocused('auth.unsaved', { label })),
      core.onNotification('auth.touch', (touch) => {
        void touches.touchNotice(touch).then((notice) => notice && events.emit('auth.touch', notice))
      }),
      core.onNotification('fs.removing', (note) => events.emit('fs.removing', note)),
      core.onNotification('xfer.progress', (note) => events.emit('xfer.progress', note)),
      core.onNotification('xfer.done', (note) => events.emit('xfer.done', note)),
    ]
    const wiring = { manager, core, deps, extras, offs }
    this.#wiring = wiring
    void this.#emitter.emit('sessionsMade', wiring)
    return wiring
  }

  /** Disconnects everything at once. The promise settles when the last commands are saved. */
  async #unwire(): Promise<void> {
    const wiring = this.#wiring
    if (!wiring) return
    this.#wiring = undefined
    for (const off of wiring.offs) off()
    this.bridge.detachAll()
    // A new core may reuse the same ids.
    this.progressOwners.clear()
    this.sftpOwners.clear()
    await Promise.all([this.#emitter.emit('sessionsDropped'), wiring.extras.dispose()])
  }

  #onCrash(): void {
    void this.#emitter.emit('coreCrashed')
    const manager = this.live
    if (!manager) return
    this.prompts.cancelAll('velmarch-core stopped')
    // Makes the windows close their connection screens and the questions in them.
    for (const { id, phase } of manager.progress.list())
      if (phase === 'connecting' || phase === 'retrying')
        manager.progress.apply(id, { type: 'failed', error: CORE_CRASHED })
    for (const done of manager.failAll(CORE_CRASHED)) this.#events.emit('xfer.done', done)
    void this.#unwire()
    manager.dispose().catch((error: unknown) => logger.warn('disposing the session manager failed', { error }))
  }

  #showPrompt(message: PromptRequestMessage): void {
    const id = 'progressId' in message.payload ? message.payload.progressId : undefined
    const owner = id === undefined ? undefined : this.pageOf(id)
    if (owner === undefined || this.#events.emitTo(owner, 'prompt.request', message) === 0)
      this.#events.emitFocused('prompt.request', message)
  }

  #assertOpen(): void {
    if (this.#context.isClosed) throw errorWithText('CLOSED')
  }
}

function takeOwnedBy(owners: Map<string, number>, pageId: number): string[] {
  const ids = [...owners].filter(([, owner]) => owner === pageId).map(([id]) => id)
  for (const id of ids) owners.delete(id)
  return ids
}
