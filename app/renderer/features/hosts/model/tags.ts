import type { Host, Tag } from '#core-model/hosts/hosts'
import { byName } from '../../../format/collate.ts'

export interface TagSection {
  /** Null for hosts without a tag. */
  tagId: string | null
  name: string
  /** The index of the section's first host. */
  start: number
  count: number
}

export function tagNamesOf(host: Pick<Host, 'tagIds'>, tagsById: ReadonlyMap<string, Tag>): string[] {
  return [...new Set(host.tagIds)].flatMap((id) => tagsById.get(id)?.name ?? [])
}

/** The number of hosts with each tag. */
export function tagCounts(hosts: readonly Host[]): Map<string, number> {
  const counts = new Map<string, number>()
  for (const { tagIds } of hosts) for (const id of new Set(tagIds)) counts.set(id, (counts.get(id) ?? 0) + 1)
  return counts
}

/** Lists each host once, under the first of its tags by name; hosts without tags come last. */
export function groupByTag(hosts: readonly Host[], tags: readonly Tag[]): { hosts: Host[]; sections: TagSection[] } {
  const sorted = tags.toSorted(byName)
  const ranks = new Map(sorted.map(({ id }, rank) => [id, rank]))
  const rankOf = ({ tagIds }: Host) => tagIds.reduce((best, id) => Math.min(best, ranks.get(id) ?? best), sorted.length)

  const arranged: Host[] = []
  const sections = [...Map.groupBy(hosts, rankOf)]
    .sort(([a], [b]) => a - b)
    .map(([rank, members]) => {
      const start = arranged.length
      for (const host of members) arranged.push(host)
      return { tagId: sorted[rank]?.id ?? null, name: sorted[rank]?.name ?? '', start, count: members.length }
    })
  return { hosts: arranged, sections }
}
