import { useMemo } from 'react'
import { hostKeywords } from '#core-model/hosts/host-search'
import type { Host } from '#core-model/hosts/hosts'
import { findIn } from '#core-model/records/vault-records'
import { byLabel } from '../../format/collate.ts'
import { byId, useVaults } from '../../state/entities.ts'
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
    return toldApart(rows ?? [], ({ vaultId }) => [vaultsById.get(vaultId)?.name])
  }, [rows, vaults])
}

/** Hosts of one name are told apart by their vaults, folders and where they lead. */
export function useHostOptions(hosts: readonly Host[] | undefined): Option[] {
  const { data: vaults } = useVaults()
  const context = useHostContext()
  return useMemo(() => {
    const vaultsById = byId(vaults)
    const options = toldApart(hosts ?? [], (host) => [
      vaultsById.get(host.vaultId)?.name,
      findIn(host.vaultId, context.groups, host.parentGroupId)?.name,
      context.targetOf(host),
    ])
    const hostsById = byId(hosts)
    return options.map((option) => ({ ...option, keywords: hostKeywords(hostsById.get(option.value)!, context) }))
  }, [hosts, vaults, context])
}

/** Adds only those details in which rows of the same label differ. */
export function toldApart<Row extends Named>(
  rows: readonly Row[],
  detailsOf: (row: Row) => (string | undefined)[],
): Option[] {
  const options = [...Map.groupBy(rows, ({ label }) => label).values()].flatMap((namesakes) => {
    const details = namesakes.map(detailsOf)
    const differs = (at: number) => details.some((own) => own[at] !== details[0]?.[at])
    return namesakes.map(({ id, label }, index) => {
      const distinct = details[index]?.filter((detail, at) => detail && differs(at)) ?? []
      return { value: id, label: [label, ...distinct].join(' · ') }
    })
  })
  return options.sort(byLabel)
}
