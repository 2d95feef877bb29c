import type { Group, Host } from '#core-model/hosts/hosts'
import { isViewOnly } from '../../../state/entities.ts'
import { type LinkedHost, linkedGroupId } from '../../../state/ssh-config-link.ts'
import type { Screen } from './screen.ts'

/** What may be done to some hosts together. Menus, keys, the selection bar and the detail all ask here. */
export interface HostRights {
  /** One of them lies in a view-only vault. */
  viewOnly: boolean
  /** One of them comes from the linked ssh_config file, and so stays in its folder. */
  linked: boolean
  deletable: boolean
}

export function rightsOver({ vaults, link }: Pick<Screen, 'vaults' | 'link'>, hosts: readonly Host[]): HostRights {
  const linked = linkedAmong(link, hosts)
  const viewOnly = vaultIdsOf(hosts).some((id) => isViewOnly(vaults, id))
  // A host from a file that is never written would come back, without its notes, tags and rules.
  return { viewOnly, linked: linked.length > 0, deletable: !viewOnly && !linked.some(({ readOnly }) => readOnly) }
}

export function linkedAmong(link: Screen['link'], hosts: readonly Host[]): LinkedHost[] {
  if (!link?.enabled) return []
  const ids = new Set(hosts.map(({ id }) => id))
  return link.hosts.filter(({ hostId }) => ids.has(hostId))
}

/** It only mirrors the file: deleting it would end the link and take its hosts along. */
export const isLinkFolder = ({ link }: Screen, group: Group): boolean => group.id === linkedGroupId(link)

export const vaultIdsOf = (hosts: readonly Host[]): string[] => [...new Set(hosts.map(({ vaultId }) => vaultId))]
