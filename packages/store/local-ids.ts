import { z } from 'zod'
import type { Entity } from '#core-model/records/entities'
import { hostsOf, withHostsOf } from '#core-model/records/workspace'
import type { RecordOf } from './types.ts'

// Ids are unique only within a vault: whoever may write to one can give a record the id of another vault's. A device
// stores the second of them under an id of its own. Other devices, the server and backups see only the original ids.

export interface RecordKey {
  id: string
  vaultId: string
}

/** Stands for the vault of references that do not name it. Those to an id that several vaults have lead nowhere. */
export const UNNAMED_VAULT = ''

const Table = z.array(z.object({ vaultId: z.string(), id: z.string(), localId: z.string() }))
export type Table = z.infer<typeof Table>

/** These records refer to hosts of any vault, all others only to records of their own. */
export const REFERS_ELSEWHERE = ['personal_credential', 'workspace_template'] as const

type IdOf = (vaultId: string | undefined, id: string) => string

/** How the ids of some records differ on this device. Nearly always empty. */
export class LocalIds {
  readonly table: Readonly<Table>
  readonly #byId: ReadonlyMap<string, Table>
  readonly #original: ReadonlyMap<string, RecordKey>

  constructor(table: Readonly<Table>) {
    this.table = table
    this.#byId = Map.groupBy(table, ({ id }) => id)
    this.#original = new Map(table.map(({ localId, ...key }) => [localId, key]))
  }

  static parse(stored: unknown): LocalIds {
    return new LocalIds(Table.catch([]).parse(stored ?? []))
  }

  local: IdOf = (vaultId = UNNAMED_VAULT, id) => this.#find({ vaultId, id })?.localId ?? id

  original: IdOf = (vaultId = UNNAMED_VAULT, id) => {
    const key = this.#original.get(id)
    return key?.vaultId === vaultId ? key.id : id
  }

  has(key: RecordKey): boolean {
    return this.#find(key) !== undefined
  }

  isLocal(id: string): boolean {
    return this.#original.has(id)
  }

  toLocal = (entity: Entity): Entity => (this.table.length === 0 ? entity : withIds(entity, this.local))

  toOriginal = (entity: Entity): Entity => (this.table.length === 0 ? entity : withIds(entity, this.original))

  #find({ vaultId, id }: RecordKey): Table[number] | undefined {
    return this.#byId.get(id)?.find((entry) => entry.vaultId === vaultId)
  }
}

export function hostsNamedBy(record: RecordOf<(typeof REFERS_ELSEWHERE)[number]>): RecordKey[] {
  if (record.type === 'personal_credential')
    return record.targetVaultId ? [{ id: record.targetHostId, vaultId: record.targetVaultId }] : []
  return hostsOf(record).flatMap(({ hostId: id, vaultId }) => (vaultId ? { id, vaultId } : []))
}

function withIds(entity: Entity, idOf: IdOf): Entity {
  const { vaultId } = entity
  if (entity.type === 'workspace_template')
    return withHostsOf({ ...entity, id: idOf(vaultId, entity.id) }, (pane) => {
      return { ...pane, hostId: idOf(pane.vaultId, pane.hostId) }
    })
  if (entity.type !== 'personal_credential') return replaceIds(entity, (id) => idOf(vaultId, id))
  const { targetHostId, savedFor, ...own } = entity
  const target = replaceIds({ targetHostId, savedFor }, (id) => idOf(entity.targetVaultId, id))
  return { ...replaceIds(own, (id) => idOf(vaultId, id)), ...target }
}

/** Includes references that only a newer version knows. */
function replaceIds<Value>(value: Value, replace: (id: string) => string): Value {
  return JSON.parse(JSON.stringify(value), (name, member: unknown) => {
    if (typeof member !== 'string' || name === 'vaultId' || name === 'targetVaultId') return member
    // The route for which a login was saved has entries such as "id@address".
    const [id = '', ...rest] = member.split('@')
    return [replace(id), ...rest].join('@')
  })
}
