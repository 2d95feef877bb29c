import { type QueryClient, queryOptions, useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { EntityView } from '#contract/ipc/views/entities'
import { parseConnectInput, quickConnectLabel } from '#core-model/connect/connect-input'
import { searchHosts } from '#core-model/hosts/host-search'
import { shortcutOf } from '../../commands/shortcuts.ts'
import { i18n, uiLocale } from '../../i18n/i18n.ts'
import { linkPort } from '../../format/ssh-text.ts'
import { entitiesQuery } from '../../state/queries.ts'
import { currentSettings } from '../../state/settings.ts'
import { openHosts, openTelnet } from '../../workspace/open-hosts.ts'
import { noteUnsupported, openConnectLink } from '../../workspace/open-link.ts'
import { type Tab, useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { ACTIONS, type ActionRow, NEW_TAB_ACTIONS } from './action-rows.ts'
import { type EntryList, joined, listOf, recordList } from './entry-list.ts'
import { type PaletteEntry, rankItems } from './ranking.ts'

/** "new-tab" offers only what starts a terminal, and several hosts at once. */
export type PaletteMode = 'all' | 'new-tab'

type Host = EntityView<'host'>

const NO_HOSTS: Host[] = []
const NO_TAGS = new Map<string, never>()

/**
 * Kept while the palette is closed, and read again only after a change: reading 20,000 hosts takes a second, which would
 * pass under the typing hand.
 */
const HOSTS_QUERY = queryOptions({ ...entitiesQuery('host'), gcTime: Infinity, staleTime: Infinity })

/** Does beforehand what the first opening and the first letter would wait for: reading, sorting, compiling the search. */
export async function prepareHosts(client: QueryClient): Promise<void> {
  await client.prefetchQuery(HOSTS_QUERY)
  const hosts = client.getQueryData(HOSTS_QUERY.queryKey)
  if (!hosts?.[0]) return
  // One of each kind: a letter, a whole label, two words, an abbreviation. Each is slow the first time.
  for (const query of ['e', hosts[0].label, 'e 1', 'e1e'])
    requestIdleCallback(() => searchHosts(query, sorted(hosts, collatorOf(uiLocale())), NO_TAGS))
}

/** What matches the query, in the order shown. Hosts need a feature that draws terminals. */
export function usePaletteEntries(query: string, mode: PaletteMode, hasTerminals: boolean) {
  const { data: hosts = NO_HOSTS, isLoading } = useQuery({ ...HOSTS_QUERY, enabled: hasTerminals })
  const openTabs = useTabsStore((workspace) => workspace.tabs)
  const locale = uiLocale()
  const collator = useMemo(() => collatorOf(locale), [locale])
  const others = useMemo(
    () => (mode === 'all' ? [...openTabs.map(tabEntry), ...actionEntries(ACTIONS)] : actionEntries(NEW_TAB_ACTIONS)),
    [mode, openTabs],
  )
  const entries = useMemo(() => {
    const ranked = listOf(rankItems(others, query, collator))
    if (!hasTerminals) return ranked
    const saved = hostEntries(query, mode, sorted(hosts, collator))
    // A saved host stands in for its address only where it is listed: not for another user or port.
    return [listOf(quickEntries(query, saved.length > 0 ? hosts : NO_HOSTS)), saved, ranked].reduce(joined)
  }, [query, mode, hasTerminals, hosts, others, collator])
  return { entries, isLoading }
}

/** For a link, an ssh command line, or a user at an address that is no saved host's. A bare word is a search. */
function quickEntries(query: string, hosts: Host[]): PaletteEntry[] {
  const text = query.trim()
  const parsed = parseConnectInput(text)
  if (!parsed.ok) return []
  const { link } = parsed
  const isMeant = /:\/\/|\s/.test(text) || (link.username && !hosts.some(({ address }) => address === link.address))
  if (!isMeant) return []
  const scheme = link.protocol === 'ssh' ? '' : `${link.protocol}://`
  const target = scheme + quickConnectLabel({ ...link, port: linkPort(link) })
  function run(): void {
    noteUnsupported(link)
    // A failure shows in the new pane.
    void openConnectLink(link)
  }
  return [{ id: `quick:${text}`, group: 'quick', label: i18n.t('palette:quick.connect', { target }), run }]
}

function hostEntries(query: string, mode: PaletteMode, hosts: Host[]): EntryList {
  // The user and the address stand apart in what is searched; a row shows them joined, and so they are typed.
  const words = query.replaceAll('@', ' ').trim()
  const found = searchHosts(words, hosts, NO_TAGS)
  const entries = recordList('host:', found, hostEntry)
  if (mode === 'new-tab' || words === '') return entries
  const rest = words.replace(/(^|\s)telnet:?(?=\s|$)/i, '')
  const overTelnet = rest === words ? found : searchHosts(rest, hosts, NO_TAGS)
  return joined(entries, recordList('telnet:', overTelnet, telnetEntry))
}

const collatorOf = (locale: string) => new Intl.Collator(locale, { numeric: true })

const known = new WeakMap<Host[], Host[]>()

/** Once for a list, not for each letter typed or each time the palette opens. */
function sorted(hosts: Host[], { compare }: Intl.Collator): Host[] {
  if (!known.has(hosts))
    known.set(
      hosts,
      hosts.toSorted((a, b) => compare(a.label, b.label)),
    )
  return known.get(hosts)!
}

function hostEntry(host: Host): Omit<PaletteEntry, 'id'> {
  const { label, address, config } = host
  const detail = config.username ? `${config.username}@${address}` : address
  return { group: 'host', label, detail, host, run: () => openHosts([host]) }
}

const telnetEntry = (host: Host): Omit<PaletteEntry, 'id'> => ({
  group: 'host',
  label: i18n.t('palette:host.openTelnet', { label: host.label }),
  detail: host.address,
  run: () => openTelnet(host),
})

const tabEntry = ({ id, title }: Tab): PaletteEntry => ({
  id: `tab:${id}`,
  group: 'tab',
  label: title,
  detail: i18n.t('palette:tab.detail'),
  run: () => tabs.activateTab(id),
})

function actionEntries(rows: ActionRow[]): PaletteEntry[] {
  return rows
    .filter(({ isListed }) => isListed())
    .map(({ name, action, run }) => ({
      id: `a:${name}`,
      group: 'action',
      label: i18n.t(`palette:actions.${name}`),
      shortcut: action && rows === ACTIONS ? shortcutOf(currentSettings(), action) : undefined,
      run,
    }))
}
