/*
 * Works out a title for a host that stays clear when several hosts share a label. Hosts are
 * fetched first; groups and vaults are requested only when there are namesakes to tell apart.
 */
import type { EntityView } from '#contract/ipc/views/entities'
import { groupPathOf } from '#core-model/hosts/host-search'
import { isSharedVault } from '#core-model/records/approvals'
import { toldApart, wayText } from '../kit/controls/record-options.ts'
import { byId, vaultName, vaultsQuery } from '../state/entities.ts'
import { oncePerList } from '../state/once-per-list.ts'
import { entitiesQuery, queryClient } from '../state/queries.ts'

const hostsByLabel = oncePerList((hosts: readonly EntityView<'host'>[]) => Map.groupBy(hosts, ({ label }) => label))

/** The host's label, and what tells it from other hosts of that label, as in pickers. */
export async function hostTitle({ id, label }: { id: string; label: string }): Promise<string> {
  const hosts = await queryClient.ensureQueryData(entitiesQuery('host'))
  const namesakes = hostsByLabel(hosts).get(label) ?? []
  // A unique label needs no addition, so this returns before the other queries.
  if (namesakes.length < 2) return label
  const [groups, vaults] = await Promise.all([
    queryClient.ensureQueryData(entitiesQuery('group')),
    queryClient.ensureQueryData(vaultsQuery),
  ])
  const [groupsById, vaultsById] = [byId(groups), byId(vaults)]
  const vaultOf = (id: string) => {
    const vault = vaultsById.get(id)
    return vault && vaultName(vault.name, isSharedVault(vault))
  }
  // Vault, group path, address and way are offered as distinguishing details; the vault is
  // undefined if its id is unknown.
  const options = toldApart(namesakes, (host) => [
    vaultOf(host.vaultId),
    groupPathOf(host, groupsById),
    host.address,
    wayText(host, byId(hosts)),
  ])
  // The host may be missing among the namesakes, for example if its label has changed; then the
  // plain label is used.
  return options.find(({ value }) => value === id)?.label ?? label
}
