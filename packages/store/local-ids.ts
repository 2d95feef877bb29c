import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import type { Entity } from '#core-model/records/entities'
import { idFromText } from '#core-model/records/stamps'
import { hostsOf, withHostsOf } from '#core-model/records/workspace'
import type { Store } from './store.ts'
import { mapInSlices, yieldIfOverdue } from './time-slice.ts'
import type { RecordOf } from './types.ts'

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

/** These records refer to hosts of any vault, all others only to records of their own. */
const REFERS_ELSEWHERE = ['personal_credential', 'workspace_template'] as const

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

  toLocal = (entity: Entity): Entity => (this.table.length === 0 ? entity : withIds(entity, this.local))

  toOriginal = (entity: Entity): Entity => (this.table.length === 0 ? entity : withIds(entity, this.original))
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

/** What `claimIds` would return. */
export async function idsWith(store: Store, records: readonly RecordKey[]): Promise<LocalIds> {
  return new LocalIds([...store.localIds.table, ...(await missingIds(store, records))])
}

/** The id under which this device stores a record whose id was computed, and could have been by others. */
export async function claimId(store: Store, record: RecordKey): Promise<string> {
  return (await claimIds(store, [record])).local(record.vaultId, record.id)
}

/**
 * Logins and workspaces refer to hosts of any vault. Called after records came from elsewhere: until the host that is
 * meant has come too, they must not lead to another vault's with the same id.
 */
export async function claimNamedHosts(store: Store): Promise<void> {
  const named = (await mapInSlices(await store.listItems({ type: REFERS_ELSEWHERE }), hostsNamedBy)).flat()
  const found = await store.getItems(named.map(({ id }) => id))
  const misled = named.filter(({ vaultId, id }) => (found.get(id)?.vaultId ?? vaultId) !== vaultId)
  if (misled.length > 0) await claimIds(store, misled)
}

function hostsNamedBy(record: RecordOf<(typeof REFERS_ELSEWHERE)[number]>): RecordKey[] {
  if (record.type === 'personal_credential')
    return record.targetVaultId ? [{ id: record.targetHostId, vaultId: record.targetVaultId }] : []
  return hostsOf(record).flatMap(({ hostId: id, vaultId }) => (vaultId ? { id, vaultId } : []))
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
    if (!vaultIds.has(record.vaultId) && !REFERS_ELSEWHERE.some((type) => type === record.type)) continue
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
