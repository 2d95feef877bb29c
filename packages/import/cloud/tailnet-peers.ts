// Parses the devices of a tailnet from the three formats in which they are listed.
import { z } from 'zod'
import type { TailscaleDeviceView } from '#contract/ipc/views/data'
import { internalError } from '#core-model/errors'

/** Tailscale's DNS resolver, which the client lists like a device. */
const MAGIC_DNS = '100.100.100.100'

/**
 * The keys are lower case, so viewOf converts the reported name before the lookup. Systems not
 * listed here get null.
 */
const OS_IDS = new Map([
  ...['linux', 'windows', 'android', 'freebsd', 'openbsd', 'illumos'].map((os) => [os, os] as const),
  ...['macos', 'ios', 'tvos'].map((os) => [os, 'darwin'] as const),
])

// Fields with an unexpected type are ignored, because the formats differ between server versions.
const Text = z.string().catch('')
/**
 * Removes the one dot that ends a fully qualified name, so "web.example.ts.net." becomes
 * "web.example.ts.net".
 */
const DnsName = Text.transform((name) => name.replace(/\.$/, ''))
/**
 * Null means that the state is unknown, which also covers a missing field. It is kept apart from
 * false.
 */
const Flag = z.boolean().nullable().catch(null)
const List = z.array(z.unknown())
/**
 * Drops members that are not strings one by one, so a single odd member does not cost the rest of
 * the list.
 */
const Texts = List.catch([]).transform((list) => list.filter((member) => typeof member === 'string'))

/**
 * The entries stay unknown here and are parsed one by one in peersOf, so a malformed peer cannot
 * make the whole status invalid.
 */
const Status = z.object({ Self: z.unknown().optional(), Peer: z.unknown().optional() })
const StatusPeer = z.object({
  ID: Text,
  PublicKey: Text,
  HostName: Text,
  DNSName: DnsName,
  TailscaleIPs: Texts,
  OS: Text,
  Online: Flag,
  sshHostKeys: Texts,
  Tags: Texts,
})
const ApiDevice = z.object({
  nodeId: Text,
  id: Text,
  name: DnsName,
  hostname: Text,
  addresses: Texts,
  os: Text,
  connectedToControl: Flag,
  isExternal: Flag,
  tags: Texts,
})
const HeadscaleNode = z.object({
  id: Text,
  nodeKey: Text,
  givenName: Text,
  name: Text,
  ipAddresses: Texts,
  online: Flag,
  forcedTags: Texts,
  validTags: Texts,
})

/** Parses the output of `tailscale status --json`. This computer comes first. */
export function parseTailscaleStatus(json: unknown): TailscaleDeviceView[] {
  const { Self, Peer } = Status.safeParse(json).data ?? {}
  // Input that is not an object also ends here, because its failed parse leaves both fields
  // undefined.
  if (Self === undefined && Peer === undefined) throw internalError('VALIDATION', 'Not Tailscale status output')
  // viewOf sets self to false, so it is overwritten here. Sorting this computer separately from
  // the peers keeps it first.
  const self = peersOf([Self], StatusPeer, fromPeer).map((peer) => ({ ...peer, self: true }))
  const peers = [...self, ...peersOf(Object.values(Peer ?? {}), StatusPeer, fromPeer)]
  return peers.filter(({ ipv4 }) => ipv4 !== MAGIC_DNS)
}

export function parseTailscaleApiDevices(json: unknown): TailscaleDeviceView[] {
  const { data } = z.object({ devices: List }).safeParse(json)
  if (!data) throw internalError('VALIDATION', 'Not Tailscale device list')
  return peersOf(data.devices, ApiDevice, ({ nodeId, id, name, hostname, isExternal, connectedToControl, ...rest }) => {
    // Only an explicit true excludes a device. If the flag is missing, it is null and the device
    // stays.
    if (isExternal) return undefined
    // Without a host name, the first label of the DNS name serves: "web.example.ts.net" gives
    // "web".
    const hostName = hostname || name.replace(/\..*/s, '')
    return { ...rest, id: nodeId || id, hostName, dnsName: name, online: connectedToControl }
  })
}

/** Older servers use the name "machines". */
export function parseHeadscaleNodes(json: unknown): TailscaleDeviceView[] {
  const { data } = z.object({ nodes: List.nullish(), machines: List.nullish() }).safeParse(json)
  // An empty nodes list is a valid answer and gives no devices. Only a null or missing one falls
  // back to machines.
  const list = data?.nodes ?? data?.machines
  if (!list) throw internalError('VALIDATION', 'Not Tailscale node list (Headscale)')
  return peersOf(list, HeadscaleNode, (node) => ({
    id: node.id || node.nodeKey,
    hostName: node.givenName || node.name,
    addresses: node.ipAddresses,
    online: node.online,
    tags: [...node.forcedTags, ...node.validTags],
  }))
}

/**
 * The common form into which the three formats are converted before viewOf fills in defaults.
 * Optional fields are those that Headscale nodes are read without.
 */
interface Machine extends Pick<TailscaleDeviceView, 'id' | 'hostName' | 'online' | 'tags'> {
  addresses: string[]
  dnsName?: string
  os?: string
  tailscaleSsh?: boolean
}

function fromPeer(peer: z.infer<typeof StatusPeer>): Machine {
  return {
    id: peer.ID || peer.PublicKey,
    hostName: peer.HostName,
    dnsName: peer.DNSName,
    addresses: peer.TailscaleIPs,
    os: peer.OS,
    online: peer.Online,
    tailscaleSsh: peer.sshHostKeys.length > 0,
    tags: peer.Tags,
  }
}

/** The devices that have a name and can be reached, sorted by name. */
function peersOf<Entry>(list: unknown[], schema: z.ZodType<Entry>, read: (entry: Entry) => Machine | undefined) {
  // An element that does not fit the schema, is rejected by the reader, or lacks a host name is
  // skipped without an error. It also needs a DNS name or at least one address.
  const peers = list.flatMap((element) => {
    const { data } = schema.safeParse(element)
    const machine = data && read(data)
    return machine?.hostName && (machine.dnsName || machine.addresses.length > 0) ? viewOf(machine) : []
  })
  return peers.sort((a, b) => a.hostName.localeCompare(b.hostName))
}

function viewOf({ addresses, os = '', tailscaleSsh = false, ...machine }: Machine): TailscaleDeviceView {
  return {
    ...machine,
    id: machine.id || machine.hostName,
    dnsName: machine.dnsName || null,
    ipv4: addresses.find((address) => !address.includes(':')) ?? null,
    ipv6: addresses.find((address) => address.includes(':')) ?? null,
    os,
    osId: OS_IDS.get(os.toLowerCase()) ?? null,
    self: false,
    tailscaleSsh,
  }
}
