/*
 * Ties known-host entries to the saved hosts they apply to, and makes the entries searchable by
 * the labels of those hosts. Matches are kept in a HostLinks and not in React state, so the hooks
 * read them with `known`, start `find` in an effect and render again once it has results. The
 * whole list is matched only while there is a search query.
 */
import { useEffect, useMemo, useState } from 'react'
import type { Host, KnownHost } from '#core-model/hosts/hosts'
import { knownHostPatternFor, knownProxyFor } from '#core-model/hosts/known-hosts'
import { routeOf } from '#core-model/hosts/route'
import { compareNames } from '../../format/collate.ts'
import { type Searchable, useRecordList } from '../../kit/screens/record-list.ts'
import { byId } from '../../state/entities.ts'
import { useHostContext, useHostResolver } from '../../state/host-resolver.ts'
import { HostLinks, type HostPlaces } from './host-links.ts'
import { type KnownHostView, hostAndPort } from './names.ts'

/** The shortest time between two search indexes while hosts are being matched, since each one processes all entries. */
const REINDEX_MS = 500

export function useHostPlaces(hosts: readonly Host[] | undefined): HostPlaces {
  const { sshPortOf: portOf } = useHostContext()
  const { resolve } = useHostResolver()
  return useMemo(() => {
    const hostsById = byId(hosts)
    const gateOf = (host: Host): string | undefined => {
      // The last hop wins over a proxy, because it is the machine next to the host. A direct route
      // gives undefined, which equals no gate that an entry names.
      const { hops, proxy } = routeOf(host, resolve(host), hostsById)
      const jump = hops.at(-1)
      if (jump) return knownHostPatternFor(jump.address.toLowerCase(), portOf(jump))
      return proxy ? knownProxyFor(proxy) : undefined
    }
    return { portOf, gateOf }
  }, [hosts, portOf, resolve])
}

/** The saved hosts that match an entry; undefined while they are being searched. */
export function useLinkedHosts(links: HostLinks, entry: KnownHost): readonly Host[] | undefined {
  // The value is never read. Setting it only causes a render, in which `known` returns what `find`
  // has stored.
  const [, redraw] = useState<readonly Host[]>()
  const hosts = links.known(entry)
  const isKnown = hosts !== undefined
  useEffect(() => {
    if (isKnown) return
    const work = new AbortController()
    void links.find(entry, work.signal).then(redraw)
    return () => work.abort()
  }, [links, entry, isKnown])
  return hosts
}

/** The sorted entries. The search includes the labels of their hosts, as far as those are known yet. */
export function useEntryList(entries: readonly KnownHostView[] | undefined, links: HostLinks) {
  const sorted = useMemo(() => sortEntries(entries ?? []), [entries])
  // HostLinks changes in place, so a new object with its current version is what makes the list
  // below compute its texts again.
  const [indexed, setIndexed] = useState<{ links: HostLinks; version: number }>()
  const list = useRecordList(
    useMemo(
      () => sorted.map(({ row, text }) => ({ row, text: text + labelsOf(indexed?.links.known(row)) })),
      [sorted, indexed],
    ),
  )
  const isSearching = list.query.trim() !== ''
  useEffect(() => {
    if (!isSearching) return
    const work = new AbortController()
    const reindex = () =>
      setIndexed((last) =>
        last?.links === links && last.version === links.version ? last : { links, version: links.version },
      )
    void findAll(sorted, links, work.signal, reindex)
    return () => work.abort()
  }, [sorted, links, isSearching])
  return list
}

async function findAll(
  entries: readonly Searchable<KnownHost>[],
  links: HostLinks,
  signal: AbortSignal,
  onProgress: () => void,
) {
  let updatedAt = -Infinity
  for (const { row } of entries) {
    if (!links.known(row)) await links.find(row, signal)
    if (signal.aborted) return
    // With entries done at 0, 200, 600 and 700 ms, this reports at 0 and 600.
    if (performance.now() - updatedAt < REINDEX_MS) continue
    updatedAt = performance.now()
    onProgress()
  }
  // Covers entries that finished within the last interval, such as the one at 700 ms.
  onProgress()
}

/**
 * Key type and id break ties, so entries of one name keep a fixed order.
 */
function sortEntries(entries: readonly KnownHostView[]): Searchable<KnownHostView>[] {
  return entries
    .map((row) => ({ row, name: hostAndPort(row) }))
    .sort(
      (a, b) =>
        compareNames(a.name, b.name) || compareNames(a.row.keyType, b.row.keyType) || compareNames(a.row.id, b.row.id),
    )
    .map(({ row, name }) => ({
      row,
      text: [row.hostPattern, name, row.keyType, row.fingerprintSha256, row.comment].join('\n'),
    }))
}

const labelsOf = (hosts: readonly Host[] = []): string => hosts.map(({ label }) => `\n${label}`).join('')
