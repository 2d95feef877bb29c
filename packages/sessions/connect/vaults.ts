import type { Vault } from '#core-model/records/entities'
import { personalVault } from '#core-model/records/personal-vault'
import { type PolicyScope, policyScope } from '#core-model/policy/policy-catalogue'

export function findVault(vaults: readonly Vault[], vaultId: string | null): Vault | undefined {
  return vaults.find(({ id }) => id === vaultId)
}

/** Anything without a vault, such as the hops of a quick connection, belongs to the person. */
export function vaultOrPersonal(vaults: readonly Vault[], vaultId: string | null): Vault | undefined {
  return findVault(vaults, vaultId) ?? personalVault(vaults)
}

export function scopeOf(vaults: readonly Vault[], vaultIds: readonly (string | null)[]): PolicyScope {
  return policyScope(vaultIds.map((id) => findVault(vaults, id)))
}
