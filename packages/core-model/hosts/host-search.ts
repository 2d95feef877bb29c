import { findIn } from '../records/vault-records.ts'
import { type Found, type SearchIndex, indexTexts, search, searchable, wordsOf } from '../text/search.ts'
import type { Group, Host, Tag } from './hosts.ts'

type SearchedGroup = Pick<Group, 'id' | 'vaultId' | 'name' | 'parentGroupId'>
type InGroup = Pick<SearchedGroup, 'vaultId' | 'parentGroupId'>
type Searched = Pick<Host, 'vaultId' | 'label' | 'address' | 'parentGroupId' | 'tagIds'>

/** What hosts are found by besides their label and address. */
export interface HostContext<Item extends Searched = Host> {
  tags: ReadonlyMap<string, Pick<Tag, 'vaultId' | 'name'>>
  groups: ReadonlyMap<string, SearchedGroup>
  /** Where the host leads, and as whom, as a text. */
  targetOf: (host: Item) => string
}

/** Finds hosts by their label, address, login, tags, and the names of the groups that they are in. */
export function searchHosts<Item extends Searched>(
  query: string,
  hosts: readonly Item[],
  context: HostContext<Item>,
): Found<Item> {
  // Built even without a word, so that the first key press finds it in the cache.
  return search(query, hosts, hostIndex(hosts, context))
}

/** The texts besides its label by which a host is found, for lists of other things than hosts. */
export function hostKeywords<Item extends Searched>(
  host: Item,
  { tags, groups, targetOf }: HostContext<Item>,
): string[] {
  const { vaultId, parentGroupId, tagIds } = host
  const group = findIn(vaultId, groups, parentGroupId)
  return [
    targetOf(host),
    ...tagIds.flatMap((id) => shownTag(findIn(vaultId, tags, id)) ?? []),
    ...(group ? namesUpFrom(group, groups) : []),
  ]
}

/** Finds groups by their names and those of the groups above. One that matches only by the latter is not found. */
export function searchGroups<Item extends SearchedGroup>(
  query: string,
  groups: ReadonlyMap<string, Item>,
): Found<Item> {
  const found = search(query, [...groups.values()], groupIndex(groups))
  const words = wordsOf(query)
  return { ...found, items: found.items.filter(({ name }) => words.some((word) => searchable(name).includes(word))) }
}

const known = new WeakMap<readonly Searched[], { context: object; index: SearchIndex }>()

/** Cached for each array: when a host changes, there is a new array. */
function hostIndex<Item extends Searched>(hosts: readonly Item[], context: HostContext<Item>): SearchIndex {
  const last = known.get(hosts)
  if (last?.context === context) return last.index
  const { tags, groups, targetOf } = context
  const [inTags, inGroups] = [membersOf(tags), membersOf(groups)]
  hosts.forEach(({ vaultId, parentGroupId, tagIds }, at) => {
    // A host has only the tags of its own vault.
    for (const id of tagIds) if (findIn(vaultId, tags, id)) inTags.get(id)!.push(at)
    if (findIn(vaultId, groups, parentGroupId)) inGroups.get(parentGroupId!)!.push(at)
  })
  const index = indexTexts(
    hosts,
    (host) => {
      const target = targetOf(host)
      // A misleading address is written out there.
      return [host.label, target, target.includes(host.address) ? null : host.address]
    },
    [
      { index: indexTexts([...tags.values()], (tag) => [shownTag(tag)]), members: [...inTags.values()] },
      { index: groupIndex(groups), members: [...inGroups.values()] },
    ],
  )
  known.set(hosts, { context, index })
  return index
}

/** As in the hosts list, since people type what they see. */
const shownTag = (tag: Pick<Tag, 'name'> | undefined): string | undefined => tag && `#${tag.name}`

const membersOf = (records: ReadonlyMap<string, unknown>): Map<string, number[]> =>
  new Map([...records.keys()].map((id) => [id, []]))

const knownGroups = new WeakMap<ReadonlyMap<string, SearchedGroup>, SearchIndex>()

function groupIndex(groups: ReadonlyMap<string, SearchedGroup>): SearchIndex {
  let index = knownGroups.get(groups)
  if (!index) knownGroups.set(groups, (index = indexTexts([...groups.values()], (group) => namesUpFrom(group, groups))))
  return index
}

/** The groups that a host or group is in, from the top level down: sites of several customers may be called the same. */
export function groupPathOf(item: InGroup, groups: ReadonlyMap<string, SearchedGroup>): string | undefined {
  return groupNamesOf(item, groups).join(' › ') || undefined
}

export function groupNamesOf(
  { vaultId, parentGroupId }: InGroup,
  groups: ReadonlyMap<string, SearchedGroup>,
): string[] {
  const group = findIn(vaultId, groups, parentGroupId)
  return group ? namesUpFrom(group, groups).reverse() : []
}

/** The names from the group up to the top level. */
function namesUpFrom(group: SearchedGroup, groups: ReadonlyMap<string, SearchedGroup>): string[] {
  const path = new Set<SearchedGroup>()
  for (let next: SearchedGroup | undefined = group; next && !path.has(next);) {
    path.add(next)
    next = findIn(next.vaultId, groups, next.parentGroupId)
  }
  return Array.from(path, ({ name }) => name)
}
