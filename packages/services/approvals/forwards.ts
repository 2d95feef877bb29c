import { canonicalJson } from '#core-model/canonical-json'
import { hostPatternMatches } from '#core-model/hosts/known-hosts'
import type { Group, Host } from '#core-model/hosts/hosts'
import type { ConnectContext } from '#core-model/hosts/resolve-host'
import {
  effectiveBindAddress,
  forwardApprovalNeeded,
  type ForwardTarget,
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

/** What is asked before a rule starts. Null if the person has approved it, or if only they can change it. */
export async function pendingForward(ports: ForwardPorts, rule: PortForwardRule): Promise<FwdApproval | null> {
  const way = await wayOf(ports, rule)
  const asked = forwardApprovalNeeded(rule, way.vault, way.target)
  return asked && !(await isApproved(ports, rule, way)) ? asked : null
}

/**
 * Whether the person has saved or started the rule on this device as it is now. Rules that arrive through a sync, an
 * import or a restore start nothing by themselves.
 */
export async function mayStartByItself(ports: ForwardPorts, rule: PortForwardRule): Promise<boolean> {
  return rule.autoStart === 'none' || isApproved(ports, rule, await wayOf(ports, rule))
}

/** For a rule that the person has been shown, and has saved, started or approved. */
export async function approveForward(
  ports: ForwardPorts,
  rule: PortForwardRule,
  { isExposureSeen = true } = {},
): Promise<void> {
  const way = await wayOf(ports, rule)
  const { now, approved } = await review(ports.meta, rule.id, profileOf(rule, way), way.sources)
  // Whoever lets other machines connect is asked once, also about a rule of their own.
  if (!isExposureSeen) now.profile['exposedAt'] = approved?.profile['exposedAt'] ?? null
  await approve(ports.meta, rule.id, now)
}

async function isApproved({ meta }: ForwardPorts, rule: PortForwardRule, way: Way): Promise<boolean> {
  const reviewed = await review(meta, rule.id, profileOf(rule, way), way.sources)
  if (!reviewed.approved) return false
  const changed = changedFields(reviewed)
  if (changed.length === 0) return true
  if (reviewed.foreign || (changed.includes('exposedAt') && exposedAt(rule) !== null)) return false
  await approve(meta, rule.id, reviewed.now)
  return true
}

/** Where a rule leads. */
interface Way {
  vault: Vault | undefined
  target: ForwardTarget | undefined
  /** The machines that are logged in to. Empty if the route is incomplete: the connect will report the reason. */
  legs: ConnectContext['hops']
  sources: Entity[]
}

async function wayOf(ports: ForwardPorts, rule: PortForwardRule): Promise<Way> {
  const { entities } = ports
  const vaults = await ports.vaults()
  const vault = vaults.find(({ id }) => id === rule.vaultId)
  const host = await entities.find('host', rule.hostId, rule.vaultId)
  if (!host) return { vault, target: undefined, legs: [], sources: [rule] }
  const context = await ports.connectContext(host.id).catch(() => undefined)
  const legs = context ? [...context.hops, { host, resolved: context.resolved }] : []
  const sources: Entity[] = [rule, host]
  for (const leg of legs) sources.push(leg.host, ...(await groupsAbove(entities, leg.host)))
  // Who can change nothing but their own rules may trust a key on any of their devices.
  if (!forwardApprovalNeeded(rule, vault)) return { vault, target: undefined, legs, sources }

  const { label, address, vaultId } = host
  const port = context ? (context.resolved.sshPort.value ?? DEFAULT_SSH_PORT) : null
  const vaultIds = new Set([vaultId, personalVault(vaults)?.id ?? vaultId])
  const known = (await Promise.all([...vaultIds].map((id) => entities.list('known_host', id)))).flat()
  const matching = await filterInSlices(known, ({ hostPattern }) =>
    hostPatternMatches(hostPattern, address, port ?? DEFAULT_SSH_PORT),
  )
  const hostKeys = [...new Set(matching.map(({ fingerprintSha256 }) => fingerprintSha256))].sort()
  return { vault, target: { label, address, port, hostKeys }, legs, sources: [...sources, ...matching] }
}

/** The groups from which a host inherits, nearest first. */
export async function groupsAbove(
  entities: Pick<EntityService, 'find'>,
  { parentGroupId, vaultId }: Host,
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

function profileOf(rule: PortForwardRule, { target, legs }: Way): Profile {
  return {
    rule: canonicalJson({ ...contentOf(rule), updatedAt: undefined }),
    exposedAt: exposedAt(rule),
    route: legs.map(({ host: { address }, resolved: { sshPort, proxy } }) =>
      JSON.stringify([address, sshPort.value, proxy.value?.host, proxy.value?.port]),
    ),
    hostKeys: target?.hostKeys ?? null,
  }
}

function exposedAt(rule: PortForwardRule): string | null {
  const address = effectiveBindAddress(rule)
  return isLoopbackAddress(address) ? null : address
}
