import type { Group } from '#core-model/hosts/hosts'
import type { Vault } from '#core-model/records/entities'
import { personalVault } from '#core-model/records/personal-vault'
import { isEditable } from '#core-model/records/rights'
import { isViewOnly } from '../../../state/entities.ts'

/** The vault and group of a host or group, or of a new one. */
export interface Place {
  vaultId: string
  parentGroupId: string | null
}

/** The vault for new items outside any group. `shownId` is the vault that the screen is limited to. */
export function defaultVaultId(vaults: readonly Vault[], shownId: string | undefined): string {
  if (shownId !== undefined && !isViewOnly(vaults, shownId)) return shownId
  return (personalVault(vaults) ?? vaults.find(isEditable) ?? vaults[0])?.id ?? ''
}

/** In the group, if it is writable. */
export function newItemPlace(group: Group | undefined, vaults: readonly Vault[], shownId: string | undefined): Place {
  if (group && !isViewOnly(vaults, group.vaultId)) return { vaultId: group.vaultId, parentGroupId: group.id }
  return { vaultId: defaultVaultId(vaults, shownId), parentGroupId: null }
}
