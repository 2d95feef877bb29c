import type { Vault } from '#core-model/entities'
import { effectiveFor } from '#core-model/policy'
import type { AppliedPolicyMode, DevicePolicies, PolicyKey, PolicyValue } from '#core-model/policy-catalogue'

/** The team that stands in the way. */
export interface PolicyBlock {
  teamId: string
  teamName: string | null
  key: PolicyKey
  mode?: AppliedPolicyMode
  reason?: string
  /** Its policy cannot be read on this device, which counts as a refusal. There is then no mode and no reason. */
  unavailable?: true
}

type VaultId = string | null | undefined

/** Each question answers with a block, or with nothing when no team objects. */
export function policyQuestions(
  policies: DevicePolicies,
  vaults: readonly Pick<Vault, 'id' | 'teamId' | 'permission'>[],
  teams: readonly { id: string; name: string | null }[],
) {
  const teamOf = (vaultId: VaultId) => vaults.find(({ id }) => id === vaultId)?.teamId

  /** The vault's team sets the key to the forbidding value or, where none is named, at all. */
  function blockOf(vaultId: VaultId, key: PolicyKey, forbidding?: PolicyValue): PolicyBlock | undefined {
    const teamId = teamOf(vaultId)
    if (!teamId) return undefined
    if (policies.unavailable?.includes(teamId))
      return { teamId, teamName: teams.find(({ id }) => id === teamId)?.name ?? null, key, unavailable: true }
    const entry = effectiveFor(policies, { teams: [teamId], personal: false })[key]
    const source = entry?.locked ?? entry?.default
    if (!source || (forbidding !== undefined && source.value !== forbidding)) return undefined
    const teamName = policies.teams.find((team) => team.teamId === teamId)?.teamName ?? null
    return { teamId, teamName, key, mode: entry?.locked ? 'locked' : 'default', reason: source.reason }
  }

  const keyStaysInTeam = (vaultId: VaultId) => blockOf(vaultId, 'items.copyOut', 'sameTeamOnly')
  const copyOut = (sourceVaultIds: readonly string[], targetVaultId: VaultId) =>
    firstBlock(sourceVaultIds, (id) => (teamOf(id) === teamOf(targetVaultId) ? undefined : keyStaysInTeam(id)))

  return {
    keyStaysInTeam,
    copyOut,
    /** There are other vaults to write to, and none of them may take the items. */
    copyOutNowhere: (sourceVaultIds: readonly string[]) => {
      const blocks = vaults
        .filter(({ id, permission }) => permission !== 'view' && !sourceVaultIds.includes(id))
        .map(({ id }) => copyOut(sourceVaultIds, id))
      return blocks.includes(undefined) ? undefined : blocks[0]
    },
    plaintextExport: (vaultIds: readonly string[]) =>
      firstBlock(vaultIds, (id) => blockOf(id, 'export.plaintext', 'blocked')),
    keysOnly: (vaultId: VaultId) => blockOf(vaultId, 'hosts.keysOnly', true),
    override: (vaultId: VaultId, key: PolicyKey) => blockOf(vaultId, key),
  }
}

function firstBlock(vaultIds: readonly string[], ask: (vaultId: string) => PolicyBlock | undefined) {
  return new Set(vaultIds).values().map(ask).find(Boolean)
}
