import { useMemo } from 'react'
import type { Host } from '#core-model/hosts/hosts'
import { useHosts } from '../../../state/entities.ts'
import { useHostResolver } from '../../../state/host-resolver.ts'

const NONE: readonly Host[] = []

/** The other hosts that connect through one of these, and could not connect without it. */
export function useHostsThrough(hosts: readonly Host[]): readonly Host[] {
  const { data: library = NONE } = useHosts()
  const { groups, resolve } = useHostResolver()
  return useMemo(() => {
    const ids = new Set(hosts.map(({ id }) => id))
    const leadsThrough = (chain: readonly string[] | null | undefined) => chain?.some((hop) => ids.has(hop))
    // Resolving thousands of hosts would delay the dialog.
    if (ids.size === 0 || ![...library, ...groups.values()].some(({ config }) => leadsThrough(config.hostChain)))
      return NONE
    return library.filter((host) => !ids.has(host.id) && leadsThrough(resolve(host).hostChain.value))
  }, [hosts, library, groups, resolve])
}
