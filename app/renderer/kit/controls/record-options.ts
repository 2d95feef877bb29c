import { useMemo } from 'react'
import type { Host } from '#core-model/hosts/hosts'
import { findIn } from '#core-model/records/vault-records'
import { byLabel } from '../../format/collate.ts'
import { byId, useGroups, useVaults } from '../../state/entities.ts'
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

/** Hosts of one name are told apart by their vaults, folders and addresses. */
export function useHostOptions(hosts: readonly Host[] | undefined): Option[] {
  const { data: vaults } = useVaults()
  const { data: groups } = useGroups()
  return useMemo(() => {
    const [vaultsById, groupsById] = [byId(vaults), byId(groups)]
    return toldApart(hosts ?? [], ({ vaultId, parentGroupId, address }) => [
      vaultsById.get(vaultId)?.name,
      findIn(vaultId, groupsById, parentGroupId)?.name,
      address,
    ])
  }, [hosts, vaults, groups])
}

/** Adds only those details in which rows of the same label differ. */
function toldApart<Row extends Named>(rows: readonly Row[], detailsOf: (row: Row) => (string | undefined)[]): Option[] {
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
