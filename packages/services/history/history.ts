import { setTimeout as sleep } from 'node:timers/promises'
import { DAY_MS, MINUTE_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import { type CommandHistory, type ConnectionHistory, type HistoryType, usesAt } from '#core-model/records/history'
import { isEditable } from '#core-model/records/rights'
import { mapInSlices } from '#store/time-slice'
import type { RecordOf } from '#store/types'
import type { EntityService, SaveOptions } from '../context.ts'
import { type HistoryRecord, KEPT, newestFirst, surplusOf, timeOf } from './history-bounds.ts'
import type { People } from '../account/people.ts'
import { getPersonalVault, ownedBy } from '../vaults/personal-vault.ts'
import { getVault, isPersonalKind, visibleVaults } from '../vaults/vault-rules.ts'

const logger = createLogger('core-services.history')

export type HistoryKind = 'connection' | 'command'
type Place = Pick<HistoryRecord, 'vaultId' | 'hostId'>

/** More than anybody scrolls through, and a window gets them again after each command. */
const LISTED_WITHOUT_HOST = 1000

/** As often as history is sent, so that each portion travels in one batch. */
const THIN_EVERY_MS = 10 * MINUTE_MS
const THIN_AT_ONCE = 500
/** By then, the devices of those who wrote the records had the time to thin them. Others have left the team. */
const ANYBODYS_AFTER_MS = 30 * DAY_MS

/** The history of connections and of commands, with a limited number of records for each host. */
export class HistoryService {
  readonly #entities: EntityService
  readonly #people: Pick<People, 'me'>

  constructor(entities: EntityService, people: Pick<People, 'me'>) {
    this.#entities = entities
    this.#people = people
  }

  /** Each command has one record for each host. Without a host, it was run in a shell of the person's own. */
  async addCommand(run: Pick<CommandHistory, 'vaultId' | 'hostId' | 'command'>): Promise<void> {
    const now = this.#entities.context.clock()
    const { context } = this.#entities
    // A command may contain what is not meant for a team.
    const localOnly = !isPersonalKind(await getVault(context, run.vaultId))
    const make = (stored: RecordOf<'command_history'>[]): CommandHistory => {
      // Those that an earlier version has shared must not take up new ones.
      const known = localOnly ? stored.filter((record) => record.localOnly) : stored
      const same = known.find(({ command }) => command === run.command)
      const uses = 1 + (same ? usesAt(same, now) : 0)
      const id = same?.id ?? replacedId(known)
      return { ...run, ...stamps(id, now), type: 'command_history', executedAt: now, uses }
    }
    await this.#write('command_history', run, make, { localOnly })
  }

  async addConnection(
    made: Pick<ConnectionHistory, 'vaultId' | 'hostId' | 'quick' | 'protocol' | 'label'>,
  ): Promise<void> {
    const now = this.#entities.context.clock()
    const [isOwn, mayChange] = [await this.ownership(), await this.#rights()]
    await this.#write('connection_history', made, (known) => {
      const own = known.filter((record) => isOwn(record) && mayChange(record))
      const id = replacedId(own)
      return { ...made, ...stamps(id, now), type: 'connection_history', connectedAt: now }
    })
  }

  /** What was run on a host of this vault, newest first. */
  async commandsOf(vaultId: string, hostId: string | null): Promise<RecordOf<'command_history'>[]> {
    return this.#ofHost(this.#entities, 'command_history', { vaultId, hostId })
  }

  /**
   * Newest first. Without a host, they are the person's own, and only the newest commands. With null, only those that
   * were run on no saved host: a host can make up what was run on it.
   */
  list<Kind extends HistoryKind>(kind: Kind, hostId?: string | null): Promise<RecordOf<`${Kind}_history`>[]>
  async list(kind: HistoryKind, hostId?: string | null): Promise<HistoryRecord[]> {
    if (hostId === null) {
      const { id: vaultId } = await getPersonalVault(this.#entities.context)
      return this.#ofHost(this.#entities, `${kind}_history`, { vaultId, hostId })
    }
    if (hostId !== undefined) return this.#listAll(kind, hostId)
    const isOwn = await this.ownership()
    if (kind === 'connection') return (await this.#listAll(kind, undefined)).filter(isOwn)
    let newest: HistoryRecord[] = []
    await mapInSlices(await this.#entities.listAll('command_history'), (record) => {
      if (isOwn(record)) newest.push(record)
      // Sorting them all at once could take too long.
      if (newest.length === 2 * LISTED_WITHOUT_HOST) newest = newest.sort(newestFirst).slice(0, LISTED_WITHOUT_HOST)
    })
    return newest.sort(newestFirst).slice(0, LISTED_WITHOUT_HOST)
  }

  /** When the person last connected to each host, on any of their devices. Connections of teammates do not count. */
  async lastConnected(): Promise<Record<string, number>> {
    const isOwn = await this.ownership()
    const last: Record<string, number> = {}
    await mapInSlices(await this.#entities.listAll('connection_history'), (record) => {
      const { hostId, connectedAt } = record
      if (hostId !== null && connectedAt > (last[hostId] ?? 0) && isOwn(record)) last[hostId] = connectedAt
    })
    return last
  }

  /** Keeps what others have done. */
  async clear(kind: HistoryKind, hostId?: string): Promise<void> {
    const [isOwn, mayChange] = [await this.ownership(), await this.#rights()]
    const records = await this.#listAll(kind, hostId)
    await this.#entities.delete(records.filter((record) => isOwn(record) && mayChange(record)).map(({ id }) => id))
  }

  /**
   * Removes every run of a command, since it may contain a password. Fails if one was shared in a vault that may only be
   * viewed.
   */
  async removeCommand(hostId: string | null, command: string): Promise<void> {
    const records = await this.#listAll('command', hostId ?? undefined)
    const runs = records.filter(
      (record) => record.hostId === hostId && 'command' in record && record.command === command,
    )
    await this.#entities.delete(runs.map(({ id }) => id))
  }

  /** Removes what is above the limits, which older versions do not know: a little at a time, until it is done. */
  async thinSlowly(signal: AbortSignal): Promise<void> {
    try {
      do await sleep(THIN_EVERY_MS, undefined, { signal, ref: false })
      while (await this.thin())
    } catch (error) {
      if (!signal.aborted) logger.warn('thinning the history failed', { error })
    }
  }

  /** Returns whether there is more to remove. */
  async thin(atOnce = THIN_AT_ONCE): Promise<boolean> {
    const { context } = this.#entities
    const [isOwn, mayChange, now] = [await this.ownership(), await this.#rights(), await context.settledTime()]
    const hostIds = new Set((await this.#entities.listAll('host')).map(({ id }) => id))
    const records = [
      ...(await this.#entities.listAll('command_history')),
      ...(await this.#entities.listAll('connection_history')),
    ]
    const due = (await surplusOf(records, hostIds, isOwn)).filter(
      ({ record }) => mayChange(record) && (isOwn(record) || timeOf(record) < now - ANYBODYS_AFTER_MS),
    )
    // From anywhere, so that the devices of a team rarely remove the same records.
    const start = Math.floor(Math.random() * Math.max(0, due.length - atOnce + 1))
    const removed = due.slice(start, start + atOnce)
    if (removed.length === 0) return false

    await this.#entities.transaction(async (inner) => {
      for (const [keptId, merged] of Map.groupBy(removed, ({ keptId: id }) => id)) {
        const kept = keptId === undefined ? undefined : await inner.get(keptId)
        // Saving a teammate's command would make it one that this person has run.
        if (kept?.type !== 'command_history' || !isOwn(kept)) continue
        const runs = merged.flatMap(({ record }) => (record.type === 'command_history' ? record : []))
        const uses = [kept, ...runs].reduce((sum, run) => sum + usesAt(run, kept.executedAt), 0)
        await inner.save({ ...kept, uses })
      }
      await inner.delete(removed.map(({ record }) => record.id))
    })
    return due.length > removed.length
  }

  /** `make` gets the records of the same host, newest first. */
  async #write<Type extends HistoryType>(
    type: Type,
    place: Place,
    make: (known: RecordOf<Type>[]) => CommandHistory | ConnectionHistory,
    options?: Pick<SaveOptions, 'localOnly'>,
  ): Promise<void> {
    // Otherwise the transaction would read the whole history just for itself.
    await this.#entities.context.store.listHistory(type, place.hostId)
    await this.#entities.transaction(async (inner) => inner.save(make(await this.#ofHost(inner, type, place)), options))
  }

  #ofHost<Type extends HistoryType>(entities: EntityService, type: Type, place: Place): Promise<RecordOf<Type>[]>
  async #ofHost({ context }: EntityService, type: HistoryType, { vaultId, hostId }: Place): Promise<HistoryRecord[]> {
    const records = await context.store.listHistory(type, hostId)
    return records.filter((record) => record.vaultId === vaultId).sort(newestFirst)
  }

  async #listAll(kind: HistoryKind, hostId: string | undefined): Promise<HistoryRecord[]> {
    const type = `${kind}_history` as const
    if (hostId === undefined) return (await this.#entities.listAll(type)).sort(newestFirst)
    const host = await this.#entities.get(hostId)
    const visible = new Set((await visibleVaults(this.#entities.context)).map(({ id }) => id))
    return (await this.#entities.context.store.listHistory(type, hostId))
      .filter(({ vaultId }) => (host ? vaultId === host.vaultId : visible.has(vaultId)))
      .sort(newestFirst)
  }

  /** Tells what the person has done from what teammates have. */
  async ownership(): ReturnType<typeof ownedBy> {
    return ownedBy(this.#entities.context, await this.#people.me())
  }

  /** In a view-only vault, only the person's own connections may change, which stay on this device. */
  async #rights(): Promise<(record: HistoryRecord) => boolean> {
    const vaults = await visibleVaults(this.#entities.context)
    const writable = new Set(vaults.filter(isEditable).map(({ id }) => id))
    return ({ vaultId, localOnly }) => localOnly || writable.has(vaultId)
  }
}

const stamps = (id: string | undefined, now: number) => ({ id: id ?? newId(), createdAt: now, updatedAt: now })

/**
 * The record that a new one takes the place of in a full list: a deleted one would leave a trace on every device. It is
 * one of the oldest, so that two people on the same host rarely replace the same.
 */
function replacedId(known: readonly HistoryRecord[]): string | undefined {
  if (known.length < KEPT) return undefined
  const oldest = known.slice(-KEPT / 10)
  return oldest[Math.floor(Math.random() * oldest.length)]?.id
}
