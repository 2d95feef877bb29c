import { type TabColorName, tabColorName } from '../appearance/appearance.ts'
import type { Group, Host } from './hosts.ts'
import { findIn } from '../records/vault-records.ts'

type Level = Pick<Host | Group, 'vaultId' | 'config' | 'parentGroupId'>

/** The host's own colour, or that of the nearest group that sets one. "none" removes a group's colour. */
export function hostTabColor(host: Level, groupsById: ReadonlyMap<string, Level>): TabColorName | null {
  const visited = new Set<string>()
  let level: Level | undefined = host
  while (level && level.config.tabColor === undefined) {
    const parent: string | null = level.parentGroupId
    if (parent === null || visited.has(parent)) return null
    visited.add(parent)
    level = findIn(host.vaultId, groupsById, parent)
  }
  return tabColorName(level?.config.tabColor)
}

/** The tab's own colour, including "none", or otherwise the host's. */
export function effectiveTabColor(own: string | null | undefined, hostColor: TabColorName | null): TabColorName | null {
  return own ? tabColorName(own) : hostColor
}
