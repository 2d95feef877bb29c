import type { CoreClient } from '#rpc/client'
import type { EventBus } from '../ipc/event-bus.ts'

/** The core outlives every profile; the first `client()` starts it. */
export interface CorePort {
  client(): Promise<CoreClient>
  onCrash(listener: () => void): () => void
}

export type Platform = 'linux' | 'darwin' | 'win32'

/** What a container is given of the process around it. */
export interface AppContainerOptions {
  appVersion: string
  platform: Platform
  deviceName: string
  core: CorePort
  events: EventBus
  promptTimeoutMs?: number
  ackTimeoutMs?: number
}
