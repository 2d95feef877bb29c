import { useMemo } from 'react'
import { groupPathOf, hostKeywords } from '#core-model/hosts/host-search'
import type { Host } from '#core-model/hosts/hosts'
import { findIn } from '#core-model/records/vault-records'
import { byLabel } from '../../format/collate.ts'
import { i18n } from '../../i18n/i18n.ts'
import { byId, useHosts, useVaults } from '../../state/entities.ts'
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
  const { data: all } = useHosts()
  const context = useHostContext()
  return useMemo(() => {
    const vaultsById = byId(vaults)
    const options = toldApart(hosts ?? [], (host) => [
      vaultsById.get(host.vaultId)?.name,
      groupPathOf(host, context.groups),
      context.targetOf(host),
      wayText(host, byId(all)),
    ])
    const hostsById = byId(hosts)
    return options.map((option) => ({ ...option, keywords: hostKeywords(hostsById.get(option.value)!, context) }))
  }, [hosts, all, vaults, context])
}

/**
 * The jump hosts through which a host is reached, if they are not those of its group: behind them, two customers may have
 * the same addresses.
 */
export function wayText({ vaultId, config }: Host, hosts: ReadonlyMap<string, Host>): string | undefined {
  const name = config.hostChain?.map((id) => findIn(vaultId, hosts, id)?.address ?? '?').join(' › ')
  return name && i18n.t('common:via', { name })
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
