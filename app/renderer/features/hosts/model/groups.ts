import type { Group, Host } from '#core-model/hosts/hosts'
import { findIn } from '#core-model/records/vault-records'
import { byLabel, byName } from '../../../format/collate.ts'
import type { Option } from '../../../kit/controls/options.ts'

export interface GroupIndex {
  byId: ReadonlyMap<string, Group>
  /** Null for a group at the top level. */
  parentOf: ReadonlyMap<string, string | null>
  /** Sorted by name. The key null is the top level. */
  children: ReadonlyMap<string | null, Group[]>
}

export interface FolderEntry {
  group: Group
  /** Counts the hosts of the group and of all groups below it. */
  hostCount: number
}

const PATH_SEPARATOR = ' › '

/** Indexes the groups. One whose parent is not in its vault or that is its own ancestor counts as top-level. */
export function indexGroups(groups: readonly Group[]): GroupIndex {
  const byId = new Map(groups.map((group) => [group.id, group]))
  const parentOf = new Map(groups.map((group) => [group.id, effectiveParent(group, byId)]))
  return { byId, parentOf, children: Map.groupBy(groups.toSorted(byName), ({ id }) => parentOf.get(id) ?? null) }
}

function hostGroupId({ parentGroupId }: Pick<Host, 'parentGroupId'>, index: GroupIndex): string | null {
  return parentGroupId !== null && index.byId.has(parentGroupId) ? parentGroupId : null
}

/** From the top level down to the group. */
export function groupTrail(groupId: string | null, index: GroupIndex): Group[] {
  const group = groupId === null ? undefined : index.byId.get(groupId)
  return group ? [...groupTrail(index.parentOf.get(group.id) ?? null, index), group] : []
}

export function groupPath(groupId: string | null, index: GroupIndex): string | null {
  const names = groupTrail(groupId, index).map(({ name }) => name)
  return names.length > 0 ? names.join(PATH_SEPARATOR) : null
}

/** Options for a picker, with full paths and sorted by them. */
export function groupOptions(groups: readonly Group[], index: GroupIndex): Option[] {
  return groups.map(({ id, name }) => ({ value: id, label: groupPath(id, index) ?? name })).sort(byLabel)
}

export function subtreeHostCounts(hosts: readonly Host[], index: GroupIndex): Map<string, number> {
  const counts = new Map<string, number>()
  for (const [groupId, members] of Map.groupBy(hosts, (host) => host.parentGroupId))
    for (const { id } of groupTrail(groupId, index)) counts.set(id, (counts.get(id) ?? 0) + members.length)
  return counts
}

export function foldersIn(parentId: string | null, index: GroupIndex, counts: Map<string, number>): FolderEntry[] {
  return (index.children.get(parentId) ?? []).map((group) => ({ group, hostCount: counts.get(group.id) ?? 0 }))
}

export function hostsDirectlyIn(groupId: string | null, hosts: readonly Host[], index: GroupIndex): Host[] {
  return hosts.filter((host) => hostGroupId(host, index) === groupId)
}

/** The hosts of the group and of all groups below it. */
export function hostsBelow(groupId: string, hosts: readonly Host[], index: GroupIndex): Host[] {
  const groupIds = new Set<string | null>([groupId])
  // A set's iterator also visits items added during the loop.
  for (const id of groupIds) for (const child of index.children.get(id) ?? []) groupIds.add(child.id)
  return hosts.filter(({ parentGroupId }) => groupIds.has(parentGroupId))
}

function effectiveParent(group: Group, byId: ReadonlyMap<string, Group>): string | null {
  const parentOf = ({ vaultId, parentGroupId }: Group) => findIn(vaultId, byId, parentGroupId)
  const visited = new Set([group])
  for (let ancestor = parentOf(group); ancestor; ancestor = parentOf(ancestor)) {
    if (visited.has(ancestor)) return null
    visited.add(ancestor)
  }
  return parentOf(group)?.id ?? null
}
