import type { Entity, Vault } from '#core-model/records/entities'
import type { Store } from '#store/store'
import type { WriteOptions } from '#store/types'
import type { EngineContext } from './context.ts'
import { isLocalOnlyByPolicy, mergeLocalCredentials } from './credentials.ts'
import { Marks } from './marks.ts'
import { clearQuarantine } from './quarantine.ts'

/** What a stage needs within one transaction. Its creator must save the marks at the end. */
export interface ItemWrite {
  readonly context: EngineContext
  readonly store: Store
  readonly marks: Marks
}

export interface ServedVersion {
  entity: Entity
  revision: number
}

export const itemWrite = (context: EngineContext, store: Store): ItemWrite => ({
  context,
  store,
  marks: new Marks(store),
})

/** Stores versions from the server, together with the secrets that this device keeps. */
export async function putFromServer(
  { context, store, marks }: ItemWrite,
  vaults: ReadonlyMap<string, Vault>,
  served: readonly ServedVersion[],
): Promise<void> {
  const syncCredentials = context.syncCredentials()
  const entries = []
  for (const { entity, revision } of served) {
    await marks.raise(entity)
    const vault = vaults.get(entity.vaultId)
    const options: WriteOptions = { fromSync: { revision } }
    if (vault && isLocalOnlyByPolicy(entity, vault, syncCredentials)) options.localOnly = true
    entries.push({ entity: await mergeLocalCredentials(store, entity), options })
  }
  await store.putItems(entries)
  await clearQuarantine(
    store,
    served.map(({ entity }) => entity.id),
  )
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
  deletions: readonly { id: string; revision: number }[],
): Promise<void> {
  for (const { id } of deletions) await marks.remove(id)
  await store.deleteItems(deletions.map(({ id, revision }) => ({ id, options: { fromSync: { revision } } })))
  for (const { id } of deletions) await context.dropLocalTraces(store, id)
  await clearQuarantine(
    store,
    deletions.map(({ id }) => id),
  )
}
