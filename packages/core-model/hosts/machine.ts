import { isPrivateHost } from '../ai/ai-endpoint.ts'
import { findIn } from '../records/vault-records.ts'
import { bracketAddress } from './host-address.ts'
import type { Group, Host } from './hosts.ts'
import type { ProxySpec } from './proxy.ts'
import type { ResolvedHostConfig } from './resolve-host.ts'
import { isTelnetHost, routeOf } from './route.ts'

/** What tells a host from others of the same name and address in its vault, which may belong to other customers. */
export interface Machine {
  port: number | null
  /** Undefined if it has the port of its group, which changes when it is sorted into another one. */
  ownPort: number | undefined
  username: string | undefined
  /** The machines on the way there, as text. Empty if there are none, null if nobody knows. */
  way: string | null
  /** The names of its groups, from the innermost to the outermost. */
  groups: readonly string[]
  /** The file has jump hosts of this saved host, so it is about the same network. */
  isWayInFile?: boolean
  /** Other hosts of the file are reached through this one, whose address other networks have too. */
  isDoubtfulGate?: boolean
}

export interface HostLibrary {
  hosts: ReadonlyMap<string, Host>
  groups: ReadonlyMap<string, Group>
  resolve: (host: Host) => ResolvedHostConfig
}

export function machineOf(host: Host, { hosts, groups, resolve }: HostLibrary): Machine {
  const resolved = resolve(host)
  const { hops, proxy } = routeOf(host, resolved, hosts)
  const { value: username, source } = resolved.effectiveUsername
  const port = isTelnetHost(resolved) ? 'telnetPort' : 'sshPort'
  return {
    port: resolved[port].value,
    ownPort: host.config[port],
    // Each member has a login of their own there.
    username: (source.kind !== 'personal' && username) || undefined,
    way: wayText(hops, proxy, resolve),
    groups: groupsAbove(host, groups),
  }
}

export const addressOf = ({ address }: Pick<Host, 'address'>): string => address.trim().toLowerCase()

/** Whether the address leads to the same machine from everywhere. */
export const isPublic = ({ address }: Pick<Host, 'address'>): boolean =>
  /[.:]/.test(address) && !isPrivateHost(bracketAddress(address.trim()))

/**
 * Each makes a saved host the one that a file means, if no other has it. A file has this month's users and jump hosts, and
 * hosts may have been sorted into other groups since. What it does not say contradicts nothing.
 */
const SIGNS: readonly ((inFile: Machine, saved: Machine) => boolean)[] = [
  // It lies in the group that the file names.
  ({ groups }, saved) => groups.length > 0 && groups.every((name) => saved.groups.includes(name)),
  // It has the same login and the same way there.
  ({ username, way }, saved) => username === saved.username && way === saved.way,
  // It has no other ones. A gateway needs more: a wrong one would get the logins of another customer's.
  ({ username, way, isDoubtfulGate }, saved) =>
    !isDoubtfulGate && (!username || !saved.username || username === saved.username) && isOnWay(way, saved),
  // The file names no group, and is about the same network.
  ({ groups, way, isDoubtfulGate }, saved) =>
    !isDoubtfulGate && groups.length === 0 && (isOnWay(way, saved) || saved.isWayInFile === true),
]

const isOnWay = (way: Machine['way'], saved: Machine): boolean => !way || saved.way === null || way === saved.way

/**
 * Finds the hosts of a file among the saved ones, all of one name and address. In doubt it finds none: a wrong one would
 * get another machine's login.
 */
export function pairMachines<InFile extends Machine, Saved extends Machine>(
  inFile: readonly InFile[],
  saved: readonly Saved[],
): Map<InFile, Saved> {
  const pairs = new Map<InFile, Saved>()
  const keyOf = ({ port, username, way, groups }: Machine) => JSON.stringify([port, username, way, groups])
  const equal = Map.groupBy(saved, keyOf)
  for (const host of inFile) {
    const same = equal.get(keyOf(host))?.shift()
    if (same) pairs.set(host, same)
  }
  for (const isIt of SIGNS) {
    const taken = new Set(pairs.values())
    const free = saved.filter((host) => !taken.has(host))
    const open = inFile.filter((host) => !pairs.has(host))
    const claims = Map.groupBy(open, (host) => {
      const found = free.filter((other) => hasSamePort(host, other) && isIt(host, other))
      return found.length === 1 ? found[0] : undefined
    })
    for (const [found, hosts] of claims) if (found && hosts.length === 1) pairs.set(hosts[0]!, found)
  }
  return pairs
}

const hasSamePort = (one: Machine, other: Machine): boolean => one.port === other.port || one.ownPort === other.ownPort

function wayText(
  hops: readonly (Host | undefined)[],
  proxy: ProxySpec | null,
  resolve: HostLibrary['resolve'],
): Machine['way'] {
  const known = hops.filter((hop) => hop !== undefined)
  if (known.length < hops.length) return null
  if (known.length === 0 && !proxy) return ''
  const places = known.map((hop) => [addressOf(hop), resolve(hop).sshPort.value])
  return JSON.stringify([proxy && [proxy.type, proxy.host, proxy.port], ...places])
}

function groupsAbove({ parentGroupId, vaultId }: Host, groups: ReadonlyMap<string, Group>): string[] {
  const above = new Map<string, string>()
  for (let group = findIn(vaultId, groups, parentGroupId); group && !above.has(group.id);) {
    above.set(group.id, group.name)
    group = findIn(vaultId, groups, group.parentGroupId)
  }
  return [...above.values()]
}
