import { canonicalJson } from '#core-model/canonical-json'
import { internalError } from '#core-model/errors'
import { hostPatternMatches } from '#core-model/hosts/known-hosts'
import type { Group, Host } from '#core-model/hosts/hosts'
import type { ConnectContext } from '#core-model/hosts/resolve-host'
import {
  effectiveBindAddress,
  forwardApprovalNeeded,
  type FwdApproval,
  isLoopbackAddress,
} from '#core-model/records/approvals'
import type { Entity, Vault } from '#core-model/records/entities'
import type { PortForwardRule } from '#core-model/records/forwards'
import { personalVault } from '#core-model/records/personal-vault'
import { contentOf } from '#core-model/records/stamps'
import { filterInSlices } from '#store/time-slice'
import type { EntityService } from '../context.ts'
import { approve, changedFields, type DeviceMeta, type Profile, review } from './approvals.ts'

const DEFAULT_SSH_PORT = 22

export interface ForwardPorts {
  entities: Pick<EntityService, 'find' | 'list'>
  meta: DeviceMeta
  vaults(): Promise<Vault[]>
  connectContext(hostId: string): Promise<ConnectContext>
}

/** A rule with everything that decides what it does. */
interface Subject {
  /** What a person is shown. Null if only they can change the rule, and only this computer can connect to it. */
  asked: FwdApproval | null
  profile: Profile
  /** The records that the profile is built from. */
  sources: Entity[]
}

/** What is asked before a rule starts. Null if it needs no approval, or has it. */
export async function pendingForward(ports: ForwardPorts, rule: PortForwardRule): Promise<FwdApproval | null> {
  const subject = await forwardSubject(ports, rule)
  return subject.asked && !(await isApproved(ports, rule, subject)) ? subject.asked : null
}

/**
 * Whether the person has saved or started the rule as it is now: on this device, or on any of theirs if only they can
 * change it. What an import or a restore has brought here starts nothing by itself.
 */
export async function mayStartByItself(ports: ForwardPorts, rule: PortForwardRule): Promise<boolean> {
  return rule.autoStart === 'none' || isApproved(ports, rule, await forwardSubject(ports, rule))
}

/** `key` is that of what the person was shown. */
export async function approveShown(ports: ForwardPorts, rule: PortForwardRule, key: string): Promise<void> {
  const subject = await forwardSubject(ports, rule)
  if (!subject.asked || (await isApproved(ports, rule, subject))) return
  if (subject.asked.key !== key) {
    const message = 'This port forwarding rule changed after it was shown. Review it again.'
    throw internalError('FWD_RULE_CHANGED', message, { id: rule.id })
  }
  await approve(ports.meta, rule.id, (await review(ports.meta, rule.id, subject.profile, subject.sources)).now)
}

/** For a rule that the person has saved or started. */
export async function approveForward(
  ports: ForwardPorts,
  rule: PortForwardRule,
  { isExposureSeen = true } = {},
): Promise<void> {
  const { profile, sources } = await forwardSubject(ports, rule)
  const { now, approved } = await review(ports.meta, rule.id, profile, sources)
  // Whoever lets other machines connect is asked once, even about a rule of their own.
  if (!isExposureSeen) now.profile['exposedAt'] = approved?.profile['exposedAt'] ?? null
  await approve(ports.meta, rule.id, now)
}

async function isApproved({ meta }: ForwardPorts, rule: PortForwardRule, subject: Subject): Promise<boolean> {
  const isOwn = subject.asked === null
  const reviewed = await review(meta, rule.id, subject.profile, subject.sources, isOwn)
  if (!reviewed.approved) return isOwn && !reviewed.foreign
  const changed = changedFields(reviewed)
  if (changed.length === 0) return true
  if (reviewed.foreign || (changed.includes('exposedAt') && subject.profile['exposedAt'] !== null)) return false
  await approve(meta, rule.id, reviewed.now)
  return true
}

export async function forwardSubject(ports: ForwardPorts, rule: PortForwardRule): Promise<Subject> {
  const { entities } = ports
  const vaults = await ports.vaults()
  const vault = vaults.find(({ id }) => id === rule.vaultId)
  const host = await entities.find('host', rule.hostId, rule.vaultId)
  // If there is no context, the connect will report the reason.
  const context = host && (await ports.connectContext(host.id).catch(() => undefined))
  const legs = host && context ? [...context.hops, { host, resolved: context.resolved }] : []
  const sources: Entity[] = [rule]
  for (const leg of legs) sources.push(leg.host, ...(await groupsAbove(entities, leg.host)))

  const bindAddress = effectiveBindAddress(rule)
  const profile: Profile = {
    rule: canonicalJson({ ...contentOf(rule), vaultId: undefined, updatedAt: undefined }),
    exposedAt: isLoopbackAddress(bindAddress) ? null : bindAddress,
    route: legs.map(({ host: { address }, resolved: { sshPort, proxy } }) =>
      JSON.stringify([address, sshPort.value, proxy.value?.host, proxy.value?.port]),
    ),
    hostKeys: null,
  }
  const asked = forwardApprovalNeeded(rule, vault)
  // Whoever is asked nothing may trust a key on any of their devices.
  if (!host || !asked) return { asked, profile, sources }

  const port = context ? (context.resolved.sshPort.value ?? DEFAULT_SSH_PORT) : null
  const vaultIds = new Set([host.vaultId, personalVault(vaults)?.id ?? host.vaultId])
  const known = (await Promise.all([...vaultIds].map((id) => entities.list('known_host', id)))).flat()
  const trusted = await filterInSlices(known, ({ hostPattern }) =>
    hostPatternMatches(hostPattern, host.address, port ?? DEFAULT_SSH_PORT),
  )
  const hostKeys = [...new Set(trusted.map(({ fingerprintSha256 }) => fingerprintSha256))].sort()
  const target = { label: host.label, address: host.address, port, hostKeys }
  return {
    asked: forwardApprovalNeeded(rule, vault, target),
    profile: { ...profile, hostKeys },
    sources: [...sources, ...trusted],
  }
}

/** The groups from which a host or group inherits, nearest first. */
export async function groupsAbove(
  entities: Pick<EntityService, 'find'>,
  { parentGroupId, vaultId }: Host | Group,
): Promise<Group[]> {
  const groups = new Map<string, Group>()
  for (let id = parentGroupId; id !== null && !groups.has(id);) {
    const group = await entities.find('group', id, vaultId)
    if (!group) break
    groups.set(id, group)
    id = group.parentGroupId
  }
  return [...groups.values()]
}
