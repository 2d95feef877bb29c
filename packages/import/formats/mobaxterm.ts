/*
 * Reads the sessions and tunnels of a MobaXterm configuration into an import draft. Text becomes
 * sections, bookmark sections become hosts, and gateways and tunnels are then matched against
 * those hosts. This order is needed because a gateway or tunnel may point to a session anywhere in
 * the file.
 */
import { errorWithText } from '#core-model/error-text'
import type { ImportDraft } from '#core-model/records/import-records'
import type { ImportInput, ReadFile } from '#services/context'
import { mapInSlices, yieldIfOverdue } from '#store/time-slice'
import { type ForwardSpec, LOOPBACK, type Target } from '../addresses.ts'
import { DraftBuilder, type DraftHost, loginConfig } from '../draft.ts'
import { linesOf, partsOf, portOf, splitOnce } from '../text.ts'
import { FORWARD_LETTERS, HostsByTarget } from './targets.ts'

const SSH_PROTOCOL_ID = '109'
const TELNET_PROTOCOL_ID = '98'

interface Section {
  name: string
  /**
   * Pairs in file order, so a repeated key is kept.
   */
  entries: [key: string, value: string][]
}

interface Session {
  host: DraftHost
  target: Target
  gateways: Target[]
}

export async function parseMobaXterm(input: ImportInput, readFile?: ReadFile): Promise<ImportDraft> {
  const draft = new DraftBuilder('mobaxterm', input, readFile)
  const sections = await readSections(input.content)
  const sessions: Session[] = []
  for (const { name, entries } of sections.filter((section) => /^Bookmarks(?:_\d+)?$/.test(section.name))) {
    // Numbered sections are folders with their path in `SubRep`: "Prod\Web" leads to two nested
    // groups.
    const folder = name === 'Bookmarks' ? undefined : entries.find(([key]) => key === 'SubRep')?.[1]
    const groupId = draft.groupAt(partsOf(folder ?? '', '\\'))
    for (const [key, value] of entries) {
      await yieldIfOverdue()
      const session = /^(?:SubRep|ImgNum\d*)$/.test(key) ? undefined : await addSession(draft, key, value, groupId)
      if (session) sessions.push(session)
    }
  }

  const hosts = new HostsByTarget(draft, (user) => user.toLowerCase())
  // The sessions are all registered before the first gateway is looked up. Otherwise a gateway
  // whose session comes later would be added a second time.
  await mapInSlices(sessions, ({ target, host }) => hosts.set(target, host))
  await mapInSlices(sessions, ({ host, gateways }) => {
    const hops = gateways.map((gateway) => hosts.findOrAdd(gateway, { from: host }))
    host.chainDraftIds = hops.flatMap((hop) => hop?.draftId ?? [])
    // `hops` and `gateways` share their indexes, so this finds the first gateway without a host.
    // The chain set above lacks that hop, and `loseWay` replaces it as a whole.
    const lost = hops.indexOf(undefined)
    if (lost >= 0) draft.loseWay(host, gateways[lost]!.host)
  })

  const tunnels = sections.flatMap(({ name, entries }) => (name === 'Tunneling' ? entries : []))
  await mapInSlices(tunnels, ([key, value]) => {
    if (!/^SSHTunnel\d+$/i.test(key)) return
    const tunnel = parseTunnel(value)
    if (!tunnel) return draft.skip(errorWithText('IMPORT_entry', { name: key }), { directive: key })
    // A host added for a tunnel gets the server's address as its label. An empty tunnel name
    // becomes undefined below, so that `addRule` builds a label from the forward.
    const host = hosts.findOrAdd(tunnel.server, { label: tunnel.server.host })
    if (host) draft.addRule(host, tunnel.forward, tunnel.name || undefined)
  })
  return draft.finish()
}

async function readSections(content: string): Promise<Section[]> {
  const sections: Section[] = []
  for await (const [raw] of linesOf(content)) {
    const text = raw.trim()
    const name = /^\[(.+)\]$/.exec(text)?.[1]
    const entry = text.startsWith(';') ? undefined : splitOnce(text, '=')
    // An entry before the first section belongs to none and is dropped.
    if (name) sections.push({ name, entries: [] })
    else if (entry) sections.at(-1)?.entries.push([entry[0].trim(), entry[1].trimStart()])
  }
  return sections
}

/** A bookmark has the form "#protocol#n%", followed by its fields, separated by "%". */
async function addSession(
  draft: DraftBuilder,
  name: string,
  bookmark: string,
  parentDraftId: string | null,
): Promise<Session | void> {
  const place = { directive: name }
  const [, protocol, list] = /^#(\d+)#\d+%([^#]*)/.exec(bookmark) ?? []
  if (list === undefined) return draft.skip(errorWithText('IMPORT_entry', { name }), place)
  const fields = list.split('%').map((field) => field.trim())
  const [address, port] = fields
  if (!address) return draft.skip(errorWithText('IMPORT_noHost', { name }), place)
  const [isSsh, isTelnet] = [protocol === SSH_PROTOCOL_ID, protocol === TELNET_PROTOCOL_ID]
  // Sessions of other protocols are still imported, with their port and user stored as for SSH.
  if (!isSsh && !isTelnet) draft.warn(errorWithText('IMPORT_protocol', { name, protocol: `#${protocol}` }), place)

  const draftId = draft.nextId()
  const keyPath = isSsh ? keyPathOf(fields[13] ?? '') : ''
  const keyDraftId = keyPath && (await draft.shareKey(keyPath))
  if (keyPath && !keyDraftId) draft.missKey(keyPath, name, place)
  const target = { host: address, port: portOf(port), user: userOf(fields[2]) }
  // A telnet port must not go through `loginConfig`, which would store it as `sshPort`.
  const config = isTelnet
    ? { ...loginConfig({ user: target.user }), telnetPort: target.port ?? 23 }
    : loginConfig(target)
  const host = draft.addHost({ draftId, parentDraftId, label: name, address, config, keyDraftId })
  return host && { host, target, gateways: isSsh ? gatewaysOf(fields) : [] }
}

/** "<default>" stands for the user name of the settings. */
const userOf = (written = ''): string => (written === '<default>' ? '' : written)

function keyPathOf(written: string): string {
  // Backslashes change just in paths with this prefix: "_ProfileDir_\.ssh\id_rsa" becomes
  // "~/.ssh/id_rsa".
  const inHome = /^_ProfileDir_[/\\](.*)/s.exec(written)?.[1]
  return inHome === undefined ? written : `~/${inHome.replaceAll('\\', '/')}`
}

function gatewaysOf(fields: string[]): Target[] {
  const listAt = (index: number) => (fields[index] ?? '').split('__PIPE__').map((part) => part.trim())
  // Fields 7, 8 and 9 hold hosts, ports and users as parallel lists. An empty host is dropped
  // after pairing, so that the others keep their own port and user.
  const [ports, users] = [listAt(8), listAt(9)]
  return listAt(7).flatMap((host, at) => (host ? { host, port: portOf(ports[at]), user: userOf(users[at]) } : []))
}

function parseTunnel(value: string): { name: string; server: Target; forward: ForwardSpec } | undefined {
  const [name = '', letter = '', localPort, host, serverPort, destHost, remotePort, user] = value.split('%')
  const kind = FORWARD_LETTERS.get(letter.trim().toUpperCase())
  const [bindPort, destPort] = [portOf(localPort), portOf(remotePort)]
  // An empty server port is accepted and leaves the port open, but a value with fewer than five
  // fields is rejected.
  if (!kind || !bindPort || !host || serverPort === undefined) return undefined
  const forward = {
    kind,
    bindAddress: LOOPBACK,
    bindPort,
    ...(destHost && { destHost }),
    ...(destPort && { destPort }),
  }
  return { name, server: { host, port: portOf(serverPort), user: userOf(user) }, forward }
}
