import type { Group, Host } from '#core-model/hosts/hosts'
import type { BrowseResult } from './browse.ts'

/** Identifies a folder or host in the list, for the cursor. */
export type EntryKey = `${'folder' | 'host'}:${string}`

/** The list shows the folders first, then the hosts. */
export type Entries = Pick<BrowseResult, 'folders' | 'hosts'>

export const entryKey = (entry: Group | Host): EntryKey => `${entry.type === 'group' ? 'folder' : 'host'}:${entry.id}`

/** In list order. */
export const entryKeys = ({ folders, hosts }: Entries): string[] =>
  [...folders.map(({ group }) => group), ...hosts].map(entryKey)

export const entryDomId = (key: EntryKey): string => `hosts-entry-${key.replace(':', '-')}`

export const entryCount = ({ folders, hosts }: Entries): number => folders.length + hosts.length

export function entryAt({ folders, hosts }: Entries, index: number): Group | Host | undefined {
  return folders[index]?.group ?? hosts[index - folders.length]
}

/** -1 for an entry that is not shown. */
export function entryIndex({ folders, hosts }: Entries, key: EntryKey | null): number {
  if (key === null) return -1
  const wanted = key.slice(key.indexOf(':') + 1)
  if (key.startsWith('folder:')) return folders.findIndex(({ group }) => group.id === wanted)
  const at = hosts.findIndex(({ id }) => id === wanted)
  return at < 0 ? -1 : folders.length + at
}

/** How many of the selected hosts the list does not show. */
export const hiddenAmong = ({ hosts }: Entries, selected: readonly Host[]): number =>
  selected.length - hostsWithIds(hosts, new Set(selected.map(({ id }) => id))).length

/** In list order. Stops when all are found. */
export function hostsWithIds(hosts: readonly Host[], ids: ReadonlySet<string>): Host[] {
  const found: Host[] = []
  for (const host of hosts) {
    if (found.length === ids.size) break
    if (ids.has(host.id)) found.push(host)
  }
  return found
}
