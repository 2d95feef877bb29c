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
  password: string | undefined
  /** The machines on the way there, as text. Empty if there are none, null if nobody knows. */
  way: string | null
  /** The names of its groups, from the innermost to the outermost. */
  groups: readonly string[]
  /** Its address leads to the same machine from everywhere. */
  isPublic: boolean
  /** The file has jump hosts of this saved host, so it is about the same network. */
  isWayInFile?: boolean
  /** Other hosts of the file are reached through this one. */
  isGate?: boolean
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
    password: resolved.effectivePassword.value || undefined,
    way: wayText(hops, proxy, resolve),
    groups: groupsAbove(host, groups),
    isPublic: isPublic(host),
  }
}

export const addressOf = ({ address }: Pick<Host, 'address'>): string => address.trim().toLowerCase()

/** Whether the address leads to the same machine from everywhere. */
export const isPublic = ({ address }: Pick<Host, 'address'>): boolean =>
  /[.:]/.test(address) && !isPrivateHost(bracketAddress(address.trim()))

/**
 * Whether a saved host is where the file has it: in the group that it names, else in the same network. Elsewhere, the same
 * name and address may be another customer's.
 */
export function isInPlace(inFile: Machine, saved: Machine): boolean {
  if (inFile.groups.length > 0) return isInItsGroup(inFile, saved) || (saved.isPublic && mayBeSameUser(inFile, saved))
  // A wrong gateway would get the logins of another customer's.
  if (inFile.isGate && !inFile.isPublic && inFile.username !== saved.username) return false
  return hasSameWay(inFile, saved) || saved.isWayInFile === true
}

/** Whether the file names its group, or one around that. */
export const isInItsGroup = (inFile: Machine, saved: Machine): boolean =>
  inFile.groups.length > 0 && inFile.groups.every((name) => saved.groups.includes(name))

const mayBeSameUser = ({ username }: Machine, saved: Machine): boolean =>
  !username || !saved.username || username === saved.username

/** What a file does not say contradicts nothing. */
const hasSameWay = ({ way }: Machine, saved: Machine): boolean =>
  way === null || saved.way === null || way === saved.way

const hasSameLogin = ({ username, password }: Machine, saved: Machine): boolean =>
  username === saved.username && (password === undefined || password === saved.password)

/**
 * A saved host is the one that a file means if no other is as likely. It may have got another login or jump host since, or
 * have been sorted into another group.
 */
const SIGNS: readonly ((inFile: Machine, saved: Machine) => boolean)[] = [
  (inFile, saved) => isInPlace(inFile, saved) && hasSameWay(inFile, saved) && hasSameLogin(inFile, saved),
  (inFile, saved) => isInPlace(inFile, saved) && hasSameWay(inFile, saved),
  isInPlace,
  (inFile, saved) =>
    hasSameWay(inFile, saved) && (inFile.isGate ? hasSameLogin(inFile, saved) : mayBeSameUser(inFile, saved)),
]

/**
 * Finds the hosts of a file among the saved ones, all of one name and address. In doubt it finds none: a wrong one would
 * get another machine's login.
 */
export function pairMachines<InFile extends Machine, Saved extends Machine>(
  inFile: readonly InFile[],
  saved: readonly Saved[],
): Map<InFile, Saved> {
  const pairs = new Map<InFile, Saved>()
  const texts = new Map<Machine, string>([...inFile, ...saved].map((machine) => [machine, textOf(machine)]))
  /** That of all of them, if nothing tells them apart. */
  const commonText = (machines: readonly Machine[]) => {
    const text = texts.get(machines[0]!)
    return machines.every((machine) => texts.get(machine) === text) ? text : undefined
  }
  for (const isIt of SIGNS) {
    const taken = new Set(pairs.values())
    const free = saved.filter((host) => !taken.has(host))
    const open = inFile.filter((host) => !pairs.has(host))
    const claims = Map.groupBy(open, (host) =>
      commonText(free.filter((other) => hasSamePort(host, other) && isIt(host, other))),
    )
    for (const [text, hosts] of claims) {
      if (text === undefined || commonText(hosts) === undefined) continue
      const found = free.filter((other) => texts.get(other) === text)
      for (const [at, host] of hosts.entries()) if (found[at]) pairs.set(host, found[at])
    }
  }
  return pairs
}

const textOf = ({ port, username, password, way, groups }: Machine): string =>
  JSON.stringify([port, username, password, way, groups])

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
