import type { Vault } from '#core-model/records/entities'
import { effective, type EffectivePolicy } from '#core-model/policy/policy'
import { policyScope } from '#core-model/policy/policy-catalogue'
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

export function blocksPlaintext(context: Context, vault: Vault | undefined): boolean {
  const entry = policyOfVault(context, vault)['export.plaintext']
  return (entry?.locked ?? entry?.default)?.value === 'blocked'
}
