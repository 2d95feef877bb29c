import type { CoreClient } from '#rpc/client'
import { Connector } from '#sessions/connect/connector'
import { SessionManager } from '#sessions/session/manager'
import type { EventBus } from './ipc/event-bus.ts'
import { PromptBroker } from './ipc/prompt-broker.ts'
import { StreamBridge } from './ipc/stream-bridge.ts'

export interface CorePort {
  client(): Promise<CoreClient>
  onCrash(listener: () => void): () => void
}

/** Owns what lives as long as the open profile, and is the one way by which handlers reach it. */
export class AppContainer {
  readonly bridge: StreamBridge
  readonly prompts: PromptBroker
  readonly #core: CorePort
  readonly #events: EventBus
  readonly #stopListening: () => void
  #sessions: Promise<SessionManager> | undefined
  #liveSessions: SessionManager | undefined

  constructor(core: CorePort, events: EventBus) {
    this.#core = core
    this.#events = events
    this.bridge = new StreamBridge(
      (sessionId, data, owner) =>
        owner === undefined
          ? events.emit('session.data', { sessionId, data })
          : events.emitTo(owner, 'session.data', { sessionId, data }),
      () => false,
    )
    this.prompts = new PromptBroker((message) => {
      const progressId = 'progressId' in message.payload ? message.payload.progressId : undefined
      const owner = progressId === undefined ? undefined : this.bridge.ownerOf(progressId)
      if (owner === undefined || events.emitTo(owner, 'prompt.request', message) === 0)
        events.emitFocused('prompt.request', message)
    })
    this.#stopListening = core.onCrash(() => this.#onCrash())
  }

  /** The session manager; the first call starts the core. */
  sessions(): Promise<SessionManager> {
    this.#sessions ??= this.#wire().catch((error: unknown) => {
      this.#sessions = undefined
      throw error
    })
    return this.#sessions
  }

  /** Only when it already runs: never starts the core. */
  get liveSessions(): SessionManager | undefined {
    return this.#liveSessions
  }

  async closeSessionsOwnedBy(pageId: number): Promise<void> {
    // The list is copied first: the page may open new sessions while the old ones close.
    await Promise.all(
      this.bridge.sessionsOwnedBy(pageId).map(async (id) => {
        await this.#liveSessions?.close(id)
        this.bridge.detach(id)
      }),
    )
  }

  async close(): Promise<void> {
    this.#stopListening()
    this.prompts.cancelAll('Velmarch is shutting down')
    await this.#liveSessions?.dispose()
    this.bridge.detachAll()
  }

  async #wire(): Promise<SessionManager> {
    const core = await this.#core.client()
    const sessions = new SessionManager(core, new Connector(core, this.prompts))
    sessions.onSession((id) => this.bridge.attach(sessions, id))
    sessions.onState((event) => this.#events.emit('session.state', event))
    this.#liveSessions = sessions
    return sessions
  }

  #onCrash(): void {
    // The sessions have ended with their streams and say so themselves; the next one starts a new core.
    this.#sessions = undefined
    this.#liveSessions = undefined
    this.prompts.cancelAll('velmarch-core stopped')
    this.bridge.detachAll()
  }
}
