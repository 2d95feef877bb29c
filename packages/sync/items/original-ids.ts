import { internalError } from '#core-model/errors'
import type { ItemWire, SyncPushResult } from '#contract/api/sync'
import { claimIds } from '#store/claim-ids'
import type { LocalIds } from '#store/local-ids'
import type { Store } from '#store/store'
import type { EngineContext } from './context.ts'

/**
 * The server or folder, for stages that know items by their ids on this device. Items that are new here get theirs before
 * anything else sees them.
 */
export function withLocalIds({ api, store, write }: EngineContext): EngineContext['api'] {
  return {
    async 'sync.pull'(request) {
      const page = await api['sync.pull'](request)
      const ids = await claimIds(store, page.items, write)
      return { ...page, items: page.items.map((wire) => localWire(ids, wire)) }
    },

    async 'sync.push'({ body, ...request }) {
      const ids = store.localIds
      // The response names only the original ids, so another vault's item with the same one waits for the next push.
      const changes = new Map<string, (typeof body.changes)[number]>()
      for (const change of body.changes) {
        const id = ids.original(change.vaultId, change.id)
        if (!changes.has(id)) changes.set(id, { ...change, id })
      }
      const { results } = await api['sync.push']({ ...request, body: { ...body, changes: [...changes.values()] } })
      return {
        results: results.flatMap((result) => {
          const change = changes.get(result.id)
          return change ? localResult(ids, change.vaultId, result) : []
        }),
      }
    },
  }
}

function localResult(ids: LocalIds, vaultId: string, { id, server, ...result }: SyncPushResult): SyncPushResult {
  return { ...result, id: ids.local(vaultId, id), ...(server && { server: localWire(ids, server) }) }
}

export const localWire = (ids: LocalIds, wire: ItemWire): ItemWire => ({
  ...wire,
  id: ids.local(wire.vaultId, wire.id),
})

/** For items that were not stored when they came: another vault may have taken their id since. */
export async function claimAgain({ store, write }: EngineContext, wires: readonly ItemWire[]): Promise<ItemWire[]> {
  const { original } = store.localIds
  const served = wires.map((wire) => ({ ...wire, id: original(wire.vaultId, wire.id) }))
  const ids = await claimIds(store, served, write)
  return served.map((wire) => localWire(ids, wire))
}

/** Another source may have stored an item with the same id since this one was received. The next run then has another. */
export async function assertOwnIds(store: Store, wires: readonly ItemWire[]): Promise<void> {
  const owners = await store.ownersOf(wires.map(({ id }) => id))
  if (wires.some(({ id, vaultId }) => (owners.get(id) ?? vaultId) !== vaultId))
    throw internalError('SYNC_ERROR', 'Another vault has just received the same id')
}
