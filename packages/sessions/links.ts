import { type ConnectLink, parseConnectInput } from '#core-model/connect/connect-input'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'

/** The schemes to register with the system. Links with other schemes are accepted too if they arrive. */
const LINK_SCHEMES: readonly string[] = ['ssh']
const LINK_RE = /^(?:ssh|sftp|telnet):\/\//i
/** Only the newest waiting links are kept. */
const MAX_WAITING = 8

const logger = createLogger('links')

/** Registers the application as the system's handler of a URL scheme, and removes that registration. */
export interface ProtocolRegistrar {
  register(scheme: string): Promise<boolean>
  remove(scheme: string): Promise<boolean>
  isOurs(scheme: string): Promise<boolean>
}

export interface LinkPorts {
  registrar: ProtocolRegistrar
  /** Whether the application shall be the system's handler. */
  enabled(): boolean
  /** Whether a profile is open and unlocked. */
  ready(): boolean
  /** Tells windows that links are waiting. */
  notify(): void
}

export const linkFromArgv = (args: readonly string[]): string | undefined => args.find((arg) => LINK_RE.test(arg))

/** For a build that is not installed, which cannot be registered. */
export const NO_PROTOCOLS: ProtocolRegistrar = {
  register: async () => false,
  remove: async () => false,
  isOurs: async () => false,
}

/** For tests, which must not register themselves with the system. */
export function memoryProtocols(): ProtocolRegistrar {
  const schemes = new Set<string>()
  return {
    register: async (scheme) => schemes.add(scheme).has(scheme),
    remove: async (scheme) => schemes.delete(scheme),
    isOurs: async (scheme) => schemes.has(scheme),
  }
}

/**
 * Stores the links that the application is started with until a window takes them: those that the system passes on, if
 * the application is registered for them, and those that somebody types. No link connects by itself.
 */
export class LinkHandler {
  readonly #ports: LinkPorts
  #pending: ConnectLink[] = []
  /** Not parsed yet, since they wait for a profile that is open and unlocked. */
  #held: string[] = []
  /** Runs changes in order: a slow registration must not finish after the removal that followed it. */
  readonly #changes = new TaskQueue()

  constructor(ports: LinkPorts) {
    this.#ports = ports
  }

  /** Updates the system's registration to match the setting. Never rejects. */
  sync(): Promise<{ enabled: boolean; registered: boolean }> {
    return this.#changes.run(() => this.#sync())
  }

  registered(): Promise<boolean> {
    return this.#changes.run(() => this.#isRegistered())
  }

  /** Returns whether the link is now waiting for a window. */
  receive(url: string): boolean {
    if (!LINK_RE.test(url)) return false
    if (!this.#ports.ready()) {
      this.#held = [...this.#held, url].slice(-MAX_WAITING)
      return false
    }
    const read = parseConnectInput(url)
    if (!read.ok) {
      // Do not log the link itself, which may contain a password.
      logger.warn('ignoring a link that could not be read', { error: read.error })
      return false
    }
    this.#pending = [...this.#pending, read.link].slice(-MAX_WAITING)
    this.#ports.notify()
    return true
  }

  /** Parses the links that arrived before a profile was open and unlocked. */
  release(): void {
    if (!this.#ports.ready()) return
    const wasPending = this.#pending.length > 0
    for (const url of this.#held.splice(0)) this.receive(url)
    if (wasPending) this.#ports.notify()
  }

  /** Each link is returned to only one window. */
  take(): ConnectLink[] {
    return this.#ports.ready() ? this.#pending.splice(0) : []
  }

  async #sync(): Promise<{ enabled: boolean; registered: boolean }> {
    const { registrar } = this.#ports
    const isReady = this.#ports.ready()
    const enabled = isReady && this.#ports.enabled()
    for (const scheme of isReady ? LINK_SCHEMES : []) {
      try {
        // Checked first, because this runs after every change of a setting, and another program's registration must
        // never be removed.
        if ((await registrar.isOurs(scheme)) === enabled) continue
        await (enabled ? registrar.register(scheme) : registrar.remove(scheme))
      } catch (error) {
        logger.warn('changing the link handler registration failed', { scheme, error })
      }
    }
    return { enabled, registered: await this.#isRegistered() }
  }

  async #isRegistered(): Promise<boolean> {
    // If the system cannot be asked, it will not pass on links either.
    const answers = LINK_SCHEMES.map((scheme) => this.#ports.registrar.isOurs(scheme).catch(() => false))
    return (await Promise.all(answers)).every(Boolean)
  }
}
