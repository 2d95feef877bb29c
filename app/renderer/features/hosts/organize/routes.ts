import { useMemo } from 'react'
import type { Group, Host } from '#core-model/hosts/hosts'
import { findIn } from '#core-model/records/vault-records'
import { useHosts } from '../../../state/entities.ts'
import { useHostResolver } from '../../../state/host-resolver.ts'

const NONE: readonly Host[] = []

/** The other hosts that connect through one of these, and could not connect without it. */
export function useHostsThrough(hosts: readonly Host[]): readonly Host[] {
  const { data: library = NONE } = useHosts()
  const { groups, resolve } = useHostResolver()
  return useMemo(() => {
    const byId = new Map(hosts.map((host) => [host.id, host]))
    const leadsThrough = (vaultId: string, chain: readonly string[] | null | undefined) =>
      chain?.some((hop) => findIn(vaultId, byId, hop))
    // Resolving thousands of hosts would delay the dialog.
    if (
      hosts.length === 0 ||
      ![...library, ...groups.values()].some(({ vaultId, config }) => leadsThrough(vaultId, config.hostChain))
    )
      return NONE
    return library.filter((host) => !byId.has(host.id) && leadsThrough(host.vaultId, resolve(host).hostChain.value))
  }, [hosts, library, groups, resolve])
}

/**
 * The jump hosts that these hosts would lose in a group of another vault, because a host connects only through its own
 * vault. A null group is the top level.
 */
export function jumpHostsLeft(
  moving: readonly Host[],
  target: { vaultId: string; group: Group | null },
  library: { hosts: readonly Host[]; groups: readonly Group[] },
): Host[] {
  const groups = new Map(library.groups.map((group) => [group.id, group]))
  const across = moving.filter(({ vaultId }) => vaultId !== target.vaultId)
  const hasNewRoute = chainOf(target.group, groups) !== undefined
  const lost = new Set(
    across.flatMap((host) => (hasNewRoute && !host.config.hostChain ? [] : (chainOf(host, groups) ?? []))),
  )
  for (const { id } of moving) lost.delete(id)
  return library.hosts.filter(({ id, vaultId }) => lost.has(id) && vaultId !== target.vaultId)
}

/** The jump hosts of the record or of the nearest group that has some. */
function chainOf(record: Host | Group | null, groups: ReadonlyMap<string, Group>): readonly string[] | undefined {
  const passed = new Set<string>()
  for (let at: Host | Group | null | undefined = record; at && !passed.has(at.id);) {
    if (at.config.hostChain) return at.config.hostChain
    passed.add(at.id)
    at = findIn(at.vaultId, groups, at.parentGroupId)
  }
  return undefined
}
