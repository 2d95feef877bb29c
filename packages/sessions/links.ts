import { type ConnectLink, parseConnectInput } from '#core-model/connect/connect-input'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'

/** What the system is told to hand over. Links of the other schemes are read when they come all the same. */
const LINK_SCHEMES: readonly string[] = ['ssh']
const LINK_RE = /^(?:ssh|sftp|telnet):\/\//i
/** Of the links that wait only the newest are kept. */
const MAX_WAITING = 8

const logger = createLogger('links')

/** Makes the application the system's handler of a scheme, or no longer. */
export interface ProtocolRegistrar {
  register(scheme: string): Promise<boolean>
  remove(scheme: string): Promise<boolean>
  isOurs(scheme: string): Promise<boolean>
}

export interface LinkPorts {
  registrar: ProtocolRegistrar
  /** The person wants links opened. */
  enabled(): boolean
  /** A profile is open and not locked. */
  ready(): boolean
  /** Tells windows that there is something to take. */
  notify(): void
}

export const linkFromArgv = (args: readonly string[]): string | undefined => args.find((arg) => LINK_RE.test(arg))

/** For a build that is not installed: it never becomes the handler, and must not claim that it has. */
export const NO_PROTOCOLS: ProtocolRegistrar = {
  register: async () => false,
  remove: async () => false,
  isOurs: async () => false,
}

/** For a test run, which must not make itself the handler of the computer's links. */
export function memoryProtocols(): ProtocolRegistrar {
  const schemes = new Set<string>()
  return {
    register: async (scheme) => schemes.add(scheme).has(scheme),
    remove: async (scheme) => schemes.delete(scheme),
    isOurs: async (scheme) => schemes.has(scheme),
  }
}

/** Keeps the links that the system hands over until a window takes them. No link connects by itself. */
export class LinkHandler {
  readonly #ports: LinkPorts
  #pending: ConnectLink[] = []
  /** Unread: whether they may be read at all is a setting of the profile. */
  #held: string[] = []
  /** A slow registration must not end after the removal that followed it. */
  readonly #changes = new TaskQueue()

  constructor(ports: LinkPorts) {
    this.#ports = ports
  }

  /** Brings the system's registration in line with the setting. Never fails. */
  sync(): Promise<{ enabled: boolean; registered: boolean }> {
    return this.#changes.run(() => this.#sync())
  }

  registered(): Promise<boolean> {
    return this.#changes.run(() => this.#isRegistered())
  }

  /** Whether the link now waits for a window. */
  receive(url: string): boolean {
    if (!LINK_RE.test(url)) return false
    if (!this.#ports.ready()) {
      this.#held = [...this.#held, url].slice(-MAX_WAITING)
      return false
    }
    if (!this.#ports.enabled()) return false
    const read = parseConnectInput(url)
    if (!read.ok) {
      // Never the link itself: it may carry a password.
      logger.warn('ignoring a link that could not be read', { error: read.error })
      return false
    }
    this.#pending = [...this.#pending, read.link].slice(-MAX_WAITING)
    this.#ports.notify()
    return true
  }

  /** Reads what came while the profile was locked or not yet open. */
  release(): void {
    if (!this.#ports.ready()) return
    const wasPending = this.#pending.length > 0
    for (const url of this.#held.splice(0)) this.receive(url)
    if (wasPending) this.#ports.notify()
  }

  /** Only one window ever gets a link. */
  take(): ConnectLink[] {
    return this.#ports.ready() ? this.#pending.splice(0) : []
  }

  async #sync(): Promise<{ enabled: boolean; registered: boolean }> {
    const { registrar } = this.#ports
    const isReady = this.#ports.ready()
    const enabled = isReady && this.#ports.enabled()
    for (const scheme of isReady ? LINK_SCHEMES : []) {
      try {
        // Asked first: this runs at every change of a setting, and another program's registration is never removed.
        if ((await registrar.isOurs(scheme)) === enabled) continue
        await (enabled ? registrar.register(scheme) : registrar.remove(scheme))
      } catch (error) {
        logger.warn('changing the link handler registration failed', { scheme, error })
      }
    }
    return { enabled, registered: await this.#isRegistered() }
  }

  async #isRegistered(): Promise<boolean> {
    // A system that cannot be asked hands nothing over either.
    const answers = LINK_SCHEMES.map((scheme) => this.#ports.registrar.isOurs(scheme).catch(() => false))
    return (await Promise.all(answers)).every(Boolean)
  }
}
