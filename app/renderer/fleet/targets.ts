import { FLEET_HOSTS_MAX } from '#core-model/hosts/fleet'
import type { Host, TagRule } from '#core-model/hosts/hosts'
import { hostsForTagRule } from '#core-model/records/tags'
import { byLabel } from '../format/collate.ts'

/** The hosts of an action on many: ticked one by one, or found by their tags when it starts. */
export type FleetTargets = { mode: 'hosts'; hostIds: ReadonlySet<string> } | { mode: 'tags'; rule: TagRule }

export const tickedTargets = (hostIds: readonly string[]): FleetTargets => ({
  mode: 'hosts',
  hostIds: new Set(hostIds),
})

/** Those of the hosts that the targets pick now, by label. */
export function fleetHosts(targets: FleetTargets, hosts: readonly Host[]): Host[] {
  const picked =
    targets.mode === 'tags' ? hostsForTagRule(hosts, targets.rule) : hosts.filter(({ id }) => targets.hostIds.has(id))
  return picked.sort(byLabel)
}

export function fleetHostIds(targets: FleetTargets, hosts: readonly Host[]): string[] {
  return fleetHosts(targets, hosts).map(({ id }) => id)
}

export const hasTooMany = (targets: FleetTargets): boolean =>
  targets.mode === 'hosts' && targets.hostIds.size > FLEET_HOSTS_MAX

/** The part of a request that names its hosts. */
export function fleetRequest(targets: FleetTargets): { hostIds: string[] } | { tagRule: TagRule } {
  return targets.mode === 'tags' ? { tagRule: targets.rule } : { hostIds: [...targets.hostIds] }
}
