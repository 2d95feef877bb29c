import type { Entity } from '#core-model/records/entities'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { LayoutNode } from '#core-model/records/workspace'

type NewIds = ReadonlyMap<string, string>

/** Replaces references by those to the copies. References to records that were not copied are removed. */
export function remap(record: Entity, newIds: NewIds, rootParentId: string | null): Entity {
  const one = (id: string | null) => newIds.get(id ?? '') ?? null
  switch (record.type) {
    case 'group':
    case 'host':
      return {
        ...record,
        config: remapConfig(record.config, newIds),
        parentGroupId: one(record.parentGroupId) ?? rootParentId,
        ...(record.type === 'host' && { tagIds: remapList(record.tagIds, newIds) }),
      }
    case 'identity':
      return { ...record, keyId: one(record.keyId) }
    case 'certificate':
      return { ...record, keyId: one(record.keyId) ?? record.keyId }
    case 'snippet':
      return { ...record, packageId: one(record.packageId), targetHostIds: remapList(record.targetHostIds, newIds) }
    case 'port_forward_rule':
      return { ...record, hostId: one(record.hostId) ?? record.hostId }
    case 'workspace_template':
      return { ...record, tabs: record.tabs.map((tab) => ({ ...tab, root: remapLayout(tab.root, newIds) })) }
    default:
      return record
  }
}

function remapConfig(source: ConfigOverrides, newIds: NewIds): ConfigOverrides {
  const config = { ...source }
  for (const field of ['identityId', 'keyId', 'startupSnippetId'] as const) {
    const id = source[field]
    if (!id) continue
    // If the field is removed, the copy inherits a value.
    if (newIds.has(id)) config[field] = newIds.get(id)
    else delete config[field]
  }
  if (source.hostChain) config.hostChain = remapList(source.hostChain, newIds)
  return config
}

function remapList(ids: readonly string[], newIds: NewIds): string[] {
  return ids.flatMap((id) => newIds.get(id) ?? [])
}

/** A pane may show a host of any vault, so it keeps a reference to a host that was not copied. */
function remapLayout(node: LayoutNode, newIds: NewIds): LayoutNode {
  if (node.type === 'split') return { ...node, children: node.children.map((child) => remapLayout(child, newIds)) }
  const { spec } = node
  return spec.kind === 'host' ? { ...node, spec: { ...spec, hostId: newIds.get(spec.hostId) ?? spec.hostId } } : node
}
