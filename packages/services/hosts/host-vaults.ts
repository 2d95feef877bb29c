import { isSharedVault } from '#core-model/records/approvals'
import type { Entity } from '#core-model/records/entities'
import { hostsOf, withHostsOf } from '#core-model/records/workspace'
import type { Store } from '#store/store'

/**
 * References to shared hosts name their vault. Whoever may write to another one can add a host with the same id, and
 * devices receive them in any order.
 */
export async function withHostVaults(store: Store, entity: Entity): Promise<Entity> {
  if (entity.type !== 'personal_credential' && entity.type !== 'workspace_template') return entity
  const shared = new Set((await store.listVaults()).filter(isSharedVault).map(({ id }) => id))
  const hostIds =
    entity.type === 'workspace_template' ? hostsOf(entity).map(({ hostId }) => hostId) : [entity.targetHostId]
  const hosts = await store.getItems(hostIds)
  const sharedVaultOf = (hostId: string) => {
    const vaultId = hosts.get(hostId)?.vaultId
    return vaultId !== undefined && shared.has(vaultId) ? vaultId : undefined
  }
  if (entity.type === 'personal_credential')
    return { ...entity, targetVaultId: entity.targetVaultId ?? sharedVaultOf(entity.targetHostId) }
  return withHostsOf(entity, (pane) => ({ ...pane, vaultId: pane.vaultId ?? sharedVaultOf(pane.hostId) }))
}
