import { z } from 'zod'
import { ENTITY_TYPES } from '#core-model/base'
import { DAY_MS } from '#core-model/expiry'
import type { Group, Host } from '#core-model/hosts/hosts'
import { addressOf, isPublic, machineOf } from '#core-model/hosts/machine'
import { hostResolver } from '#core-model/hosts/resolve-host'
import type { Identity, SshKey } from '#core-model/keys/credentials'
import type { Vault } from '#core-model/records/entities'
import { equalityKeys, replaceIds } from '#core-model/records/equality'
import { HISTORY_TYPES } from '#core-model/records/history'
import { recordName } from '#core-model/records/record-name'
import { typesThat } from '#core-model/records/record-types'
import { defaultSettings } from '#core-model/settings/settings'
import { CREDENTIAL_TYPES, isBoundToDevice } from '#services/credentials/credential-policy'
import { CredentialSecrets } from '#services/credentials/credential-secrets'
import type { Store } from '#store/store'
import { mapInSlices, yieldIfOverdue } from '#store/time-slice'
import type { StoredRecord } from '#store/types'
import type { EngineContext } from './context.ts'
import { isConfigured, withLogin } from './credentials.ts'
import { mergeJoinedSettings, noteJoinedSettings } from './joined-settings.ts'
import { Marks } from './marks.ts'
import { idList } from './quarantine.ts'
import { type Login, loginOf } from './versions.ts'

const JOINED = 'sync.joinedRecords'
const ROUTINE_TYPES = typesThat('isRoutine')
/** The history may be longer than everything else, and is read only if something becomes one. */
const COMPARED_TYPES = ENTITY_TYPES.filter((type) => !ROUTINE_TYPES.has(type) && type !== 'synced_settings')
/** The others may still be sending theirs, or their sync tool may still be copying them. */
const COMPARED_FOR_MS = DAY_MS

const Joined = z.object({
  ids: z.array(z.string()),
  /** What has become one with another record already. Two records of one computer must not. */
  taken: z.array(z.string()),
  /** When they were first compared. */
  since: z.number().optional(),
})
type Joined = z.infer<typeof Joined>

/** Called when a device joins an account or a folder, with the items that it brings along, as they were before. */
export async function noteJoined(store: Store, items: readonly StoredRecord[]): Promise<void> {
  await noteJoinedSettings(store, items)
  // What was synced before may be there already, under the same id.
  const fresh = items.filter((item) => item.revision === 0 && item.seq === undefined && canBeOne(item))
  // Several vaults may join at once.
  const { ids, taken } = await readJoined(store)
  await store.meta.set(JOINED, { ids: [...ids, ...fresh.map(({ id }) => id)], taken })
}

/**
 * Two computers may have imported the same file before they joined, or while they were offline. What this one has brought
 * along becomes one with an equal record that was there before, and what it has not sent yet with one that has just
 * `arrived`. All others stay two, however alike: they may belong to two customers.
 */
export async function uniteJoined(
  context: Pick<EngineContext, 'store' | 'write' | 'clock'>,
  hasNews: boolean,
  arrived: ReadonlySet<string> = new Set(),
): Promise<void> {
  const { store, write, clock } = context
  const { ids: before, since } = await readJoined(store)
  if (before.length === 0) await uniteUnsent(context, arrived)
  else if (hasNews || since === undefined)
    await write(async (inner) => {
      const joined = await readJoined(inner)
      const newIds = await uniteAll(inner, candidatesOf(joined))
      const taken = new Set([...joined.taken, ...newIds.values()])
      const ids = joined.ids.filter((id) => !newIds.has(id) && !taken.has(id))
      const isOver = Math.abs(clock() - (since ?? clock())) > COMPARED_FOR_MS
      const left = { ids, taken: [...taken], since: since ?? clock() }
      await inner.meta.set(JOINED, isOver || ids.length === 0 ? null : left)
    })
  await mergeJoinedSettings(context)
}

async function uniteUnsent({ store, write }: Pick<EngineContext, 'store' | 'write'>, arrived: ReadonlySet<string>) {
  if (arrived.size === 0) return
  const vaults = (await store.listVaults()).flatMap(({ id, kind }) => (kind === 'team' ? [] : id))
  // Usually nothing waits, and no record has to be read.
  if ((await store.outbox.count(vaults, { types: HISTORY_TYPES })) === 0) return
  await write((inner) =>
    uniteAll(inner, {
      isOurs: ({ revision, dirty }) => revision === 0 && dirty,
      isTheirs: ({ id }) => arrived.has(id),
    }),
  )
}

interface Candidates {
  isOurs: (record: StoredRecord) => boolean
  isTheirs: (record: StoredRecord) => boolean
}

function candidatesOf(joined: Joined): Candidates {
  const [ids, taken] = [new Set(joined.ids), new Set(joined.taken)]
  return {
    isOurs: ({ id }) => ids.has(id),
    // Whoever makes an equal one later wants two.
    isTheirs: ({ id, revision, createdAt }) =>
      revision > 0 && !ids.has(id) && !taken.has(id) && createdAt <= (joined.since ?? Infinity),
  }
}

async function uniteAll(store: Store, candidates: Candidates): Promise<ReadonlyMap<string, string>> {
  const newIds = new Map<string, string>()
  for (const vault of await store.listVaults())
    if (vault.kind !== 'team') for (const [from, to] of await uniteIn(store, vault, candidates)) newIds.set(from, to)
  return newIds
}

/** Returns the new ids of the records that have become one with others. */
async function uniteIn(
  store: Store,
  { id: vaultId }: Vault,
  candidates: Candidates,
): Promise<ReadonlyMap<string, string>> {
  const marks = new Marks(store)
  const newIds = await equalsOf(store, marks, await store.listItems({ type: COMPARED_TYPES, vaultId }), candidates)
  if (newIds.size === 0) return newIds
  const gone: StoredRecord[] = []
  const logins = new Map<string, Login>()
  for (const record of await store.listItems({ vaultId })) {
    await yieldIfOverdue()
    const text = JSON.stringify(record)
    const changed = replaceIds(text, (id) => newIds.get(id) ?? id)
    const same = newIds.get(record.id)
    if (same === undefined) {
      // What others have is edited by this.
      const updatedAt = record.updatedAt + (record.revision > 0 ? 1 : 0)
      if (changed !== text) await store.putItem({ ...JSON.parse(changed), updatedAt })
      continue
    }
    gone.push(record)
    const login = candidates.isOurs(record) ? loginOf(JSON.parse(changed)) : undefined
    if (login && (await marks.of({ id: same, vaultId }))?.kept) logins.set(same, login)
  }
  // Each computer has a key of its own for these, although the keys are equal.
  await store.rewriteItems([...logins.keys()], (entity) =>
    isConfigured(entity) ? withLogin(entity, logins.get(entity.id)!) : entity,
  )
  await discard(store, gone)
  store.noteMoves(newIds)
  return newIds
}

/**
 * Pairs joined records with equal ones of the account or the folder. What nobody else has heard of gives way. If others
 * have both, all computers keep the same one of them.
 */
async function equalsOf(
  store: Store,
  marks: Marks,
  records: readonly StoredRecord[],
  { isOurs, isTheirs }: Candidates,
): Promise<Map<string, string>> {
  const named = (record: StoredRecord) => `${record.type} ${recordName(record)}`
  const names = new Set(records.filter(isOurs).map(named))
  if (!records.some((record) => isTheirs(record) && names.has(named(record)))) return new Map()
  const secrets = new CredentialSecrets({ store })
  await secrets.load()
  const candidates = new Map<string, StoredRecord>()
  const keeping = new Set<string>()
  for (const record of secrets.mergeAll(records.filter(canBeOne))) {
    // What stands for a login that stays elsewhere is the key of an equal one.
    const kept = isOurs(record) ? undefined : (await marks.of(record))?.kept
    if (kept) keeping.add(record.id)
    candidates.set(record.id, kept && isConfigured(record) ? withLogin(record, kept) : record)
  }
  const keyOf = equalityKeys((id) => candidates.get(id), await jumpHostPlaces(candidates.values()))
  // In the order that the other computers use, too.
  const sorted = [...candidates.values()].toSorted((a, b) => (a.id < b.id ? -1 : 1))
  const theirs = new Map<string, string[]>()
  for (const record of sorted) {
    await yieldIfOverdue()
    if (isTheirs(record) && names.has(named(record)))
      theirs.set(keyOf(record), [...(theirs.get(keyOf(record)) ?? []), record.id])
  }
  const equals = new Map<string, string>()
  for (const record of sorted) {
    await yieldIfOverdue()
    // Each of theirs is taken once: two of ours must not become one.
    const same = isOurs(record) ? theirs.get(keyOf(record))?.shift() : undefined
    if (same === undefined) continue
    if (record.revision === 0 || same < record.id) equals.set(record.id, same)
    // Only the computer that keeps the login of a host can take it along.
    else if (!keeping.has(same)) equals.set(same, record.id)
  }
  return equals
}

/**
 * Where a jump host leads, and with what it logs in. A password tells apart only machines whose address many networks
 * have: it is often saved on one computer alone.
 */
async function jumpHostPlaces(records: Iterable<StoredRecord>): Promise<(jumpHost: Host) => string | undefined> {
  const hosts = new Map<string, Host>()
  const groups = new Map<string, Group>()
  const identitiesById = new Map<string, Identity>()
  const keysById = new Map<string, SshKey>()
  await mapInSlices(records, (record) => {
    if (record.type === 'host') hosts.set(record.id, record)
    else if (record.type === 'group') groups.set(record.id, record)
    else if (record.type === 'identity') identitiesById.set(record.id, record)
    else if (record.type === 'key') keysById.set(record.id, record)
  })
  const resolve = hostResolver({ groupsById: groups, identitiesById, keysById, defaults: defaultSettings() })
  return (jumpHost) => {
    const { port, username, way } = machineOf(jumpHost, { hosts, groups, resolve })
    if (way === null) return undefined
    const { effectiveKeyId, effectivePassword } = resolve(jumpHost)
    const password = isPublic(jumpHost) ? null : effectivePassword.value
    return JSON.stringify([addressOf(jumpHost), port, username, way, effectiveKeyId.value, password])
  }
}

async function readJoined({ meta }: Store): Promise<Joined> {
  const saved = await meta.get(JOINED)
  // An earlier version stored only the ids.
  return Joined.safeParse(saved).data ?? { ids: idList(saved), taken: [] }
}

/** Nobody else has to hear of the deletion of what was never sent. */
async function discard(store: Store, records: readonly StoredRecord[]): Promise<void> {
  const [sent, unsent] = [records.filter(({ revision }) => revision > 0), records.filter(({ revision }) => !revision)]
  const rows = await store.outbox.find(unsent.map(({ id }) => id))
  await store.outbox.ack([...rows.values()].map(({ seq }) => seq))
  await store.deleteItems(unsent.map(({ id }) => ({ id, options: { fromSync: { revision: 0 } } })))
  await store.deleteItems(sent.map(({ id }) => ({ id })))
}

/** Not what belongs to this device alone. */
function canBeOne(record: StoredRecord): boolean {
  const { type, localOnly } = record
  const isLinked = localOnly && !CREDENTIAL_TYPES.has(type)
  // The cloud logins of a group are stored for its id.
  const isInventory = type === 'group' && record.cloudSync !== undefined
  return !isLinked && !isInventory && !isBoundToDevice(record) && COMPARED_TYPES.includes(type)
}
