import type { Identity } from '../keys/credentials.ts'
import { isSharedVault } from '../records/approvals.ts'
import type { Vault } from '../records/entities.ts'
import { findIn } from '../records/vault-records.ts'
import { groupNamesOf } from './host-search.ts'
import type { Group, Host } from './hosts.ts'
import { placeText } from './route.ts'

interface Named {
  id: string
  label: string
}

/** The records that tell hosts apart. */
interface Surroundings {
  hosts: ReadonlyMap<string, Host>
  groups: ReadonlyMap<string, Group>
  /** Without them, no name contains a login. */
  identities?: ReadonlyMap<string, Pick<Identity, 'vaultId' | 'username'>>
  vaults: readonly Vault[]
}

/** Between what tells a host from its namesakes and its label. */
const MARK = ' · '

/**
 * What a host is called among the others. For a label of another time, or that of a deleted host, it is that label.
 */
export type HostNames = (host: { id: string | null; label: string }) => string

/**
 * A host is called by its label. If several have the same one, what tells it from them stands first, where little room
 * leaves it: "North · web1". Made once for all hosts, since there may be thousands.
 */
export function hostNames({ hosts, groups, identities, vaults }: Surroundings): HostNames {
  const byLabel = Map.groupBy(hosts.values(), ({ label }) => label)
  const names = new Map<string, string>()

  function* placeOf(host: Host): Generator<string, void> {
    const { vaultId, address, config } = host
    const vault = vaults.find(({ id }) => id === vaultId)
    if (vault && isSharedVault(vault)) yield vault.name
    yield* groupNamesOf(host, groups)
    yield address
    if (!identities) return
    const loginAt = (one: Host | undefined) => {
      if (!one) return '?'
      const username = findIn(vaultId, identities, one.config.identityId)?.username ?? one.config.username ?? null
      return placeText({ address: one.address, port: one.config.sshPort, username })
    }
    const jumpHosts = config.hostChain?.map((id) => findIn(vaultId, hosts, id)) ?? []
    yield [...jumpHosts.map((one) => one?.address ?? '?'), loginAt(host)].join(' › ')
    // Several jump hosts may share an address, with a port or an account for each.
    yield jumpHosts.map(loginAt).join(' › ')
  }

  return ({ id, label }) => {
    const host = hosts.get(id ?? '')
    // History and logs keep what it was called at that time, and namesakes come and go.
    if (!host || (label !== host.label && !label.endsWith(MARK + host.label))) return label
    const namesakes = byLabel.get(host.label) ?? []
    if (namesakes.length < 2) return host.label
    if (!names.has(host.id)) for (const [one, name] of toldApart(namesakes, placeOf)) names.set(one.id, name)
    return names.get(host.id) ?? host.label
  }
}

/**
 * The names of rows with the same label. Each has only those parts of its place in which it differs from others; the
 * rest of the place is not even asked for.
 */
export function toldApart<Row extends Named>(
  namesakes: readonly Row[],
  placeOf: (row: Row) => Iterable<string>,
): Map<Row, string> {
  const names = new Map<Row, string>()
  const rows = namesakes.map((row) => ({ row, place: Iterator.from(placeOf(row)), distinct: [] as string[] }))
  const compare = (alike: typeof rows) => {
    const byPart = Map.groupBy(alike, ({ place }) => place.next().value)
    for (const [part, same] of byPart) {
      if (part !== undefined && byPart.size > 1) for (const { distinct } of same) distinct.push(part)
      if (part !== undefined && same.length > 1) compare(same)
    }
  }
  compare(rows)
  for (const { row, distinct } of rows)
    names.set(row, distinct.length > 0 ? distinct.join(' › ') + MARK + row.label : row.label)
  return names
}
