import type { Host, Tag, TagRule } from '../hosts/hosts.ts'
import { findIn } from './vault-records.ts'

/** The hosts that have any, or all, of a rule's tags. A rule without tags selects none. */
export function hostsForTagRule<Tagged extends Pick<Host, 'vaultId' | 'tagIds'>>(
  hosts: readonly Tagged[],
  { tagIds, match }: TagRule,
  tagsById: ReadonlyMap<string, Tag>,
): Tagged[] {
  if (tagIds.length === 0) return []
  return hosts.filter((host) => {
    const has = (tagId: string) => host.tagIds.includes(tagId) && findIn(host.vaultId, tagsById, tagId) !== undefined
    return match === 'all' ? tagIds.every(has) : tagIds.some(has)
  })
}

/** The normalized name, which is unique within a vault. */
export function tagKey(name: string): string {
  return name.trim().toLowerCase()
}
