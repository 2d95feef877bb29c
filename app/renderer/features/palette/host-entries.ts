import type { EntityView } from '#contract/ipc/views/entities'
import { type HostContext, groupPathOf, searchGroups, searchHosts } from '#core-model/hosts/host-search'
import { CLOSENESS, wordsOf } from '#core-model/text/search'
import { byLabel } from '../../format/collate.ts'
import { navigateTo } from '../../frame/navigation.ts'
import { i18n } from '../../i18n/i18n.ts'
import { requestIntent } from '../../state/intents.ts'
import { hostName } from '../../state/host-names.ts'
import { oncePerList } from '../../state/once-per-list.ts'
import { openHosts, openTelnet } from '../../workspace/open-hosts.ts'
import { type EntryList, type PaletteEntry, joined, listOf } from './ranking.ts'

export type Host = EntityView<'host'>

/** The shortest beginning of "telnet" that asks for it, and not for a name. */
const TELNET_MIN = 3

/** Computed once for a list, not for each letter or each time the palette opens. */
const inOrder = oncePerList((hosts: readonly Host[]) => hosts.toSorted(byLabel))

/**
 * The matching hosts, best first; with `withTelnet`, each has a second entry for telnet. Those come last, so that Enter
 * never prefers an unencrypted connection.
 */
export function hostEntries(
  hosts: readonly Host[],
  query: string,
  context: HostContext,
  withTelnet: boolean,
): EntryList {
  const sorted = inOrder(hosts)
  const found = searchHosts(query, sorted, context)
  const overSsh = listOf(found, 'host:', (host) => hostEntry(host, context))
  // Telnet has no login of its own.
  if (!withTelnet || query.includes('@')) return overSsh
  const words = wordsOf(query)
  const others = words.filter((word) => word.length < TELNET_MIN || !'telnet'.startsWith(word))
  const overTelnet = others.length === words.length ? found : searchHosts(others.join(' '), sorted, context)
  const closeness = others.length === 0 ? CLOSENESS.own : overTelnet.closeness
  return joined(overSsh, listOf({ ...overTelnet, closeness }, 'telnet:', telnetEntry))
}

/** Each leads to the group's folder on the hosts screen. */
export function groupEntries(query: string, { groups }: HostContext): EntryList {
  return listOf(searchGroups(query, groups), 'folder:', (group) => ({
    id: `folder:${group.id}`,
    group: 'folder',
    label: group.name,
    detail: groupPathOf(group, groups),
    vaultId: group.vaultId,
    run() {
      requestIntent('hosts', { group: group.id })
      navigateTo('hosts')
    },
  }))
}

const hostEntry = (host: Host, { targetOf }: HostContext): PaletteEntry => ({
  id: `host:${host.id}`,
  group: 'host',
  label: hostName(host),
  detail: targetOf(host),
  vaultId: host.vaultId,
  hostId: host.id,
  run: () => openHosts([host]),
})

const telnetEntry = (host: Host): PaletteEntry => ({
  id: `telnet:${host.id}`,
  group: 'host',
  label: i18n.t('palette:host.openTelnet', { label: hostName(host) }),
  detail: host.address,
  vaultId: host.vaultId,
  run: () => openTelnet(host),
})
