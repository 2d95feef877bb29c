/*
 * Lists and deletes history through the entity service, and keeps no records of its own. Both
 * deletions start from `list`, narrow its result and hand over the ids in one call. They differ on
 * view-only vaults: `clear` leaves such records out beforehand, while `removeCommand` passes them
 * on, so that the call fails.
 */
import { visibleVaults } from './vault-rules.ts'
import type { RecordOf } from '#store/types'
import type { EntityService } from './context.ts'

export type HistoryKind = 'connection' | 'command'
type HistoryRecord = RecordOf<`${HistoryKind}_history`>

/** The history of connections and of commands. */
export class HistoryService {
  readonly #entities: EntityService

  constructor(entities: EntityService) {
    this.#entities = entities
  }

  /** Newest first. */
  list<Kind extends HistoryKind>(kind: Kind, hostId?: string): Promise<RecordOf<`${Kind}_history`>[]>
  async list(kind: HistoryKind, hostId?: string): Promise<HistoryRecord[]> {
    const records = await this.#entities.listAll(`${kind}_history`)
    // If no host is found under the id, the vault is not compared below, so the history of a
    // deleted host can still be listed and removed.
    const host = hostId === undefined ? undefined : await this.#entities.get(hostId)
    return records
      .filter((record) => hostId === undefined || record.hostId === hostId)
      .filter((record) => !host || record.vaultId === host.vaultId)
      .sort((a, b) => timeOf(b) - timeOf(a))
  }

  /** Keeps records in view-only vaults. */
  async clear(kind: HistoryKind, hostId?: string): Promise<void> {
    const vaults = await visibleVaults(this.#entities.context)
    const writable = new Set(vaults.filter(({ permission }) => permission !== 'view').map(({ id }) => id))
    const records = await this.list(kind, hostId)
    await this.#entities.delete(records.filter(({ vaultId }) => writable.has(vaultId)).map(({ id }) => id))
  }

  /** Removes every run of a command, since it may contain a password. Fails if the vault may only be viewed. */
  async removeCommand(hostId: string | null, command: string): Promise<void> {
    // `list` takes undefined as all hosts, so null has to be narrowed down afterwards, to the
    // records whose `hostId` is null.
    const records = await this.list('command', hostId ?? undefined)
    const runs = records.filter((record) => record.hostId === hostId && record.command === command)
    await this.#entities.delete(runs.map(({ id }) => id))
  }
}

function timeOf(record: HistoryRecord): number {
  return record.type === 'connection_history' ? record.connectedAt : record.executedAt
}
