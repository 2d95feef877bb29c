import type { EntityView } from '#contract/ipc/views/entities'
import { byLabel } from '../../format/collate.ts'
import { i18n } from '../../i18n/i18n.ts'
import { openHosts, openTelnet } from '../../workspace/open-hosts.ts'
import { DETAIL_WEIGHT, type EntryList, type PaletteEntry, rankRows, scorerFor } from './ranking.ts'

export type Host = EntityView<'host'>

/** A host with its searchable texts in lower case. */
interface Indexed {
  host: Host
  label: string
  telnetLabel: string
  address: string
  /** Includes the user name, if the host has one. */
  detail: string
}

const indexes = new WeakMap<Host[], { language: string; rows: Indexed[] }>()

/**
 * The matching hosts, best first; with `withTelnet`, each has a second entry for telnet. At equal scores telnet comes
 * last, so that Enter never prefers an unencrypted connection.
 */
export function hostEntries(hosts: Host[], query: string, withTelnet: boolean): EntryList {
  const rows = indexOf(hosts)
  const { length } = rows
  // An index below `length` is a host; from `length` on, it is the same host over telnet.
  const found = rank(rows, query, withTelnet)
  return {
    length: found.length,
    at(index) {
      const row = found[index]
      if (row === undefined) return undefined
      return row < length ? hostEntry(rows[row]!.host) : telnetEntry(rows[row - length]!.host)
    },
    indexOf(id) {
      const [kind, hostId] = id.split(':')
      const row = kind === 'host' || kind === 'telnet' ? rows.findIndex(({ host }) => host.id === hostId) : -1
      return row < 0 ? -1 : found.indexOf(kind === 'host' ? row : length + row)
    },
  }
}

/** In alphabetical order. Computed once for a list, not for each letter or each time the palette opens. */
function indexOf(hosts: Host[]): Indexed[] {
  const known = indexes.get(hosts)
  if (known?.language === i18n.language) return known.rows
  // Translating 20,000 labels one by one would take half a second.
  const aroundLabel = telnetLabel('\0').split('\0')
  const rows = hosts.toSorted(byLabel).map((host) => ({
    host,
    label: host.label.toLowerCase(),
    telnetLabel: aroundLabel.join(host.label).toLowerCase(),
    address: host.address.toLowerCase(),
    detail: detailOf(host).toLowerCase(),
  }))
  indexes.set(hosts, { language: i18n.language, rows })
  return rows
}

function rank(rows: Indexed[], query: string, withTelnet: boolean): Uint32Array {
  const score = scorerFor(query)
  const byProtocol = score('telnet')
  return rankRows(rows, query, withTelnet ? 2 : 1, ({ label, telnetLabel, address, detail }, scores) => {
    const byName = score(label)
    // The detail contains the address.
    const byDetail = score(detail)
    const byAddress = byDetail === 0 || detail === address ? byDetail : score(address)
    scores[0] = Math.max(byName, DETAIL_WEIGHT * Math.max(byAddress, byDetail))
    if (withTelnet) scores[1] = Math.max(score(telnetLabel), DETAIL_WEIGHT * Math.max(byProtocol, byName, byAddress))
  })
}

const detailOf = ({ config: { username }, address }: Host): string => (username ? `${username}@${address}` : address)
const telnetLabel = (label: string): string => i18n.t('palette:host.openTelnet', { label })

const hostEntry = (host: Host): PaletteEntry => ({
  id: `host:${host.id}`,
  group: 'host',
  label: host.label,
  detail: detailOf(host),
  vaultId: host.vaultId,
  hostId: host.id,
  run: () => openHosts([host]),
})

const telnetEntry = (host: Host): PaletteEntry => ({
  id: `telnet:${host.id}`,
  group: 'host',
  label: telnetLabel(host.label),
  detail: host.address,
  vaultId: host.vaultId,
  run: () => openTelnet(host),
})
