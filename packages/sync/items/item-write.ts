import type { Entity, Vault } from '#core-model/records/entities'
import type { Store } from '#store/store'
import type { WriteOptions } from '#store/types'
import type { EngineContext } from './context.ts'
import { isLocalOnlyByPolicy, mergeLocalCredentials } from './credentials.ts'
import { Marks } from './marks.ts'
import { clearQuarantine } from './quarantine.ts'

/** What one transaction of a sync run has at hand. Whoever begins it saves the marks at its end. */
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

/** Stores versions of the server, with the credentials that this device keeps beside them. */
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

/** Queues items for the push as they are now; with a revision, as a change of what the server has there. */
export async function queueOn(store: Store, items: readonly Entity[], revision?: number): Promise<void> {
  if (revision !== undefined)
    await store.putItems(items.map((entity) => ({ entity, options: { fromSync: { revision } } })))
  await store.putItems(items.map((entity) => ({ entity })))
}

/** The server has deleted these items, or never had them. */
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
