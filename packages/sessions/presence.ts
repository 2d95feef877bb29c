import { memberName } from '#core-model/account/member-name'
import type { PresenceState } from '#contract/ipc/views/network'
import { Emitter } from '#core-model/emitter'
import { createLogger } from '#core-model/logger'
import type { Settings } from '#core-model/settings/settings'
import type { PresenceMessage, RealtimePort } from '#services/account/sync-ports'
import { toErrorData } from './connect/errors.ts'

const PRESENCE_HEARTBEAT_MS = 20_000
/** The server's limit for a presence message. */
const PRESENCE_MAX_ENTITIES = 32

const logger = createLogger('session-services:presence')

export interface PresencePorts {
  /** Undefined while the application is locked or without an account. Nothing is sent or received then. */
  port(): RealtimePort | undefined
  activeHostIds(): string[]
  teamVaultOf(hostId: string): Promise<string | undefined>
  settings(): Pick<Settings, 'team.sharePresence'>
  selfUserId(): Promise<string | undefined>
  members(): Promise<{ userId: string; name: string; email: string }[]>
}

/** The state that belongs to one port. */
interface Link {
  port: RealtimePort
  end(): void
  /** By vault: the host ids that this device last reported, and the people that the server last listed. */
  told: Map<string, string[]>
  users: Map<string, PresenceMessage['users']>
  /** The people whose names were already requested. */
  asked: Set<string>
}

/**
 * Reports to the account server which shared hosts this device is connected to, and tracks which team members are
 * connected to them.
 */
export class TeamPresence {
  readonly #ports: PresencePorts
  readonly #changes = new Emitter<[PresenceState]>(logger.warn, 'presence listener threw')
  readonly #names = new Map<string, string>()
  #link: Link | undefined
  #self: string | undefined
  #state: PresenceState = {}
  #runs = Promise.resolve()
  #isQueued = false
  #isOver = false

  constructor(ports: PresencePorts) {
    this.#ports = ports
  }

  /** Cheap to call: calls while a run is waiting share that run. Never rejects. */
  refresh(): Promise<void> {
    if (this.#isQueued) return this.#runs
    this.#isQueued = true
    this.#runs = this.#runs
      .then(() => {
        this.#isQueued = false
        return this.#synchronise()
      })
      .catch((error: unknown) => logger.warn('presence refresh failed', { error: toErrorData(error) }))
    return this.#runs
  }

  snapshot(): PresenceState {
    return this.#state
  }

  onChange(listener: (state: PresenceState) => void): () => void {
    return this.#changes.on(listener)
  }

  dispose(): void {
    this.#isOver = true
    this.#attach(undefined)
  }

  async #synchronise(): Promise<void> {
    if (this.#isOver) return
    const port = this.#ports.port()
    if (port !== this.#link?.port) this.#attach(port)
    const link = this.#link
    if (!link) return
    this.#self = await this.#ports.selfUserId().catch(unknown)
    this.#rebuild()
    const wanted = await this.#wantedLists()
    // The application may have been locked or closed meanwhile.
    if (this.#link !== link || this.#ports.port() !== port) return
    for (const vaultId of link.told.keys())
      if (!wanted.has(vaultId) && link.port.sendPresence(vaultId, [])) link.told.delete(vaultId)
    for (const [vaultId, hostIds] of wanted) {
      const isNews = link.told.get(vaultId)?.join() !== hostIds.sort().join()
      if (isNews && link.port.sendPresence(vaultId, hostIds)) link.told.set(vaultId, hostIds)
    }
  }

  async #wantedLists(): Promise<Map<string, string[]>> {
    const lists = new Map<string, string[]>()
    if (!this.#ports.settings()['team.sharePresence']) return lists
    for (const hostId of new Set(this.#ports.activeHostIds())) {
      const vaultId = await this.#ports.teamVaultOf(hostId).catch(unknown)
      if (vaultId) lists.set(vaultId, [...(lists.get(vaultId) ?? []), hostId].slice(0, PRESENCE_MAX_ENTITIES))
    }
    return lists
  }

  #attach(port: RealtimePort | undefined): void {
    this.#link?.end()
    this.#link = port && this.#linkTo(port)
    this.#rebuild()
  }

  #linkTo(port: RealtimePort): Link {
    const link: Link = {
      port,
      end: () => ends.forEach((end) => end()),
      told: new Map(),
      users: new Map(),
      asked: new Set(),
    }
    const heartbeat = setInterval(() => {
      for (const [vaultId, hostIds] of link.told) port.sendPresence(vaultId, hostIds)
      void this.refresh()
    }, PRESENCE_HEARTBEAT_MS).unref()
    const ends = [
      () => clearInterval(heartbeat),
      port.onPresence(({ vaultId, users }) => {
        link.users.set(vaultId, users)
        this.#rebuild()
      }),
      // For a new connection, the server knows nothing about this device.
      port.onRealtimeOpen(() => {
        link.told.clear()
        link.users.clear()
        this.#rebuild()
        void this.refresh()
      }),
    ]
    return link
  }

  #rebuild(): void {
    const others = [...(this.#link?.users.values() ?? [])].flat().filter(({ userId }) => userId !== this.#self)
    const people = others
      .map(({ userId, entityIds }) => ({ person: { userId, name: this.#names.get(userId) ?? '' }, entityIds }))
      .sort(({ person: a }, { person: b }) => a.name.localeCompare(b.name) || a.userId.localeCompare(b.userId))
    const byHost = new Map<string, PresenceState[string]>()
    for (const { person, entityIds } of people)
      for (const hostId of entityIds) byHost.set(hostId, [...(byHost.get(hostId) ?? []), person])

    const nameless = others.filter(({ userId }) => !this.#names.has(userId) && !this.#link?.asked.has(userId))
    for (const { userId } of nameless) this.#link?.asked.add(userId)
    if (nameless.length > 0) void this.#learnNames()

    const state = Object.fromEntries(byHost)
    if (JSON.stringify(state) === JSON.stringify(this.#state)) return
    this.#state = state
    this.#changes.emit(state)
  }

  async #learnNames(): Promise<void> {
    try {
      const members = await this.#ports.members()
      for (const { userId } of members) this.#names.set(userId, memberName(members, userId) ?? '')
      this.#rebuild()
    } catch (error) {
      logger.warn('reading the team members failed', { error: toErrorData(error) })
    }
  }
}

/** A name that cannot be looked up now is tried again at the next heartbeat. */
function unknown(): undefined {}
