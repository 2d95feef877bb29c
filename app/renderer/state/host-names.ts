import { useQuery } from '@tanstack/react-query'
import { useCallback } from 'react'
import type { EntityView } from '#contract/ipc/views/entities'
import { type HostNames, hostNames } from '#core-model/hosts/host-names'
import type { Vault } from '#core-model/records/entities'
import { byLabel, byName } from '../format/collate.ts'
import { byId, useGroups, useHosts, useIdentities, vaultsQuery } from './entities.ts'
import { entitiesQuery, queryClient } from './queries.ts'

const HOSTS = entitiesQuery('host')
const GROUPS = entitiesQuery('group')
const IDENTITIES = entitiesQuery('identity')

/** What hosts are called among others, for every list, title, result and question. */
export function useHostNames(): HostNames {
  return namesFrom([useHosts().data, useGroups().data, useIdentities().data, useQuery(vaultsQuery).data])
}

/** Sorted by label, and namesakes by what tells them apart. */
export function inNameOrder<Row extends { id: string; label: string }>(rows: readonly Row[], nameOf: HostNames): Row[] {
  const named = rows.map((row) => ({ row, label: row.label, name: nameOf(row) }))
  return named.sort((a, b) => byLabel(a, b) || byName(a, b)).map(({ row }) => row)
}

/** Names the hosts of records that have kept only the label, as long as it is theirs. */
export function useNamedHosts() {
  const nameOf = useHostNames()
  return useCallback(
    <Row extends { hostId: string | null; hostLabel: string }>(rows: Row[]): Row[] =>
      rows.map((row) => ({ ...row, hostLabel: nameOf({ id: row.hostId, label: row.hostLabel }) })),
    [nameOf],
  )
}

/** For a text that is made once. Only the label until the lists are loaded. */
export const hostName: HostNames = (host) =>
  namesFrom([
    queryClient.getQueryData(HOSTS.queryKey),
    queryClient.getQueryData(GROUPS.queryKey),
    queryClient.getQueryData(IDENTITIES.queryKey),
    queryClient.getQueryData(vaultsQuery.queryKey),
  ])(host)

/** Never fails: names are then made from the other lists. */
export async function loadHostNames(): Promise<void> {
  await Promise.allSettled([
    queryClient.ensureQueryData(HOSTS),
    queryClient.ensureQueryData(GROUPS),
    queryClient.ensureQueryData(IDENTITIES),
    queryClient.ensureQueryData(vaultsQuery),
  ])
}

type Lists = [
  hosts: EntityView<'host'>[] | undefined,
  groups: EntityView<'group'>[] | undefined,
  identities: EntityView<'identity'>[] | undefined,
  vaults: Vault[] | undefined,
]

let last: { lists: Lists; names: HostNames } | undefined

function namesFrom(lists: Lists): HostNames {
  if (last?.lists.every((list, at) => list === lists[at])) return last.names
  const [hosts, groups, identities, vaults = []] = lists
  const names = hostNames({ hosts: byId(hosts), groups: byId(groups), identities: byId(identities), vaults })
  last = { lists, names }
  return names
}
