import type { DiscoveredDeviceView, DiscoveryState } from '#contract/ipc/views/network'
import { Emitter } from '#core-model/emitter'
import { createLogger } from '#core-model/logger'
import type { CoreClient } from '#rpc/client'
import type { DiscoveryDevice } from '#rpc/types'
import { toErrorData } from './connect/errors.ts'

const DISCOVERY_SCAN_MS = 10_000
const IDLE: DiscoveryState = { state: 'idle', devices: [], error: null }

const logger = createLogger('session-services:discovery')

interface Scan {
  subscriptions: (() => void)[]
  /** Set once the core has assigned an id to the search. */
  running?: { core: CoreClient; scanId: string }
}

/** Searches the local network for devices that announce themselves. */
export class DeviceDiscovery {
  readonly #core: () => Promise<CoreClient>
  readonly #changes = new Emitter<[DiscoveryState]>(logger.warn, 'discovery listener threw')
  #state = IDLE
  #scan: Scan | undefined

  /** `core` is only called when a search begins. */
  constructor(core: () => Promise<CoreClient>) {
    this.#core = core
  }

  /** The core stops a search that is still running. An error is reported in the state. */
  async start(timeoutMs = DISCOVERY_SCAN_MS): Promise<void> {
    const scan: Scan = { subscriptions: [] }
    this.#replace(scan, { ...IDLE, state: 'scanning' })
    try {
      const core = await this.#core()
      if (this.#scan === scan) await this.#search(scan, core, timeoutMs)
    } catch (error) {
      logger.warn('starting device discovery failed', { error: toErrorData(error) })
      if (this.#scan === scan) this.#fail(toErrorData(error))
    }
  }

  /** The devices that were found remain. */
  stop(): void {
    if (!this.#scan) return
    const { running } = this.#scan
    this.#replace(undefined, { ...this.#state, state: 'done' })
    // Rejects if the search has just ended by itself.
    running?.core.request('discovery.stop', { scanId: running.scanId }).catch(() => {})
  }

  reset(): void {
    this.stop()
    if (this.#state !== IDLE) this.#publish(IDLE)
  }

  snapshot(): DiscoveryState {
    return this.#state
  }

  onChange(listener: (state: DiscoveryState) => void): () => void {
    return this.#changes.on(listener)
  }

  async #search(scan: Scan, core: CoreClient, timeoutMs: number): Promise<void> {
    const named = core.request('discovery.start', { timeoutMs })
    // Before the response arrives, these events cannot be distinguished from the last ones of the previous search.
    const ifOwn = (scanId: string, act: () => void): void => {
      named.then((own) => own.scanId === scanId && this.#scan === scan && act()).catch(() => {})
    }
    scan.subscriptions = [
      core.onNotification('discovery.found', ({ scanId, device }) => ifOwn(scanId, () => this.#add(device))),
      core.onNotification('discovery.done', ({ scanId, reason, error }) =>
        ifOwn(scanId, () => {
          if (reason === 'error') this.#fail(error ?? { kind: 'INTERNAL', message: '' })
          else this.#replace(undefined, { ...this.#state, state: 'done' })
        }),
      ),
      core.peer.onClose(() => this.#fail({ kind: 'CORE_CRASHED', message: 'velmarch-core stopped unexpectedly' })),
    ]
    scan.running = { core, scanId: (await named).scanId }
  }

  #add(device: DiscoveryDevice): void {
    const others = this.#state.devices.filter(({ host }) => host.toLowerCase() !== device.host.toLowerCase())
    const devices = [...others, viewOf(device)].sort(
      (a, b) => Number(a.guessed) - Number(b.guessed) || a.name.localeCompare(b.name) || a.host.localeCompare(b.host),
    )
    this.#publish({ ...this.#state, devices })
  }

  #fail({ kind, message }: NonNullable<DiscoveryState['error']>): void {
    this.#replace(undefined, { ...this.#state, state: 'failed', error: { kind, message } })
  }

  #replace(scan: Scan | undefined, state: DiscoveryState): void {
    for (const unsubscribe of this.#scan?.subscriptions ?? []) unsubscribe()
    this.#scan = scan
    this.#publish(state)
  }

  #publish(state: DiscoveryState): void {
    this.#state = state
    this.#changes.emit(state)
  }
}

function viewOf({ name, host, addresses, port, ssh, sftp, model }: DiscoveryDevice): DiscoveredDeviceView {
  // A link-local address is useless without its interface.
  const address = addresses.find((other) => !/^fe80:/i.test(other)) ?? host
  return { name: name || host, host, address, addresses, port, ssh, sftp, guessed: !ssh && !sftp, model: model ?? null }
}
