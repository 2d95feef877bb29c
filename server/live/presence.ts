import type { WebSocket } from 'ws'
import { type ClientPresence, PRESENCE_MAX_ENTITIES, type WsMessage } from '#contract/api/realtime'
import { openVault, openVaults, readersOf } from '../access.ts'
import type { ServerContext, Session } from '../handler.ts'

interface Entry {
  userId: string
  entityIds: string[]
  timer: NodeJS.Timeout
}

/** Three times the interval at which clients repeat their presence. */
const LIFETIME_MS = 60_000

/** Who is working on what in the vaults of teams. Only people who can read a vault can see or report this. */
export class Presence {
  readonly #context: ServerContext
  readonly #vaults = new Map<string, Map<WebSocket, Entry>>()

  constructor(context: ServerContext) {
    this.#context = context
  }

  /** Sends the current state to a new socket. */
  greet(socket: WebSocket, { userId }: Session): void {
    for (const { id } of openVaults(this.#context, userId))
      if (this.#vaults.has(id)) socket.send(JSON.stringify(this.#messageOf(id)))
  }

  take(socket: WebSocket, { userId }: Session, { vaultId, entityIds }: ClientPresence): void {
    // The device says it again soon.
    if (this.#context.limits.isUsedUp('presence', userId)) return
    this.#context.limits.count('presence', userId)
    const before = JSON.stringify(this.#messageOf(vaultId))
    const entries = this.#vaults.get(vaultId) ?? new Map<WebSocket, Entry>()
    clearTimeout(entries.get(socket)?.timer)
    entries.delete(socket)
    const isAllowed = openVault(this.#context, userId, vaultId)?.teamId
    if (isAllowed && entityIds.length > 0) {
      const timer = setTimeout(() => this.#remove(vaultId, socket), LIFETIME_MS).unref()
      entries.set(socket, { userId, entityIds, timer })
    }
    this.#keep(vaultId, entries)
    // A repeated message changes nothing, so nobody is notified.
    if (JSON.stringify(this.#messageOf(vaultId)) !== before) this.#tell(vaultId)
  }

  leave(socket: WebSocket): void {
    for (const [vaultId, entries] of this.#vaults) if (entries.has(socket)) this.#remove(vaultId, socket)
  }

  #remove(vaultId: string, socket: WebSocket): void {
    const entries = this.#vaults.get(vaultId)
    if (!entries) return
    clearTimeout(entries.get(socket)?.timer)
    entries.delete(socket)
    this.#keep(vaultId, entries)
    this.#tell(vaultId)
  }

  #keep(vaultId: string, entries: Map<WebSocket, Entry>): void {
    if (entries.size > 0) this.#vaults.set(vaultId, entries)
    else this.#vaults.delete(vaultId)
  }

  #tell(vaultId: string): void {
    this.#context.live.tell(readersOf(this.#context, vaultId), this.#messageOf(vaultId))
  }

  /** Lists a person with several devices once, sorted by id so that only real changes make a difference. */
  #messageOf(vaultId: string): WsMessage {
    const byUser = Map.groupBy(this.#vaults.get(vaultId)?.values() ?? [], ({ userId }) => userId)
    const users = [...byUser].map(([userId, entries]) => {
      const entityIds = new Set(entries.flatMap((entry) => entry.entityIds))
      return { userId, entityIds: [...entityIds].toSorted().slice(0, PRESENCE_MAX_ENTITIES) }
    })
    return { type: 'presence', vaultId, users: users.toSorted((a, b) => (a.userId < b.userId ? -1 : 1)) }
  }
}
