import type { TagRule } from '../hosts/hosts.ts'

/** The hosts that have any, or all, of a rule's tags. A rule without tags selects none. */
export function hostsForTagRule<Tagged extends { tagIds: string[] }>(
  hosts: readonly Tagged[],
  rule: TagRule,
): Tagged[] {
  const { tagIds, match } = rule
  if (tagIds.length === 0) return []
  return hosts.filter((host) => {
    const has = (tagId: string) => host.tagIds.includes(tagId)
    return match === 'all' ? tagIds.every(has) : tagIds.some(has)
  })
}

/** The normalized name, which is unique within a vault. */
export function tagKey(name: string): string {
  return name.trim().toLowerCase()
}
