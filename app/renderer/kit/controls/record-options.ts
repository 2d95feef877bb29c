import { useMemo } from 'react'
import { toldApart } from '#core-model/hosts/host-names'
import { hostKeywords } from '#core-model/hosts/host-search'
import type { Host } from '#core-model/hosts/hosts'
import { byLabel } from '../../format/collate.ts'
import { byId, useVaults } from '../../state/entities.ts'
import { inNameOrder, useHostNames } from '../../state/host-names.ts'
import { useHostContext } from '../../state/host-resolver.ts'
import type { Option } from './options.ts'

interface Named {
  id: string
  vaultId: string
  label: string
}

/** Options for a picker of keys, sorted by label. Keys of one name are told apart by their vaults. */
export function useKeyOptions(rows: readonly Named[] | undefined): Option[] {
  const { data: vaults } = useVaults()
  return useMemo(() => {
    const vaultsById = byId(vaults)
    const byKeyLabel = Map.groupBy((rows ?? []).toSorted(byLabel), ({ label }) => label)
    const names = [...byKeyLabel.values()].flatMap((namesakes) => [
      ...toldApart(namesakes, ({ vaultId }) => [vaultsById.get(vaultId)?.name ?? '']),
    ])
    return names.map(([{ id }, label]) => ({ value: id, label }))
  }, [rows, vaults])
}

/** Options for a picker of hosts, sorted by label. The details say where they lead. */
export function useHostOptions(hosts: readonly Host[] | undefined): (Option & { detail: string })[] {
  const nameOf = useHostNames()
  const context = useHostContext()
  return useMemo(
    () =>
      inNameOrder(hosts ?? [], nameOf).map((host) => ({
        value: host.id,
        label: nameOf(host),
        detail: context.targetOf(host),
        keywords: hostKeywords(host, context),
      })),
    [hosts, nameOf, context],
  )
}
