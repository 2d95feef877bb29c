import { FLEET_HOSTS_MAX } from '#core-model/hosts/fleet'
import type { Host, Tag, TagRule } from '#core-model/hosts/hosts'
import { hostsForTagRule } from '#core-model/records/tags'
import { byLabel } from '../format/collate.ts'
import { byId } from '../state/entities.ts'

/** The hosts for an action on many: selected individually, or matched by tags when it starts. */
export type FleetTargets = { mode: 'hosts'; hostIds: ReadonlySet<string> } | { mode: 'tags'; rule: TagRule }

export const tickedTargets = (hostIds: readonly string[]): FleetTargets => ({
  mode: 'hosts',
  hostIds: new Set(hostIds),
})

/** The hosts that the targets currently match, sorted by label. */
export function fleetHosts(targets: FleetTargets, hosts: readonly Host[], tags: readonly Tag[]): Host[] {
  const picked =
    targets.mode === 'tags'
      ? hostsForTagRule(hosts, targets.rule, byId(tags))
      : hosts.filter(({ id }) => targets.hostIds.has(id))
  return picked.sort(byLabel)
}

export function fleetHostIds(targets: FleetTargets, hosts: readonly Host[], tags: readonly Tag[]): string[] {
  return fleetHosts(targets, hosts, tags).map(({ id }) => id)
}

export const hasTooMany = (targets: FleetTargets): boolean =>
  targets.mode === 'hosts' && targets.hostIds.size > FLEET_HOSTS_MAX

/** The part of a request that selects its hosts. */
export function fleetRequest(targets: FleetTargets): { hostIds: string[] } | { tagRule: TagRule } {
  return targets.mode === 'tags' ? { tagRule: targets.rule } : { hostIds: [...targets.hostIds] }
}
