import { type HostContext, searchGroups, searchHosts } from '#core-model/hosts/host-search'
import type { Group, Host, Tag, TagRule } from '#core-model/hosts/hosts'
import { hostsForTagRule } from '#core-model/records/tags'
import { isForeign } from '#core-model/records/vault-records'
import type { Found } from '#core-model/text/search'
import { byId } from '../../../state/entities.ts'
import { oncePerList } from '../../../state/once-per-list.ts'
import {
  type FolderEntry,
  type GroupIndex,
  foldersIn,
  groupTrail,
  hostsDirectlyIn,
  indexGroups,
  subtreeHostCounts,
} from './groups.ts'
import { type HostSort, type LastUsed, inOrder, sortHosts } from './sorting.ts'
import { type TagSection, groupByTag } from './tags.ts'

/** The records of one vault or of all, with precomputed values so that a search is fast at every letter. */
export interface Library {
  hosts: readonly Host[]
  groups: readonly Group[]
  tags: readonly Tag[]
  index: GroupIndex
  tagsById: ReadonlyMap<string, Tag>
  /** Where a host leads, and as whom. */
  targetOf: HostContext['targetOf']
  context: HostContext
}

export interface BrowseInput {
  query: string
  tagIds: string[]
  tagMatch: TagRule['match']
  sort: HostSort
  lastUsed: LastUsed
  openGroupId: string | null
  groupByTag: boolean
}

export interface BrowseResult {
  /** A search or tag filter shows the hosts of all folders in one list, below the folders that the search finds. */
  flat: boolean
  currentGroupId: string | null
  trail: Group[]
  folders: FolderEntry[]
  hosts: Host[]
  sections: TagSection[]
}

/** The most found groups that are listed. More would hide the hosts below them, and another word tells them apart. */
const FOUND_FOLDERS_MAX = 8

export function libraryOf(
  hosts: readonly Host[],
  groups: readonly Group[],
  tags: readonly Tag[],
  targetOf: Library['targetOf'],
): Library {
  const [index, tagsById] = [indexGroups(groups), byId(tags)]
  const isStray = ({ vaultId, parentGroupId, tagIds }: Host) =>
    isForeign(vaultId, index.byId, parentGroupId) || tagIds.some((id) => isForeign(vaultId, tagsById, id))
  // The library has no references into another vault, so none of its readers has to check them.
  const settled = hosts.map((host) => {
    if (!isStray(host)) return host
    const { vaultId, parentGroupId, tagIds } = host
    return {
      ...host,
      parentGroupId: isForeign(vaultId, index.byId, parentGroupId) ? null : parentGroupId,
      tagIds: tagIds.filter((id) => !isForeign(vaultId, tagsById, id)),
    }
  })
  const context = { tags: tagsById, groups: index.byId, targetOf }
  return { hosts: settled, groups, tags, index, tagsById, targetOf, context }
}

export function browse(library: Library, input: BrowseInput): BrowseResult {
  const { index } = library
  const flat = input.query.trim() !== '' || input.tagIds.length > 0
  const trail = groupTrail(input.openGroupId, index)
  const currentGroupId = trail.at(-1)?.id ?? null
  const found = flat ? findHosts(library, input) : undefined
  const hosts =
    found?.items ?? sortHosts(hostsDirectlyIn(currentGroupId, library.hosts, index), input.sort, input.lastUsed)
  return {
    flat,
    currentGroupId,
    trail,
    folders: found ? findFolders(library, input, found.score) : foldersIn(currentGroupId, index, hostCounts(library)),
    ...(input.groupByTag ? groupByTag(hosts, library.tags) : { hosts, sections: [] }),
  }
}

/** Computes in advance what the first letter of a search needs. */
export function prepareSearch({ hosts, context }: Library, sort: HostSort, lastUsed: LastUsed): void {
  searchHosts('', inOrder(hosts, sort, lastUsed), context)
}

const hostCounts = oncePerList(({ hosts, index }: Library) => subtreeHostCounts(hosts, index))

/** None if the hosts match better: they would move down for nothing. A tag filter is about hosts only. */
function findFolders(library: Library, { query, tagIds }: BrowseInput, hostScore: number): FolderEntry[] {
  if (query.trim() === '' || tagIds.length > 0) return []
  const { items, score } = searchGroups(query, library.index.byId)
  if (score < hostScore) return []
  return items
    .slice(0, FOUND_FOLDERS_MAX)
    .map((group) => ({ group, hostCount: hostCounts(library).get(group.id) ?? 0 }))
}

/** Best match first, and equal ones in the chosen order. */
function findHosts(library: Library, { query, tagIds, tagMatch, sort, lastUsed }: BrowseInput): Found<Host> {
  const found = searchHosts(query, inOrder(library.hosts, sort, lastUsed), library.context)
  if (tagIds.length === 0) return found
  return { ...found, items: hostsForTagRule(found.items, { tagIds, match: tagMatch }, library.tagsById) }
}
