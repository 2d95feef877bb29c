import type { Group, Host } from '#core-model/hosts/hosts'
import { isViewOnly } from '../../../state/entities.ts'
import { type LinkedHost, linkedGroupId } from '../../../state/ssh-config-link.ts'
import type { Screen } from './screen.ts'

/** What can be done with a set of hosts. Used by menus, keys, the selection bar and the detail. */
interface HostRights {
  /** At least one is in a view-only vault. */
  viewOnly: boolean
  /** At least one comes from the linked ssh_config file, and so cannot leave its folder. */
  linked: boolean
  deletable: boolean
}

export function rightsOver({ vaults, link }: Pick<Screen, 'vaults' | 'link'>, hosts: readonly Host[]): HostRights {
  const linked = linkedAmong(link, hosts)
  const viewOnly = vaultIdsOf(hosts).some((id) => isViewOnly(vaults, id))
  // A host from a read-only file would reappear, without its notes, tags and rules.
  return { viewOnly, linked: linked.length > 0, deletable: !viewOnly && !linked.some(({ readOnly }) => readOnly) }
}

export function linkedAmong(link: Screen['link'], hosts: readonly Host[]): LinkedHost[] {
  if (!link?.enabled) return []
  const ids = new Set(hosts.map(({ id }) => id))
  return link.hosts.filter(({ hostId }) => ids.has(hostId))
}

/** This folder only mirrors the file: deleting it would end the link and delete its hosts. */
export const isLinkFolder = ({ link }: Screen, group: Group): boolean => group.id === linkedGroupId(link)

export const vaultIdsOf = (hosts: readonly Host[]): string[] => [...new Set(hosts.map(({ vaultId }) => vaultId))]
