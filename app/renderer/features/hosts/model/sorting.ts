/*
 * Sorts hosts by label, creation or last use, and remembers the latest order of each list.
 */
import type { Host } from '#core-model/hosts/hosts'
import type { Settings } from '#core-model/settings/settings'
import { byLabel } from '../../../format/collate.ts'

export type HostSort = Settings['hostsSort']
export type LastUsed = ReadonlyMap<string, number>

/**
 * Keyed by the array itself, so a changed list must be a new array to be sorted again.
 */
const orders = new WeakMap<readonly Host[], { basis: HostSort | LastUsed; sorted: readonly Host[] }>()

export function sortHosts(hosts: readonly Host[], sort: HostSort, lastUsed: LastUsed): Host[] {
  return hosts.toSorted(comparisonOf(sort, lastUsed))
}

/** The same, but computed once for a list and an order, so that searching does not have to wait for it. */
export function inOrder(hosts: readonly Host[], sort: HostSort, lastUsed: LastUsed): readonly Host[] {
  // A new map of times matters only when sorting by last use; the other orders stay valid.
  const basis = sort === 'last-used' ? lastUsed : sort
  const known = orders.get(hosts)
  if (known?.basis === basis) return known.sorted
  const sorted = sortHosts(hosts, sort, lastUsed)
  orders.set(hosts, { basis, sorted })
  return sorted
}

function comparisonOf(sort: HostSort, lastUsed: LastUsed): (a: Host, b: Host) => number {
  if (sort === 'created') return (a, b) => b.createdAt - a.createdAt
  // Latest first; a host without a time counts as 0.
  if (sort === 'last-used') return (a, b) => (lastUsed.get(b.id) ?? 0) - (lastUsed.get(a.id) ?? 0)
  return byLabel
}
