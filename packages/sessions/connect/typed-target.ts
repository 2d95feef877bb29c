import { isDeepStrictEqual } from 'node:util'
import type { ConnectLink, QuickAddress } from '#core-model/connect/connect-input'
import type { QuickHop } from '#core-model/connect/session-request'
import { errorWithText } from '#core-model/error-text'
import { normalizeHostAddress } from '#core-model/hosts/host-address'
import type { Host } from '#core-model/hosts/hosts'
import { isSharedVault } from '#core-model/records/approvals'
import { approvalOf } from '#services/approvals/approvals'
import type { SessionDeps } from './ports.ts'
import { type BuiltSpec, DEFAULT_SSH_PORT, LINKED_KEY_PREFIX, routeOf } from './spec.ts'
import { builtRoute, type RoutePorts } from './still-leads.ts'
import { type RemoteTarget, resolveTarget } from './target.ts'
import { findVault } from './vaults.ts'

/** As many as a connection can have. */
const MAX_JUMPS = 8

type Ports = RoutePorts & Pick<SessionDeps, 'meta'>
type Typed = Pick<ConnectLink, 'username' | 'address' | 'port' | 'jump' | 'keyFiles'>

/**
 * Where a typed address or command leads. As for `ssh`, its names may have been given to machines here or in the
 * person's ssh config, and stand for their whole way. If a host is saved with this very way and login, it is that host.
 */
export async function typedTarget(ports: Ports, typed: Typed): Promise<{ target: RemoteTarget; label?: string }> {
  const hosts = await ports.entities.listAll('host')
  const hops = await wayTo(ports, hosts, typed, typed.jump)
  const destination = hops.pop()!
  // With their places: a relative name means one of several folders.
  const keyFiles = (await ports.readKeyFiles(typed.keyFiles)).map(({ keyRef }) =>
    keyRef.slice(LINKED_KEY_PREFIX.length),
  )
  const quick = {
    ...destination,
    ...(hops.length > 0 && { jump: hops }),
    ...(keyFiles.length > 0 && { keyFiles }),
  }
  // The key that was named is to be used, and not the login that is saved.
  const saved = keyFiles.length > 0 ? undefined : await savedHost(ports, hosts, { quick }, destination)
  return saved ? { target: { hostId: saved.id }, label: saved.label } : { target: { quick } }
}

/** The jump hosts and the machine itself. */
async function wayTo(
  ports: RoutePorts,
  hosts: readonly Host[],
  { username, address: name, port }: QuickAddress,
  jump: readonly QuickAddress[] = [],
  depth = 0,
): Promise<QuickHop[]> {
  if (depth > MAX_JUMPS) throw errorWithText('CHAIN_CYCLE')
  const named = jump.length === 0 ? await namedHost(ports, hosts, name) : undefined
  const saved = named && throughSaved(named, { username, port })
  const config = await ports.typedConnect({ address: name })
  const address = normalizeHostAddress(config.address)
  if (saved && address === name) return saved
  const hops: QuickHop[] = []
  for (const [index, hop] of (jump.length > 0 ? jump : config.jump).entries()) {
    const way = await wayTo(ports, hosts, hop, [], depth + 1)
    // Later ones are reached through those before them.
    hops.push(...(index === 0 ? way : way.slice(-1)))
  }
  const own = {
    username: username ?? config.username ?? '',
    address,
    port: port ?? config.port ?? DEFAULT_SSH_PORT,
    ...(address !== name && { configName: name }),
    ...(hops.length === 0 && config.proxyCommand && { viaProxy: true }),
  }
  const way = [...hops, own]
  if (saved && !isSameWay(saved, way)) throw errorWithText('HOST_NAME_IN_CONFIG', { name })
  return saved ?? way
}

function throughSaved({ spec, hops }: BuiltSpec, typed: Pick<QuickAddress, 'username' | 'port'>): QuickHop[] {
  const way = spec.hops.map(({ endpoint: { host, port }, auth }, index): QuickHop => {
    return { username: auth.username, address: host, port, hostId: hops[index]!.hostId! }
  })
  const own = way.pop()!
  const first = way[0] ?? own
  if (spec.proxy || spec.proxyCommand) first.viaProxy = true
  return [...way, { ...own, username: typed.username ?? own.username, port: typed.port ?? own.port }]
}

/** Whoever logs in. An import may have made a jump host or proxy of a command, which then cannot be compared. */
function isSameWay(saved: readonly QuickHop[], configured: readonly QuickHop[]): boolean {
  const isHidden = [saved, configured].some(([first]) => first!.viaProxy)
  const placesOf = (way: readonly QuickHop[]) =>
    way.slice(isHidden ? -1 : 0).map(({ address, port }) => `${address.toLowerCase()} ${port}`)
  return isDeepStrictEqual(placesOf(saved), placesOf(configured))
}

/** The saved host that has this name. */
async function namedHost(ports: RoutePorts, hosts: readonly Host[], typed: string): Promise<BuiltSpec | undefined> {
  const name = typed.toLowerCase()
  const vaults = await ports.vaults()
  // A full address is the machine's own, which nobody else may give to another one.
  const isAddress = /[.:]/.test(name)
  const named = hosts.filter(
    ({ label, address, vaultId }) =>
      label.toLowerCase() === name &&
      !(isAddress && (address.toLowerCase() === name || isSharedVault(findVault(vaults, vaultId)))),
  )
  const ways = await Promise.all(
    named.map(async ({ id }) => builtRoute(ports, await resolveTarget(ports, { hostId: id }))),
  )
  if (new Set(ways.map((way) => routeOf(way))).size > 1) throw errorWithText('HOST_NAME_AMBIGUOUS', { name: typed })
  return ways[0]
}

/**
 * The saved host that the target leads to. If the target has no user name, only one account may be meant. A colleague's
 * host would run its startup command there and vouch for the machine's key, so the person must have chosen it before.
 */
async function savedHost(
  ports: Ports,
  hosts: readonly Host[],
  target: RemoteTarget,
  { address, hostId }: QuickHop,
): Promise<Host | undefined> {
  const isThere = (host: Host) => normalizeHostAddress(host.address).toLowerCase() === address.toLowerCase()
  const candidates = hosts.filter((host) => (hostId ? host.id === hostId : isThere(host)))
  if (candidates.length === 0) return undefined
  const vaults = await ports.vaults()
  const isShared = ({ vaultId }: Host) => isSharedVault(findVault(vaults, vaultId))
  candidates.sort((a, b) => Number(isShared(a)) - Number(isShared(b)))
  const wanted = await builtRoute(ports, await resolveTarget(ports, target))
  const accounts = new Map<string, Host>()
  for (const host of candidates) {
    if (!hostId && isShared(host) && !(await approvalOf(ports.meta, host.id))) continue
    // Nothing leads to a host whose route is incomplete.
    const resolved = await resolveTarget(ports, { hostId: host.id }).catch(() => undefined)
    const saved = resolved && (await builtRoute(ports, resolved))
    const username = saved?.spec.hops.at(-1)!.auth.username ?? ''
    if (saved && routeOf(saved) === routeOf(loggedInAs(wanted, username)) && !accounts.has(username))
      accounts.set(username, host)
  }
  return accounts.size === 1 ? accounts.values().next().value : undefined
}

function loggedInAs({ spec }: BuiltSpec, username: string): Pick<BuiltSpec, 'spec'> {
  const last = spec.hops.at(-1)!
  const named = { ...last, auth: { ...last.auth, username: last.auth.username || username } }
  return { spec: { ...spec, hops: spec.hops.with(-1, named) } }
}
