import type { Vault } from '#core-model/records/entities'
import { type PolicyBlock, teamValue } from '#core-model/policy/policy-block'
import type { DevicePolicies, PolicyKey, PolicyValue } from '#core-model/policy/policy-catalogue'
import { isEditable } from '#core-model/records/rights'

type VaultId = string | null | undefined

/** Each function returns the policy that forbids something, or undefined if it is allowed. */
export function policyQuestions(
  policies: DevicePolicies,
  vaults: readonly Pick<Vault, 'id' | 'teamId' | 'permission'>[],
  teams: readonly { id: string; name: string | null }[],
) {
  const teamOf = (vaultId: VaultId) => vaults.find(({ id }) => id === vaultId)?.teamId

  /** The block if the vault's team sets the policy to the forbidding value or, if none is given, at all. */
  function blockOf(vaultId: VaultId, key: PolicyKey, forbidding?: PolicyValue): PolicyBlock | undefined {
    const teamId = teamOf(vaultId)
    if (!teamId) return undefined
    if (policies.unavailable?.includes(teamId))
      return { teamId, teamName: teams.find(({ id }) => id === teamId)?.name ?? null, key, unavailable: true }
    const found = teamValue(policies, teamId, key)
    return forbidding === undefined || found?.value === forbidding ? found?.block : undefined
  }

  const keyStaysInTeam = (vaultId: VaultId) => blockOf(vaultId, 'items.copyOut', 'sameTeamOnly')
  const copyOut = (sourceVaultIds: readonly string[], targetVaultId: VaultId) =>
    firstBlock(sourceVaultIds, (id) => (teamOf(id) === teamOf(targetVaultId) ? undefined : keyStaysInTeam(id)))

  return {
    keyStaysInTeam,
    copyOut,
    /** Set if there are other writable vaults, but policies forbid copying the items to any of them. */
    copyOutNowhere: (sourceVaultIds: readonly string[]) => {
      const blocks = vaults
        .filter((vault) => isEditable(vault) && !sourceVaultIds.includes(vault.id))
        .map(({ id }) => copyOut(sourceVaultIds, id))
      return blocks.includes(undefined) ? undefined : blocks[0]
    },
    plaintextExport: (vaultIds: readonly string[]) =>
      firstBlock(vaultIds, (id) => blockOf(id, 'export.plaintext', 'blocked')),
    keysOnly: (vaultId: VaultId) => blockOf(vaultId, 'hosts.keysOnly', true),
    override: (vaultId: VaultId, key: PolicyKey) => blockOf(vaultId, key),
    /** The longest time for which a session on a host of this vault may be shared. */
    maxShareHours(vaultId: VaultId): number {
      const teamId = teamOf(vaultId)
      const isKnown = teamId && !policies.unavailable?.includes(teamId)
      return Number((isKnown && teamValue(policies, teamId, 'share.maxHours')?.value) || Infinity)
    },
  }
}

function firstBlock(vaultIds: readonly string[], ask: (vaultId: string) => PolicyBlock | undefined) {
  return new Set(vaultIds).values().map(ask).find(Boolean)
}
