import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import type { Entity } from '#core-model/records/entities'
import { idFromText } from '#core-model/records/stamps'
import { withHostsOf } from '#core-model/records/workspace'
import type { Store } from './store.ts'
import { yieldIfOverdue } from './time-slice.ts'

// Ids are unique only within a vault: whoever may write to one can give a record the id of another vault's. A device
// stores the second of them under an id of its own. Other devices, the server and backups see only the original ids.

export interface RecordKey {
  id: string
  vaultId: string
}

/** Stands for the vault of references that do not name it. Those to an id that several vaults have lead nowhere. */
const UNNAMED = ''

const Table = z.array(z.object({ vaultId: z.string(), id: z.string(), localId: z.string() }))
type Table = z.infer<typeof Table>

type IdOf = (vaultId: string | undefined, id: string) => string

/** How the ids of some records differ on this device. Nearly always empty. */
export class LocalIds {
  readonly table: Readonly<Table>
  readonly #local: ReadonlyMap<string, string>
  readonly #original: ReadonlyMap<string, RecordKey>

  constructor(table: Readonly<Table>) {
    this.table = table
    this.#local = new Map(table.map(({ vaultId, id, localId }) => [`${vaultId} ${id}`, localId]))
    this.#original = new Map(table.map(({ localId, ...key }) => [localId, key]))
  }

  static parse(stored: unknown): LocalIds {
    return new LocalIds(Table.catch([]).parse(stored ?? []))
  }

  local: IdOf = (vaultId = UNNAMED, id) => this.#local.get(`${vaultId} ${id}`) ?? id

  original: IdOf = (vaultId = UNNAMED, id) => {
    const key = this.#original.get(id)
    return key?.vaultId === vaultId ? key.id : id
  }

  has({ vaultId, id }: RecordKey): boolean {
    return this.#local.has(`${vaultId} ${id}`)
  }

  isLocal(id: string): boolean {
    return this.#original.has(id)
  }

  toLocal(entity: Entity): Entity {
    return this.table.length === 0 ? entity : withIds(entity, this.local)
  }

  toOriginal(entity: Entity): Entity {
    return this.table.length === 0 ? entity : withIds(entity, this.original)
  }
}

/**
 * Must be called with the original ids of records before they are stored, unless the ids are new. Those that another
 * vault has already get a local id, and what refers to them follows.
 */
export async function claimIds(
  store: Store,
  records: readonly RecordKey[],
  transaction: Store['transaction'] = (body) => store.transaction(body),
): Promise<LocalIds> {
  if ((await missingIds(store, records)).length === 0) return store.localIds
  return transaction(async (inner) => {
    const added = await missingIds(inner, records)
    await inner.setLocalIds(new LocalIds([...inner.localIds.table, ...added]))
    await repoint(inner, new LocalIds(added))
    return inner.localIds
  })
}

/** The id under which this device stores a record whose id was computed, and could have been by others. */
export async function claimId(store: Store, record: RecordKey): Promise<string> {
  return (await claimIds(store, [record])).local(record.vaultId, record.id)
}

async function missingIds(store: Store, records: readonly RecordKey[]): Promise<Table> {
  const known = store.localIds
  const owners = await store.ownersOf(records.map(({ id }) => id))
  const claimed = new Map<string, string>()
  const added = new Map<string, Table[number]>()
  const add = async (vaultId: string, id: string) => {
    let localId = id
    do localId = idFromText(`${vaultId} ${localId}`)
    while (
      known.isLocal(localId) ||
      claimed.has(localId) ||
      (await store.ownersOf([localId])).values().some((owner) => !owner.isDeleted || owner.vaultId !== vaultId)
    )
    claimed.set(localId, vaultId)
    added.set(`${vaultId} ${id}`, { vaultId, id, localId })
  }
  for (const record of records) {
    const { id, vaultId } = record
    if (known.has(record) || added.has(`${vaultId} ${id}`)) continue
    const owner = owners.get(id)?.vaultId ?? claimed.get(id) ?? vaultId
    if (owner === vaultId && !known.isLocal(id)) {
      claimed.set(id, vaultId)
      continue
    }
    await add(vaultId, id)
    if (!known.has({ vaultId: UNNAMED, id }) && !added.has(`${UNNAMED} ${id}`)) await add(UNNAMED, id)
  }
  return [...added.values()]
}

/** Records may have come before those that they refer to. */
async function repoint(store: Store, added: LocalIds): Promise<void> {
  const vaultIds = new Set(added.table.map(({ vaultId }) => vaultId))
  const changed = []
  for (const record of await store.listItems()) {
    await yieldIfOverdue()
    const refersElsewhere = record.type === 'personal_credential' || record.type === 'workspace_template'
    if (!refersElsewhere && !vaultIds.has(record.vaultId)) continue
    if (!isDeepStrictEqual(added.toLocal(record), JSON.parse(JSON.stringify(record)))) changed.push(record.id)
  }
  await store.rewriteItems(changed, (entity) => added.toLocal(entity))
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
