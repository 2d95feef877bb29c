/*
 * Builds the rows of a host list from the sorted hosts, the typed query and the remembered SFTP
 * paths. The caller passes the result of `searchable` to `pickerRows`, which can then filter on
 * ready lower-case text.
 */
import { useMemo } from 'react'
import type { EntityView } from '#contract/ipc/views/entities'
import type { Settings } from '#core-model/settings/settings'
import { byLabel } from '../../format/collate.ts'
import { hostTarget } from '../../format/host-display.ts'
import { useHosts } from '../../state/entities.ts'

export type PickerHost = EntityView<'host'>

/** A host, or the heading of a group of hosts. */
type PickerRow = PickerHost | 'recent' | 'hosts'

const RECENT_MAX = 5

export function useSortedHosts() {
  const { data, isPending, isSuccess } = useHosts()
  // `toSorted` makes a copy, so the shared host data keeps its order.
  const hosts = useMemo(() => data?.toSorted(byLabel) ?? [], [data])
  return { hosts, isPending, isSuccess }
}

/** Computed once for a list, not for each letter. */
export const searchable = (hosts: PickerHost[]) =>
  hosts.map((host) => ({ host, text: `${host.label} ${hostTarget(host)}`.toLowerCase() }))

export function pickerRows(
  index: ReturnType<typeof searchable>,
  query: string,
  remembered: Settings['lastSftpPaths'],
): PickerRow[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  // Words may match in any order and anywhere in the label or target.
  const shown = index.filter(({ text }) => words.every((word) => text.includes(word))).map(({ host }) => host)
  if (words.length > 0) return section('hosts', shown)
  // These keep the order of the list, not that of use; a sixth such host falls under `hosts`.
  const recent = shown.filter(({ id }) => remembered[id]?.remote).slice(0, RECENT_MAX)
  const others = shown.filter((host) => !recent.includes(host))
  return [...section('recent', recent), ...section('hosts', others)]
}

const section = (heading: PickerRow, hosts: PickerHost[]): PickerRow[] => (hosts.length > 0 ? [heading, ...hosts] : [])
