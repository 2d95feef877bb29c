import type { Entity } from '#core-model/records/entities'
import { hostsOf, withHostsOf } from '#core-model/records/workspace'
import type { Store } from '#store/store'

/**
 * Completes references to hosts of any vault with the vault that is meant. Another one may have, or get, a host with the
 * same id, and devices receive them in any order.
 */
export async function withHostVaults(store: Store, entity: Entity): Promise<Entity> {
  if (entity.type === 'personal_credential') {
    const { targetVaultId = (await store.getItem(entity.targetHostId))?.vaultId } = entity
    return targetVaultId ? { ...entity, targetVaultId } : entity
  }
  if (entity.type !== 'workspace_template') return entity
  const hosts = await store.getItems(hostsOf(entity).map(({ hostId }) => hostId))
  return withHostsOf(entity, (pane) => {
    const vaultId = pane.vaultId ?? hosts.get(pane.hostId)?.vaultId
    return vaultId ? { ...pane, vaultId } : pane
  })
}
