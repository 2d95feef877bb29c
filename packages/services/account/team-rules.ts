import type { EntityInput } from '#contract/ipc/views/entities'
import type { Vault } from '#core-model/records/entities'
import { SECRET_PLACEHOLDER, secretFieldsOf, secretIn } from '#core-model/records/entity-secrets'
import { type PolicyBlock, teamValue } from '#core-model/policy/policy-block'
import type { DevicePolicies, PolicyKey, PolicyValue } from '#core-model/policy/policy-catalogue'
import type { VelmarchApp } from '../app.ts'
import { policyRefusal } from '../vaults/vault-policy.ts'

export type TeamOfVault = (vaultId: string) => string | null

export function teamOfVault(vaults: readonly Vault[]): TeamOfVault {
  return (vaultId) => vaults.find(({ id }) => id === vaultId)?.teamId ?? null
}

function copyOutBlock(policies: DevicePolicies, teamOf: TeamOfVault, vaultIds: string[], targetVaultId: string) {
  const leaving = vaultIds.map(teamOf).filter((team) => team !== teamOf(targetVaultId))
  return firstBlock(policies, leaving, 'items.copyOut', 'sameTeamOnly')
}

export function plaintextExportBlock(policies: DevicePolicies, teamOf: TeamOfVault, vaultIds: string[]) {
  return firstBlock(policies, vaultIds.map(teamOf), 'export.plaintext', 'blocked')
}

function keysOnlyBlock(policies: DevicePolicies, teamOf: TeamOfVault, vaultId: string) {
  return firstBlock(policies, [teamOf(vaultId)], 'hosts.keysOnly', true)
}

/** Called before moving or copying. Only copies between a team and the outside need an account. */
export async function checkCopyOut(app: VelmarchApp, ids: readonly string[], targetVaultId: string): Promise<void> {
  const teamOf = teamOfVault(await app.vaults.list())
  const sources = new Set<string>()
  for (const id of ids) {
    const record = await app.entities.get(id)
    if (record) sources.add(record.vaultId)
  }
  if ([...sources].map(teamOf).every((team) => team === null || team === teamOf(targetVaultId))) return
  const block = copyOutBlock(await app.account.devicePolicies(), teamOf, [...sources], targetVaultId)
  if (block) throw policyRefusal('copyOut', block)
}

/** Called before saving, with the record as it was sent: only a password that was just typed counts. */
export async function checkKeysOnly(app: VelmarchApp, sent: EntityInput): Promise<void> {
  const logins = secretFieldsOf(sent.type).filter(({ isLogin }) => isLogin)
  const typed = logins.map((secret) => secretIn(sent, secret)).filter((text) => text && text !== SECRET_PLACEHOLDER)
  if (typed.length === 0) return
  const teamOf = teamOfVault(await app.vaults.list())
  if (teamOf(sent.vaultId) === null) return
  const block = keysOnlyBlock(await app.account.devicePolicies(), teamOf, sent.vaultId)
  if (block) throw policyRefusal('keysOnly', block)
}

/**
 * Throws if a team forbids exporting one of these vaults, or any vault if none are given. The error names the team,
 * while the export service itself would only skip the vault.
 */
export async function refusePlaintextExport(app: VelmarchApp, vaultIds: string[] | undefined): Promise<void> {
  const vaults = await app.vaults.list()
  const block = plaintextExportBlock(app.policy.current(), teamOfVault(vaults), vaultIds ?? vaults.map(({ id }) => id))
  if (block) throw policyRefusal('plaintext', block)
}

/** For recordings of a team's sessions on this device, whose vault may have been deleted since. */
export function refuseTeamExport({ policy }: Pick<VelmarchApp, 'policy'>, teamId: string): void {
  const block = firstBlock(policy.current(), [teamId], 'export.plaintext', 'blocked')
  if (block) throw policyRefusal('plaintext', block)
}

function firstBlock(
  policies: DevicePolicies,
  teams: (string | null)[],
  key: PolicyKey,
  blocking: PolicyValue,
): PolicyBlock | undefined {
  for (const teamId of new Set(teams)) {
    const found = teamId === null ? undefined : teamValue(policies, teamId, key)
    if (found?.value === blocking) return found.block
  }
  return undefined
}
