import { VelmarchError } from '#core-model/errors'
import { Connector } from '#sessions/road/connector'
import { SessionManager } from '#sessions/road/manager'
import { PromptBroker } from '../ipc/prompt-broker.ts'
import { StreamBridge } from '../ipc/stream-bridge.ts'
import type { AppContainer } from './container.ts'

/** What runs on the core: made when first needed, dropped when the core dies, and made again at the next need. */
export class SessionLayer {
  readonly bridge: StreamBridge
  readonly prompts: PromptBroker
  readonly #container: AppContainer
  readonly #stopListening: () => void
  #wiring: Promise<SessionManager> | undefined
  #live: SessionManager | undefined

  constructor(container: AppContainer) {
    const { core, events, ackTimeoutMs, promptTimeoutMs } = container.options
    this.#container = container
    this.bridge = new StreamBridge(
      (sessionId, data, owner) =>
        owner === undefined
          ? events.emit('session.data', { sessionId, data })
          : events.emitTo(owner, 'session.data', { sessionId, data }),
      () => container.isLocked(),
      ackTimeoutMs,
    )
    this.prompts = new PromptBroker((message) => {
      const progressId = 'progressId' in message.payload ? message.payload.progressId : undefined
      const owner = progressId === undefined ? undefined : this.bridge.ownerOf(progressId)
      if (owner === undefined || events.emitTo(owner, 'prompt.request', message) === 0)
        events.emitFocused('prompt.request', message)
    }, promptTimeoutMs)
    this.#stopListening = core.onCrash(() => this.#onCrash())
  }

  /** The first call starts the core. */
  manager(): Promise<SessionManager> {
    this.#wiring ??= this.#wire().catch((error: unknown) => {
      this.#wiring = undefined
      throw error
    })
    return this.#wiring
  }

  /** Only when it already runs: never starts the core. */
  get live(): SessionManager | undefined {
    return this.#live
  }

  async closeOwnedBy(pageId: number): Promise<void> {
    // The list is copied first: the page may open new sessions while the old ones close.
    await Promise.all(
      this.bridge.sessionsOwnedBy(pageId).map(async (id) => {
        await this.#live?.close(id)
        this.bridge.detach(id)
      }),
    )
  }

  /** At an unlock: what windows missed of sessions under the lock. */
  catchUp(): void {
    this.bridge.flush()
    this.prompts.resendPending()
  }

  async close(): Promise<void> {
    this.#stopListening()
    this.#wiring = undefined
    this.prompts.cancelAll('Velmarch is shutting down')
    await this.#live?.dispose()
    this.bridge.detachAll()
  }

  async #wire(): Promise<SessionManager> {
    const { options } = this.#container
    this.#assertOpen()
    const core = await options.core.client()
    this.#assertOpen()
    const sessions = new SessionManager(core, new Connector(core, this.prompts))
    sessions.onSession((id) => this.bridge.attach(sessions, id))
    sessions.onState((event) => options.events.emit('session.state', event))
    this.#live = sessions
    return sessions
  }

  #assertOpen(): void {
    if (this.#container.isClosed) throw new VelmarchError('CLOSED', 'Velmarch is shutting down')
  }

  #onCrash(): void {
    // The sessions have ended with their streams and say so themselves; the next one starts a new core.
    this.#wiring = undefined
    this.#live = undefined
    this.prompts.cancelAll('velmarch-core stopped')
    this.bridge.detachAll()
  }
}
