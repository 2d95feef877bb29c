import type { Entity } from '#core-model/records/entities'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import { newId } from '#core-model/ids'
import { withHostsOf } from '#core-model/records/workspace'

export type NewIds = ReadonlyMap<string, string>

/**
 * Replaces references by those to the copies. What the record needs for connecting, but was not copied, stays missing:
 * without its jump hosts, a host would be looked for in whichever network one happens to be in.
 */
export function remap(record: Entity, newIds: NewIds, rootParentId: string | null): Entity {
  const one = (id: string | null) => newIds.get(id ?? '') ?? null
  // The old id of a missing record must not become valid in the target vault.
  const needed = (id: string) => newIds.get(id) ?? newId()
  switch (record.type) {
    case 'group':
    case 'host':
      return {
        ...record,
        config: remapConfig(record.config, newIds, needed),
        parentGroupId: one(record.parentGroupId) ?? rootParentId,
        ...(record.type === 'host' && { tagIds: remapList(record.tagIds, newIds) }),
      }
    case 'identity':
      return { ...record, keyId: record.keyId && needed(record.keyId) }
    case 'certificate':
      return { ...record, keyId: needed(record.keyId) }
    case 'snippet': {
      const { targetTagRule: rule, ...rest } = record
      const tagIds = remapList(rule?.tagIds ?? [], newIds)
      return {
        ...rest,
        packageId: one(record.packageId),
        targetHostIds: remapList(record.targetHostIds, newIds),
        ...(rule && tagIds.length > 0 && { targetTagRule: { ...rule, tagIds } }),
      }
    }
    case 'port_forward_rule':
      return { ...record, hostId: needed(record.hostId) }
    case 'connection_history':
      return { ...record, hostId: one(record.hostId) }
    case 'command_history':
      // Without a host, it would be offered in the person's own shells.
      return { ...record, hostId: record.hostId && needed(record.hostId) }
    case 'personal_credential': {
      const targetHostId = newIds.get(record.targetHostId)
      return targetHostId ? { ...record, targetHostId, targetVaultId: undefined } : record
    }
    case 'workspace_template':
      // A pane may show a host of any vault, so it keeps a reference to a host that was not copied.
      return withHostsOf(record, (pane) => {
        const hostId = newIds.get(pane.hostId)
        return hostId ? { ...pane, hostId, vaultId: undefined } : pane
      })
    default:
      return record
  }
}

function remapConfig(source: ConfigOverrides, newIds: NewIds, needed: (id: string) => string): ConfigOverrides {
  const config = { ...source }
  for (const field of ['identityId', 'keyId'] as const) if (source[field]) config[field] = needed(source[field])
  if (source.hostChain) config.hostChain = source.hostChain.map(needed)
  if (source.startupSnippetId) config.startupSnippetId = newIds.get(source.startupSnippetId)
  return config
}

function remapList(ids: readonly string[], newIds: NewIds): string[] {
  return ids.flatMap((id) => newIds.get(id) ?? [])
}
