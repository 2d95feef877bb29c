import { findIn } from '../records/vault-records.ts'
import type { Group, Host } from './hosts.ts'
import type { ResolvedHostConfig } from './resolve-host.ts'
import { isTelnetHost, routeOf } from './route.ts'

/**
 * What tells a host from others in its vault. Customers have the same names and private addresses, so none of them is
 * enough by itself.
 */
export interface Machine {
  name: string
  address: string
  port: Said<number>
  username: Said<string>
  /** The machines on the way there, as text. */
  way: Said<string>
  /** From the innermost to the outermost. */
  groups: readonly string[]
}

/** `value` is undefined if nobody says it, which contradicts nothing. */
interface Said<Value> {
  value: Value | undefined
  /** Then it changes as soon as the host is sorted into another group. */
  isInherited: boolean
}

export interface HostLibrary {
  hosts: ReadonlyMap<string, Host>
  groups: ReadonlyMap<string, Group>
  resolve: (host: Host) => ResolvedHostConfig
}

export function machineOf(host: Host, { hosts, groups, resolve }: HostLibrary): Machine {
  const { vaultId, config } = host
  const resolved = resolve(host)
  const { hops, proxy } = routeOf(host, resolved, hosts)
  const placeOf = (hop: Host | undefined) => hop && [addressOf(hop), resolve(hop).sshPort.value]
  const port = isTelnetHost(resolved) ? resolved.telnetPort : resolved.sshPort
  const { value: username, source } = resolved.effectiveUsername
  return {
    name: host.label,
    address: addressOf(host),
    port: { value: port.value ?? undefined, isInherited: port.source.kind !== 'host' },
    username: {
      // Each member has a login of their own there.
      value: (source.kind !== 'personal' && username) || undefined,
      isInherited: config.username === undefined && !config.identityId,
    },
    way: {
      value: JSON.stringify([proxy && [proxy.type, proxy.host, proxy.port], ...hops.map(placeOf)]),
      isInherited: config.hostChain === undefined && config.proxy === undefined,
    },
    groups: groupsAbove(host.parentGroupId, vaultId, groups),
  }
}

/** Only what `isSameMachine` compares first, so that long lists can be searched by it. */
export const machineKey = (host: Pick<Host, 'label' | 'address'>): string =>
  JSON.stringify([host.label, addressOf(host)])

/** For two hosts of the same vault. They may have been sorted into different groups since. */
export function isSameMachine(one: Machine, other: Machine): boolean {
  const isCompatible = <Value>(a: Said<Value>, b: Said<Value>) =>
    a.value === undefined || b.value === undefined || a.value === b.value || (a.isInherited && b.isInherited)
  return (
    one.name === other.name &&
    one.address === other.address &&
    isCompatible(one.port, other.port) &&
    isCompatible(one.username, other.username) &&
    isCompatible(one.way, other.way)
  )
}

/** Comparing all with all would take too long for more. Nobody has as many of one name and address. */
const MAX_NAMESAKES = 64

/**
 * Finds for each host of one list the same machine in another one. If it may be several, the group decides. If that does
 * not, it is none: a wrong one would get another machine's login.
 */
export function pairMachines(ones: readonly Machine[], others: readonly Machine[]): Map<Machine, Machine> {
  const pairs = new Map<Machine, Machine>()
  if (Math.max(ones.length, others.length) > MAX_NAMESAKES) return pairs
  const [open, free] = [entriesOf(ones), entriesOf(others)]
  // Each pair may leave only one candidate for another host.
  for (let known = -1; known < pairs.size;) {
    known = pairs.size
    for (const [other, rivals] of Map.groupBy(open, (one) => likeliest(free, one))) {
      const one = other && likeliest(rivals, other)
      while (one?.copies.length && other?.copies.length) pairs.set(one.copies.shift()!, other.copies.shift()!)
    }
  }
  return pairs
}

/** What is left of the equal hosts in a list. */
interface Entry {
  machine: Machine
  copies: Machine[]
}

const entriesOf = (machines: readonly Machine[]): Entry[] =>
  Array.from(Map.groupBy(machines, (machine) => JSON.stringify(machine)).values(), (copies) => ({
    machine: copies[0]!,
    copies,
  }))

/** Undefined if two are equally likely. */
function likeliest(entries: readonly Entry[], { machine, copies }: Entry): Entry | undefined {
  if (copies.length === 0) return undefined
  const candidates = entries.filter((entry) => entry.copies.length > 0 && isSameMachine(entry.machine, machine))
  const likeness = candidates.map((candidate) => likenessOf(candidate.machine, machine))
  const best = Math.max(...likeness)
  return likeness.indexOf(best) === likeness.lastIndexOf(best) ? candidates[likeness.indexOf(best)] : undefined
}

/** One group in common counts more than everything else. */
function likenessOf(one: Machine, other: Machine): number {
  const shared = new Set(one.groups).intersection(new Set(other.groups)).size
  const equal = [
    one.groups.join('/') === other.groups.join('/'),
    one.port.value === other.port.value,
    one.username.value === other.username.value,
    one.way.value === other.way.value,
  ]
  return shared * 10 + equal.filter(Boolean).length
}

const addressOf = ({ address }: Pick<Host, 'address'>): string => address.trim().toLowerCase()

function groupsAbove(id: string | null, vaultId: string, groups: ReadonlyMap<string, Group>): string[] {
  const above = new Map<string, string>()
  for (let group = findIn(vaultId, groups, id); group && !above.has(group.id);) {
    above.set(group.id, group.name)
    group = findIn(vaultId, groups, group.parentGroupId)
  }
  return [...above.values()]
}
