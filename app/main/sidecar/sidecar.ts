import { Emitter } from '#core-model/emitter'
import { createLogger } from '#core-model/logger'
import { CoreClient } from '#rpc/client'
import { spawnStdioTransport } from './transport.ts'

const CLIENT_NAME = 'velmarch-desktop'
/** The last delay is repeated. */
const DEFAULT_BACKOFF_MS = [500, 1000, 2000, 4000, 8000, 16_000, 30_000]
/** After running this long, a crash is not a failed start, so the delays begin again. */
const STABLE_AFTER_MS = 60_000
/** A core that does not answer "core.shutdown" must not keep the application from quitting. */
const SHUTDOWN_MS = 2000

export interface SidecarOptions {
  binPath: string
  spawn?: typeof spawnStdioTransport
  backoffMs?: readonly number[]
  stableAfterMs?: number
  onStderr?: (line: string) => void
}

/** The one core process of the application: starts it when first needed, and again when it dies. */
export class Sidecar {
  readonly #options: Required<SidecarOptions>
  readonly #logger = createLogger('sidecar')
  readonly #crashes = new Emitter<[error?: Error]>(this.#logger.warn, 'sidecar listener threw')
  #current: Promise<CoreClient> | undefined
  /** The latest client, whether or not the core has answered the greeting. */
  #client: CoreClient | undefined
  #version: string | undefined
  #capabilities: string[] = []
  #attempts = 0
  #startedAt = 0
  #isStopped = false
  #restartTimer: NodeJS.Timeout | undefined

  constructor(options: SidecarOptions) {
    this.#options = {
      spawn: spawnStdioTransport,
      backoffMs: DEFAULT_BACKOFF_MS,
      stableAfterMs: STABLE_AFTER_MS,
      onStderr: (line) => this.#logger.debug(line),
      ...options,
    }
  }

  get coreVersion(): string | undefined {
    return this.#version
  }

  get capabilities(): readonly string[] {
    return this.#capabilities
  }

  get running(): boolean {
    return this.#current !== undefined
  }

  /** Simultaneous callers share one start. */
  async client(): Promise<CoreClient> {
    if (this.#isStopped) throw new Error('sidecar stopped')
    const current = (this.#current ??= this.#start())
    try {
      return await current
    } catch (error) {
      if (this.#current === current) this.#current = undefined
      throw error
    }
  }

  /** Called when a running core ends without being stopped. */
  onCrash(callback: (error?: Error) => void): () => void {
    return this.#crashes.on(callback)
  }

  async stop(): Promise<void> {
    this.#isStopped = true
    clearTimeout(this.#restartTimer)
    const current = this.#current
    this.#current = undefined
    // The core is closed next, whatever the result.
    const shutdown = current?.then((client) => client.request('core.shutdown', {})).catch(() => {})
    await Promise.race([shutdown, new Promise((resolve) => setTimeout(resolve, SHUTDOWN_MS).unref())])
    this.#client?.close()
  }

  async #start(): Promise<CoreClient> {
    const { spawn, binPath, onStderr } = this.#options
    const client = new CoreClient(spawn(binPath, [], { onStderr }), { clientName: CLIENT_NAME })
    this.#client = client
    try {
      const { version, capabilities } = await client.hello()
      this.#version = version
      this.#capabilities = [...capabilities]
    } catch (error) {
      client.close()
      throw error
    }
    this.#startedAt = performance.now()
    client.onClose((error) => this.#crashed(error))
    this.#logger.info('velmarch-core connected', { version: this.#version })
    return client
  }

  #crashed(error?: Error): void {
    if (this.#isStopped) return
    this.#current = undefined
    this.#logger.warn('velmarch-core exited', { error: error?.message })
    this.#crashes.emit(error)
    if (performance.now() - this.#startedAt >= this.#options.stableAfterMs) this.#attempts = 0
    this.#scheduleRestart()
  }

  #scheduleRestart(): void {
    if (this.#isStopped || this.#restartTimer) return
    const { backoffMs } = this.#options
    const wait = backoffMs[this.#attempts] ?? backoffMs.at(-1)
    this.#attempts++
    this.#restartTimer = setTimeout(() => void this.#restart(), wait)
  }

  async #restart(): Promise<void> {
    this.#restartTimer = undefined
    try {
      await this.client()
    } catch (error) {
      if (this.#isStopped) return
      this.#logger.error('velmarch-core restart failed', { error: String(error) })
      this.#scheduleRestart()
    }
  }
}
