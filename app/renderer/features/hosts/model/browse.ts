import { searchHosts } from '#core-model/hosts/host-search'
import type { Group, Host, Tag, TagRule } from '#core-model/hosts/hosts'
import { hostsForTagRule } from '#core-model/records/tags'
import { isForeign } from '#core-model/records/vault-records'
import { byId } from '../../../state/entities.ts'
import {
  type FolderEntry,
  type GroupIndex,
  foldersIn,
  groupTrail,
  hostsDirectlyIn,
  indexGroups,
  subtreeHostCounts,
} from './groups.ts'
import { type HostSort, type LastUsed, rankHosts, sortHosts } from './sorting.ts'
import { type TagSection, groupByTag } from './tags.ts'

/** The records of one vault or of all, with precomputed values so that a search is fast at every letter. */
export interface Library {
  hosts: readonly Host[]
  groups: readonly Group[]
  tags: readonly Tag[]
  index: GroupIndex
  tagsById: ReadonlyMap<string, Tag>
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
  /** A search or tag filter shows the hosts of all folders in one list, without folders. */
  flat: boolean
  currentGroupId: string | null
  trail: Group[]
  folders: FolderEntry[]
  hosts: Host[]
  sections: TagSection[]
}

export function libraryOf(hosts: readonly Host[], groups: readonly Group[], tags: readonly Tag[]): Library {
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
  return { hosts: settled, groups, tags, index, tagsById }
}

export function browse(library: Library, input: BrowseInput): BrowseResult {
  const { index } = library
  const flat = input.query.trim() !== '' || input.tagIds.length > 0
  const trail = groupTrail(input.openGroupId, index)
  const currentGroupId = trail.at(-1)?.id ?? null
  const hosts = flat
    ? findHosts(library, input)
    : sortHosts(hostsDirectlyIn(currentGroupId, library.hosts, index), input.sort, input.lastUsed)
  return {
    flat,
    currentGroupId,
    trail,
    folders: flat ? [] : foldersIn(currentGroupId, index, subtreeHostCounts(library.hosts, index)),
    ...(input.groupByTag ? groupByTag(hosts, library.tags) : { hosts, sections: [] }),
  }
}

/** Computes in advance what the first letter of a search needs. */
export function prepareSearch({ hosts, tagsById }: Library, sort: HostSort, lastUsed: LastUsed): void {
  searchHosts('', rankHosts(hosts, sort, lastUsed).sorted, tagsById)
}

/** In the chosen order; how well a host matches only breaks ties. */
function findHosts(library: Library, { query, tagIds, tagMatch, sort, lastUsed }: BrowseInput): Host[] {
  const { sorted, ranks } = rankHosts(library.hosts, sort, lastUsed)
  const found = searchHosts(query, sorted, library.tagsById, ranks)
  return tagIds.length > 0 ? hostsForTagRule(found, { tagIds, match: tagMatch }, library.tagsById) : found
}
