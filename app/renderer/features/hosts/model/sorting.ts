import type { Host } from '#core-model/hosts/hosts'
import type { Settings } from '#core-model/settings/settings'
import { byLabel } from '../../../format/collate.ts'

export type HostSort = Settings['hostsSort']
export type LastUsed = ReadonlyMap<string, number>

/** All hosts in order. */
interface Ranking {
  sorted: Host[]
  /** One for each host. Hosts with equal sort keys have equal ranks. */
  ranks: Int32Array
}

const rankings = new WeakMap<readonly Host[], Ranking & { basis: HostSort | LastUsed }>()

export function sortHosts(hosts: readonly Host[], sort: HostSort, lastUsed: LastUsed): Host[] {
  return hosts.toSorted(comparisonOf(sort, lastUsed))
}

/** Computed once for a list and an order, so that searching does not have to wait for it. */
export function rankHosts(hosts: readonly Host[], sort: HostSort, lastUsed: LastUsed): Ranking {
  const basis = sort === 'last-used' ? lastUsed : sort
  const known = rankings.get(hosts)
  if (known?.basis === basis) return known

  const compare = comparisonOf(sort, lastUsed)
  const sorted = hosts.toSorted(compare)
  let rank = 0
  const ranks = Int32Array.from(sorted, (host, at) => (at > 0 && compare(sorted[at - 1]!, host) ? ++rank : rank))
  rankings.set(hosts, { basis, sorted, ranks })
  return { sorted, ranks }
}

function comparisonOf(sort: HostSort, lastUsed: LastUsed): (a: Host, b: Host) => number {
  if (sort === 'created') return (a, b) => b.createdAt - a.createdAt
  if (sort === 'last-used') return (a, b) => (lastUsed.get(b.id) ?? 0) - (lastUsed.get(a.id) ?? 0)
  return byLabel
}
