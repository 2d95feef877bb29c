import { DETECTED_FIELDS } from '#core-model/hosts/hosts'
import { isSameWriting } from '#core-model/records/conflicts'
import type { Entity, Vault } from '#core-model/records/entities'
import { CREDENTIAL_TYPES } from '#services/credentials/credential-policy'
import { claimNamedHosts } from '#store/claim-ids'
import type { Store } from '#store/store'
import type { WriteOptions } from '#store/types'
import type { EngineContext } from './context.ts'
import {
  deleteLocalCredentials,
  isLocalOnlyByPolicy,
  notedVersion,
  withLocalCredentials,
  withoutCredentials,
} from './credentials.ts'
import { Marks } from './marks.ts'
import { clearQuarantine, type ItemKey } from './quarantine.ts'
import { type Comparison, type Deletion, type Mark, relationOf, relationOfPasswords } from './versions.ts'
import { type ServedItem, versionOf } from './wire.ts'

/** What a stage needs within one transaction. Its creator must save the marks at the end. */
export interface ItemWrite {
  readonly context: EngineContext
  readonly store: Store
  readonly marks: Marks
}

export interface ServedVersion extends ServedItem {
  revision: number
}

export const itemWrite = (context: EngineContext, store: Store): ItemWrite => ({
  context,
  store,
  marks: new Marks(store),
})

/** What the server's version is to the newest one that this device has seen. */
export async function relationTo(
  { context, store }: ItemWrite,
  mark: Mark | undefined,
  served: ServedItem | { deletion: Deletion | undefined },
): Promise<Comparison> {
  if ('deletion' in served) return relationOf(mark, served.deletion, context)
  const relation = relationOf(mark, versionOf(served), context)
  const isForked = context.syncCredentials() && relationOfPasswords(mark, notedVersion(served)) === 'forked'
  if (isForked && relation !== 'older') return 'forked'
  if (relation !== 'same') return relation
  const { entity } = served
  const whole = await store.getWhole(entity.id)
  const synced = (await store.getItem(entity.id))?.dirty ? whole?.base : whole?.entity
  return synced && isOtherWriting(synced, entity) ? 'twin' : 'same'
}

/** Whether two devices have written different things with the same number and time. */
export const isTwin = ({ entity: one }: ServedItem, { entity: other }: ServedItem): boolean =>
  one.seq === other.seq && one.updatedAt === other.updatedAt && isOtherWriting(one, other)

/** The same version is sent with or without its credentials, as its author's settings are at that time. */
const isOtherWriting = (one: Entity, other: Entity): boolean =>
  !isSameWriting(withoutCredentials(one), withoutCredentials(other))

/** Stores versions from the server, together with the secrets that this device keeps. */
export async function putFromServer(
  write: ItemWrite,
  vaults: ReadonlyMap<string, Vault>,
  served: readonly ServedVersion[],
): Promise<void> {
  const { context, store, marks } = write
  const syncCredentials = context.syncCredentials()
  const entries = []
  for (const { revision, ...item } of served) {
    const entity = await withDetectedSystem(store, await withLocalCredentials(write, item))
    await marks.note(entity, notedVersion(item))
    const vault = vaults.get(entity.vaultId)
    const options: WriteOptions = { fromSync: { revision }, isWhole: true }
    if (vault && CREDENTIAL_TYPES.has(entity.type))
      options.localOnly = isLocalOnlyByPolicy(entity, vault, syncCredentials)
    entries.push({ entity, options })
  }
  await store.putItems(entries)
  await claimNamedHosts(store)
  await clearQuarantine(
    store,
    served.map(({ entity }) => entity),
  )
}

/** The devices of a team do not send each other what their connections have found out about a host. */
async function withDetectedSystem(store: Store, entity: Entity): Promise<Entity> {
  const stored = entity.type === 'host' && !entity.osId && (await store.getItem(entity.id))
  if (!stored || stored.type !== 'host' || stored.vaultId !== entity.vaultId) return entity
  return { ...entity, ...Object.fromEntries(DETECTED_FIELDS.map((field) => [field, stored[field]])) }
}

/** Queues the current versions of items for the push. `revision` makes them changes of that revision on the server. */
export async function queueOn(store: Store, items: readonly Entity[], revision?: number): Promise<void> {
  if (revision !== undefined)
    await store.putItems(items.map((entity) => ({ entity, options: { fromSync: { revision } } })))
  await store.putItems(items.map((entity) => ({ entity })))
}

/** Deletes items that the server has deleted or never had. */
export async function deleteFromSync(
  { context, store, marks }: ItemWrite,
  deletions: readonly (ItemKey & { revision: number; deletion?: Deletion | undefined })[],
): Promise<void> {
  for (const item of deletions) await marks.remove(item, item.deletion)
  await store.deleteItems(deletions.map(({ id, revision }) => ({ id, options: { fromSync: { revision } } })))
  const shared = new Set((await store.listVaults()).flatMap(({ id, kind }) => (kind === 'team' ? id : [])))
  for (const { id, vaultId } of deletions) {
    await context.dropLogContent(store, id)
    // Other passwords stay for a month: nobody else may have them if the deletion is undone.
    if (shared.has(vaultId)) await deleteLocalCredentials(store, id)
  }
  await clearQuarantine(store, deletions)
}
