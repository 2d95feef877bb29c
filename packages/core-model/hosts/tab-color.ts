import { type TabColorName, tabColorName } from '../appearance/appearance.ts'
import type { Group, Host } from './hosts.ts'

/** The host's own colour, or that of the nearest group that sets one. "none" removes a group's colour. */
export function hostTabColor(
  host: Pick<Host, 'config' | 'parentGroupId'>,
  groupsById: ReadonlyMap<string, Pick<Group, 'config' | 'parentGroupId'>>,
): TabColorName | null {
  const visited = new Set<string>()
  let level: Pick<Host, 'config' | 'parentGroupId'> | undefined = host
  while (level && level.config.tabColor === undefined) {
    const parent: string | null = level.parentGroupId
    if (parent === null || visited.has(parent)) return null
    visited.add(parent)
    level = groupsById.get(parent)
  }
  return tabColorName(level?.config.tabColor)
}

/** The tab's own colour, including "none", or otherwise the host's. */
export function effectiveTabColor(own: string | null | undefined, hostColor: TabColorName | null): TabColorName | null {
  return own ? tabColorName(own) : hostColor
}
