import { errorWithText } from '#core-model/error-text'
import { effective } from '#core-model/policy/policy'
import { effectiveBindAddress, isLoopbackAddress } from '#core-model/records/approvals'
import type { PortForwardRule } from '#core-model/records/forwards'
import type { SessionDeps } from '../connect/ports.ts'
import { scopeOf } from '../connect/vaults.ts'

type RuleDeps = Pick<SessionDeps, 'entities' | 'vaults' | 'policy'>

export async function readRule(entities: SessionDeps['entities'], id: string): Promise<PortForwardRule> {
  const rule = await entities.get(id)
  if (rule?.type === 'port_forward_rule') return rule
  throw errorWithText('NOT_FOUND_record', { id })
}

/** A rule in another vault than its host would lead other people's connections through that host. */
export async function assertAllowed(deps: RuleDeps, rule: PortForwardRule): Promise<void> {
  if (!(await deps.entities.find('host', rule.hostId, rule.vaultId))) {
    throw errorWithText('NOT_FOUND_forwardHost', { rule: rule.label, id: rule.hostId, ruleId: rule.id })
  }
  const policy = deps.policy(scopeOf(await deps.vaults(), [rule.vaultId]))
  if (effective(policy, 'forwards.loopbackOnly')?.value !== true || isLoopbackAddress(effectiveBindAddress(rule)))
    return
  throw errorWithText('POLICY_LOCKED_loopback', { ruleId: rule.id })
}
