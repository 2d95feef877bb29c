import type { ConfigOverrides } from '#core-model/hosts/host-config'
import { normalizeHostAddress } from '#core-model/hosts/host-address'
import type { Host } from '#core-model/hosts/hosts'
import { indexInSlices, mapInSlices } from '#store/time-slice'
import { parseUserHostPort } from '../../addresses.ts'
import { loginConfig } from '../../draft.ts'
import { partsOf } from '../../text.ts'
import { MAX_CHAIN_HOPS } from '../import.ts'
import type { LinkedHost, ParsedConfig } from '../linked.ts'

export interface LinkEntry {
  hostId: string
  /** Undefined for a derived host, which the file mentions only in a ProxyJump. */
  host?: LinkedHost
  /** The settings that the file has for a derived host. */
  derivedFrom?: LinkedHost
  /**
   * The values that the link stored in the record. The person's edits are found by comparing with these, not with the
   * file, because a record cannot represent everything in it.
   */
  snapshot: Pick<Host, 'label' | 'address' | 'config'>
}

/** The group as the link last left it. */
export interface LinkedFolder {
  groupId: string
  /** By host id, in the order of the file. */
  entries: ReadonlyMap<string, LinkEntry>
  /**
   * Records that could not store the file's values. They keep their previous values, with notes, until the file is
   * corrected.
   */
  staleIds: ReadonlySet<string>
}

/**
 * Creates one entry for each host of the file, followed by those for derived hosts. `idFor` is called once for each
 * label.
 */
export async function entriesFor(
  { hosts, jumpHosts }: Pick<ParsedConfig, 'hosts' | 'jumpHosts'>,
  idFor: (label: string) => string,
): Promise<LinkEntry[]> {
  const identified = await mapInSlices(hosts, (host) => ({ host, id: idFor(host.alias) }))
  const byAlias = await indexInSlices(identified, ({ host }) => host.alias)
  const byName = await indexInSlices(jumpHosts, ({ alias }) => alias)
  const derived = new Map<string, LinkEntry>()

  function hopId(hop: string): string {
    const { user, host: name, port } = parseUserHostPort(hop)
    const alias = byAlias.get(name)
    const named = byAlias.get(hop) ?? (user || port ? undefined : alias)
    if (named) return named.id
    const derivedFrom = alias?.host ?? byName.get(name)
    const address = normalizeHostAddress(derivedFrom?.address ?? name)
    const config = loginConfig({ user: user ?? derivedFrom?.user, port: port ?? derivedFrom?.port })
    const entry = derived.get(hop) ?? { hostId: idFor(hop), snapshot: { label: hop, address, config }, derivedFrom }
    derived.set(hop, entry)
    return entry.hostId
  }

  const entries = await mapInSlices(identified, ({ host, id }): LinkEntry => {
    const hops = partsOf(host.proxyJump ?? '', ',').slice(0, MAX_CHAIN_HOPS)
    const hostChain = [...new Set(hops.map(hopId))].filter((hop) => hop !== id)
    const config = { ...configOf(host), ...(hostChain.length > 0 && { hostChain }) }
    return { hostId: id, host, snapshot: { label: host.alias, address: normalizeHostAddress(host.address), config } }
  })
  return [...entries, ...derived.values()]
}

export function isWritableEntry({ host }: LinkEntry): boolean {
  return host !== undefined && !host.readOnly
}

function configOf({ user, port, serverAliveInterval, serverAliveCountMax, forwardAgent }: LinkedHost): ConfigOverrides {
  return {
    ...loginConfig({ user, port }),
    ...(serverAliveInterval !== undefined && { keepaliveIntervalSec: serverAliveInterval }),
    ...(serverAliveCountMax !== undefined && { keepaliveCountMax: serverAliveCountMax }),
    ...(forwardAgent !== undefined && { agentForwarding: forwardAgent ? 'auth-key' : 'off' }),
  }
}
