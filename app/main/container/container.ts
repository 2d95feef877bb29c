import type { CoreClient } from '#rpc/client'
import { SaveGrants } from '#sessions/save-grants'
import type { SessionManager } from '#sessions/road/manager'
import type { PromptBroker } from '../ipc/prompt-broker.ts'
import type { StreamBridge } from '../ipc/stream-bridge.ts'
import type { AppContainerOptions } from './options.ts'
import { SessionLayer } from './sessions.ts'

/**
 * Owns what lives as long as one profile is open, and is the one way by which handlers reach it. A service is a member
 * here and a line in `close`; what it takes to wire one stands in a file of its own beside this.
 */
export class AppContainer {
  readonly options: AppContainerOptions
  readonly saveGrants = new SaveGrants()
  readonly sessionLayer: SessionLayer
  readonly bridge: StreamBridge
  readonly prompts: PromptBroker
  #isClosed = false

  constructor(options: AppContainerOptions) {
    this.options = options
    this.sessionLayer = new SessionLayer(this)
    this.bridge = this.sessionLayer.bridge
    this.prompts = this.sessionLayer.prompts
  }

  /** From the moment `close` begins. */
  get isClosed(): boolean {
    return this.#isClosed
  }

  isLocked(): boolean {
    return false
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

  /** The page has closed, crashed or been loaded anew. */
  closeSessionsOwnedBy(pageId: number): Promise<void> {
    return this.sessionLayer.closeOwnedBy(pageId)
  }

  async close(): Promise<void> {
    if (this.#isClosed) return
    this.#isClosed = true
    await runEvery([() => this.sessionLayer.close()])
  }
}

/** One after the other, also after a failure: the database must not stay open. Fails with the first failure. */
async function runEvery(steps: (() => unknown)[]): Promise<void> {
  const failures: unknown[] = []
  for (const step of steps) await Promise.try(step).catch((error: unknown) => failures.push(error))
  if (failures.length > 0) throw failures[0]
}
