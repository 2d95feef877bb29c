/*
 * Answers what a vault's policy and the person's rights allow. The policy questions look up the
 * effective value of one key for the vault, and a key without a value does not restrict. Changes
 * to records go through one shared check, which either throws its reason or becomes a yes or no.
 */
import { errorWithText } from '#core-model/error-text'
import type { VelmarchError } from '#core-model/errors'
import type { Vault } from '#core-model/records/entities'
import { effective, type EffectivePolicy } from '#core-model/policy/policy'
import type { PolicyBlock } from '#core-model/policy/policy-block'
import { policyScope } from '#core-model/policy/policy-catalogue'
import { type Change, refusalOf } from '#core-model/records/rights'
import type { StoredRecord } from '#store/types'
import type { ServiceContext } from '../context.ts'

type Context = Pick<ServiceContext, 'policy'>

/**
 * The policy for the data of a vault. Like all functions below, it throws if the team's policy cannot be determined.
 */
export function policyOfVault(context: Context, vault: Vault | undefined): EffectivePolicy {
  return context.policy(policyScope([vault]))
}

export function keepsItemsInTeam(context: Context, vault: Vault): boolean {
  // A vault without a team returns false before the policy is looked up, so it cannot fail on an
  // undetermined one.
  return vault.teamId !== null && effective(policyOfVault(context, vault), 'items.copyOut')?.value === 'sameTeamOnly'
}

/** Throws with the reason if the person may not change the record in this way. */
export function assertMay(
  context: Context,
  change: Change,
  record: Pick<StoredRecord, 'type'> & Partial<Pick<StoredRecord, 'localOnly'>>,
  vault: Vault,
): void {
  const refusal = refusalIn(context, change, record, vault)
  if (refusal) throw errorWithText(refusal, { vaultId: vault.id, vault: vault.name })
}

/**
 * For callers that want to choose a vault or hide an action. It still throws if the policy is
 * needed and cannot be determined.
 */
export const mayAdd = (context: Context, record: Pick<StoredRecord, 'type'>, vault: Vault): boolean =>
  refusalIn(context, 'add', record, vault) === undefined

function refusalIn(context: Context, change: Change, record: Parameters<typeof refusalOf>[1], vault: Vault) {
  // Passed as a function, so the policy is looked up only if `refusalOf` asks for it. Only an
  // explicit false forbids adding hosts.
  const mayAddHosts = () => effective(policyOfVault(context, vault), 'hosts.membersMayAdd')?.value !== false
  return refusalOf(change, record, vault, mayAddHosts)
}

export function blocksPlaintext(context: Context, vault: Vault | undefined): boolean {
  return effective(policyOfVault(context, vault), 'export.plaintext')?.value === 'blocked'
}

/** Says which team forbids it, if that is known. */
export function policyRefusal(
  what: 'copyOut' | 'keysOnly' | 'plaintext' | 'privateKeys',
  block?: Pick<PolicyBlock, 'teamId' | 'teamName' | 'key'> | null,
): VelmarchError {
  // Without a block, or with one that has no team name, the general refusal is used in place of
  // the one specific to `what`.
  const { teamName: team, key, teamId } = block ?? {}
  return team
    ? errorWithText(`POLICY_LOCKED_${what}`, { team, key, teamId })
    : errorWithText('POLICY_LOCKED_team', { key, teamId })
}
