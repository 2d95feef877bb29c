import type { EntityView } from '#contract/ipc/views/entities'
import { byLabel } from '../../format/collate.ts'
import { i18n } from '../../i18n/i18n.ts'
import { openHosts, openTelnet } from '../../workspace/open-hosts.ts'
import { DETAIL_WEIGHT, type EntryList, type PaletteEntry, scorerFor } from './ranking.ts'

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

/** Scores are stored as integers, for the counting sort. */
const STEPS_PER_POINT = 100

const indexes = new WeakMap<Host[], { language: string; rows: Indexed[] }>()

/**
 * The matching hosts, best first; with `withTelnet`, each has a second entry for telnet. At equal scores telnet comes
 * last, so that Enter never prefers an unencrypted connection.
 */
export function hostEntries(hosts: Host[], query: string, withTelnet: boolean): EntryList {
  const rows = indexOf(hosts)
  const { length } = rows
  // An index below `length` is a host; from `length` on, it is the same host over telnet.
  const ranked = bestFirst(scoresOf(rows, query, withTelnet))
  return {
    length: ranked.length,
    at(index) {
      const found = ranked[index]
      if (found === undefined) return undefined
      return found < length ? hostEntry(rows[found]!.host) : telnetEntry(rows[found - length]!.host)
    },
    indexOf(id) {
      const [kind, hostId] = id.split(':')
      const row = kind === 'host' || kind === 'telnet' ? rows.findIndex(({ host }) => host.id === hostId) : -1
      return row < 0 ? -1 : ranked.indexOf(kind === 'host' ? row : length + row)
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

function scoresOf(rows: Indexed[], query: string, withTelnet: boolean): Uint16Array {
  const score = scorerFor(query)
  const scores = new Uint16Array(withTelnet ? 2 * rows.length : rows.length)
  const byProtocol = score('telnet')
  rows.forEach(({ label, telnetLabel, address, detail }, at) => {
    const byName = score(label)
    const byAddress = score(address)
    const byDetail = detail === address ? 0 : score(detail)
    scores[at] = STEPS_PER_POINT * Math.max(byName, DETAIL_WEIGHT * Math.max(byAddress, byDetail))
    if (withTelnet)
      scores[rows.length + at] =
        STEPS_PER_POINT * Math.max(score(telnetLabel), DETAIL_WEIGHT * Math.max(byProtocol, byName, byAddress))
  })
  return scores
}

/** The indexes of all scores above 0, best first. A counting sort: linear and stable. */
function bestFirst(scores: Uint16Array): Uint32Array {
  // Holds the number of entries for each score, then the position of the next one.
  const next = new Uint32Array(100 * STEPS_PER_POINT + 1)
  for (let at = 0; at < scores.length; at++) next[scores[at]!]!++
  let total = 0
  for (let score = next.length - 1; score > 0; score--) {
    const count = next[score]!
    next[score] = total
    total += count
  }
  const ranked = new Uint32Array(total)
  for (let at = 0; at < scores.length; at++) if (scores[at] !== 0) ranked[next[scores[at]!]!++] = at
  return ranked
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
