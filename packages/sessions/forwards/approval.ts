import {
  autoStartMetaKey,
  effectiveBindAddress,
  FORWARD_APPROVALS_META,
  forwardApprovalKey,
  forwardApprovalNeeded,
  type ForwardTarget,
  type FwdApproval,
  isLoopbackAddress,
} from '#core-model/records/approvals'
import { VelmarchError } from '#core-model/errors'
import type { Entity } from '#core-model/records/entities'
import type { PortForwardRule } from '#core-model/records/forwards'
import { hostPatternMatches } from '#core-model/hosts/known-hosts'
import { personalVault } from '#core-model/records/personal-vault'
import { effective } from '#core-model/policy/policy'
import { TaskQueue } from '#core-model/task-queue'
import { changeRecord, readRecord, type SessionDeps, withoutDeleted } from '../connect/ports.ts'
import { DEFAULT_SSH_PORT } from '../connect/spec.ts'
import { findVault, scopeOf } from '../connect/vaults.ts'

type ApprovalDeps = Pick<SessionDeps, 'entities' | 'meta' | 'connectContext' | 'vaults' | 'policy'>

// Decides whether a rule may start: by the team's policy, and by the person's approval on this device.

export async function readRule(entities: SessionDeps['entities'], id: string): Promise<PortForwardRule> {
  const rule = await entities.get(id)
  if (rule?.type === 'port_forward_rule') return rule
  throw new VelmarchError('NOT_FOUND', `Port forwarding rule ${id} not found`, { id })
}

/** A rule in another vault than its host would lead other people's connections through that host. */
export async function assertAllowed(deps: ApprovalDeps, rule: PortForwardRule): Promise<void> {
  if (!(await hostOf(deps, rule))) {
    const message = `The host of the port forwarding rule "${rule.label}" is missing in its vault. Choose another host.`
    throw new VelmarchError('NOT_FOUND', message, { id: rule.hostId, ruleId: rule.id })
  }
  const policy = deps.policy(scopeOf(await deps.vaults(), [rule.vaultId]))
  if (effective(policy, 'forwards.loopbackOnly')?.value !== true || isLoopbackAddress(effectiveBindAddress(rule)))
    return
  const message = 'A team policy lets this forward listen on this computer only (127.0.0.1)'
  throw new VelmarchError('POLICY_LOCKED', message, { ruleId: rule.id })
}

/** Null if the rule needs no approval, or if its current version is approved. */
export async function pendingApproval(deps: ApprovalDeps, rule: PortForwardRule): Promise<FwdApproval | null> {
  const vault = findVault(await deps.vaults(), rule.vaultId)
  if (!forwardApprovalNeeded(rule, vault)) return null
  const approval = forwardApprovalNeeded(rule, vault, await targetOf(deps, rule))
  return (await readRecord(deps.meta, FORWARD_APPROVALS_META))[rule.id] === approval?.key ? null : approval
}

export async function approve(deps: ApprovalDeps, rule: PortForwardRule, key: string): Promise<void> {
  const pending = await pendingApproval(deps, rule)
  if (!pending) return
  if (pending.key !== key) {
    const message = 'This port forwarding rule changed after it was shown. Review it again.'
    throw new VelmarchError('FWD_RULE_CHANGED', message, { id: rule.id })
  }
  await changeRecord(deps.meta, FORWARD_APPROVALS_META, async (approvals) => ({
    ...(await withoutDeleted(deps.entities, approvals)),
    [rule.id]: key,
  }))
}

/**
 * Remembers that the person has saved or started the rule on this device, unlike rules that arrive through a restore or
 * sync.
 */
export async function allowAutoStart(deps: AutoStartDeps, rule: PortForwardRule): Promise<void> {
  if (rule.autoStart !== 'none') await deps.meta.set(autoStartMetaKey(rule.id), await autoStartKey(deps, rule))
}

/** For a rule without a pending approval. If it needed one, the person has approved it. */
export async function mayStartUnattended(deps: ApprovalDeps, rule: PortForwardRule): Promise<boolean> {
  if (rule.autoStart === 'none' || forwardApprovalNeeded(rule, findVault(await deps.vaults(), rule.vaultId)))
    return true
  return (await deps.meta.get(autoStartMetaKey(rule.id))) === (await autoStartKey(deps, rule))
}

type AutoStartDeps = Pick<SessionDeps, 'entities' | 'meta' | 'connectContext'>

/** Includes the route to the host, which a restore may change without changing the rule. */
async function autoStartKey(deps: AutoStartDeps, rule: PortForwardRule): Promise<string> {
  const host = await hostOf(deps, rule)
  // If there is no context, the connect will report the reason.
  const context = await deps.connectContext(rule.hostId).catch(() => undefined)
  const legs = host && context ? [...context.hops, { host, resolved: context.resolved }] : []
  const way = legs.map(({ host: { address }, resolved: { sshPort, proxy } }) => [
    address,
    sshPort.value,
    proxy.value?.host,
    proxy.value?.port,
  ])
  return `${forwardApprovalKey(rule)}@${JSON.stringify(way)}`
}

/** One at a time: between an edit and its approval, the next one would find the rules not approved. */
const edits = new TaskQueue()

/** For a rule that the person saves. Returns what was saved. */
export function allowingAutoStart<Saved extends Entity>(
  deps: AutoStartDeps,
  save: () => Promise<Saved>,
): Promise<Saved> {
  return edits.run(async () => {
    const saved = await save()
    if (saved.type === 'port_forward_rule') await allowAutoStart(deps, saved)
    return saved
  })
}

/**
 * Rules that the person moves, or whose route they edit or trust, need no new approval if they needed none before.
 * `newIdsOf` returns the new ids of rules that got one. Without `editsRoutes`, a rule whose route has changed was changed
 * by somebody else meanwhile.
 */
export function keepingApprovals<Result>(
  deps: ApprovalDeps,
  isAffected: (rule: PortForwardRule) => boolean,
  edit: () => Promise<Result>,
  { newIdsOf, editsRoutes = true }: KeepingOptions<Result> = {},
): Promise<Result> {
  return edits.run(async () => {
    const allowed: { rule: PortForwardRule; key: string }[] = []
    for (const rule of (await deps.entities.listAll('port_forward_rule')).filter(isAffected))
      if (!(await pendingApproval(deps, rule)) && (await mayStartUnattended(deps, rule)))
        allowed.push({ rule, key: await autoStartKey(deps, rule) })
    const result = await edit()
    const newIds = newIdsOf?.(result)
    for (const { rule: before, key } of allowed) {
      const newId = newIds?.get(before.id)
      const rule = await deps.entities.get(newId ?? before.id)
      if (rule?.type !== 'port_forward_rule') continue
      // A sync has changed it meanwhile.
      if (!newId && rule.updatedAt !== before.updatedAt) continue
      if (!editsRoutes && (await autoStartKey(deps, rule)) !== key) continue
      const pending = await pendingApproval(deps, rule)
      if (pending) await approve(deps, rule, pending.key)
      await allowAutoStart(deps, rule)
    }
    return result
  })
}

interface KeepingOptions<Result> {
  newIdsOf?: (result: Result) => ReadonlyMap<string, string>
  editsRoutes?: boolean
}

function hostOf({ entities }: Pick<SessionDeps, 'entities'>, { hostId, vaultId }: PortForwardRule) {
  return entities.find('host', hostId, vaultId)
}

async function targetOf(deps: ApprovalDeps, rule: PortForwardRule): Promise<ForwardTarget | undefined> {
  const host = await hostOf(deps, rule)
  if (!host) return undefined
  const { label, address } = host
  // If there is no context, the connect will report the reason.
  const port = await deps.connectContext(host.id).then(
    ({ resolved }) => resolved.sshPort.value ?? DEFAULT_SSH_PORT,
    () => null,
  )
  const vaultIds = new Set([host.vaultId, personalVault(await deps.vaults())?.id ?? host.vaultId])
  const known = await Promise.all([...vaultIds].map((id) => deps.entities.list('known_host', id)))
  const hostKeys = known
    .flat()
    .filter(({ hostPattern }) => hostPatternMatches(hostPattern, address, port ?? DEFAULT_SSH_PORT))
    .map(({ fingerprintSha256 }) => fingerprintSha256)
  return { label, address, port, hostKeys: [...new Set(hostKeys)].sort() }
}
