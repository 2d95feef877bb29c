import { errorWithText } from '#core-model/error-text'
import type { VelmarchError } from '#core-model/errors'
import type { Vault } from '#core-model/records/entities'
import { effective, type EffectivePolicy } from '#core-model/policy/policy'
import type { PolicyBlock } from '#core-model/policy/policy-block'
import { policyScope } from '#core-model/policy/policy-catalogue'
import { type Change, refusalOf } from '#core-model/records/rights'
import type { StoredRecord } from '#store/types'
import type { ServiceContext } from './context.ts'

type Context = Pick<ServiceContext, 'policy'>

/**
 * The policy for the data of a vault. Like all functions below, it throws if the team's policy cannot be determined.
 */
export function policyOfVault(context: Context, vault: Vault | undefined): EffectivePolicy {
  return context.policy(policyScope([vault]))
}

export function keepsItemsInTeam(context: Context, vault: Vault): boolean {
  return vault.teamId !== null && effective(policyOfVault(context, vault), 'items.copyOut')?.value === 'sameTeamOnly'
}

/** Throws with the reason if the person may not change the record in this way. */
export function assertMay(
  context: Context,
  change: Change,
  record: Pick<StoredRecord, 'type'> & Partial<Pick<StoredRecord, 'localOnly'>>,
  vault: Vault,
): void {
  const mayAddHosts = () => effective(policyOfVault(context, vault), 'hosts.membersMayAdd')?.value !== false
  const refusal = refusalOf(change, record, vault, mayAddHosts)
  if (refusal) throw errorWithText(refusal, { vaultId: vault.id, vault: vault.name })
}

export function blocksPlaintext(context: Context, vault: Vault | undefined): boolean {
  return effective(policyOfVault(context, vault), 'export.plaintext')?.value === 'blocked'
}

/** Says which team forbids it, if that is known. */
export function policyRefusal(
  what: 'copyOut' | 'keysOnly' | 'plaintext' | 'privateKeys',
  block?: Pick<PolicyBlock, 'teamId' | 'teamName' | 'key'> | null,
): VelmarchError {
  const { teamName: team, key, teamId } = block ?? {}
  return team
    ? errorWithText(`POLICY_LOCKED_${what}`, { team, key, teamId })
    : errorWithText('POLICY_LOCKED_team', { key, teamId })
}
