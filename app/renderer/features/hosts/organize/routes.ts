import { useMemo } from 'react'
import type { Host } from '#core-model/hosts/hosts'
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
