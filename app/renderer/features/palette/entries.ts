import { queryOptions, useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { EntityView } from '#contract/ipc/views/entities'
import { parseConnectInput, quickConnectLabel } from '#core-model/connect-input'
import { searchHosts } from '#core-model/host-search'
import { shortcutOf } from '../../commands/shortcuts.ts'
import { i18n, uiLocale } from '../../i18n/i18n.ts'
import { linkPort } from '../../rules/ssh-text.ts'
import { entitiesQuery } from '../../state/queries.ts'
import { currentSettings } from '../../state/settings.ts'
import { openHosts, openTelnet } from '../../workspace/open-hosts.ts'
import { noteUnsupported, openConnectLink } from '../../workspace/open-link.ts'
import { type Tab, useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { ACTIONS, type ActionRow, NEW_TAB_ACTIONS } from './action-rows.ts'
import { type PaletteEntry, rankItems } from './ranking.ts'

/** "new-tab" offers only what starts a terminal, and several hosts at once. */
export type PaletteMode = 'all' | 'new-tab'

type Host = EntityView<'host'>

/** A host as the search reads it, with its two rows. */
interface ListedHost extends Pick<Host, 'label' | 'address' | 'tagIds' | 'config'> {
  entry: PaletteEntry
  telnetEntry: PaletteEntry
}

const NO_HOSTS: Host[] = []
const NO_TAGS = new Map<string, never>()

/**
 * Kept while the palette is closed, and read again only after a change: reading 20,000 hosts takes a second, which would
 * pass under the typing hand.
 */
export const HOSTS_QUERY = queryOptions({ ...entitiesQuery('host'), gcTime: Infinity, staleTime: Infinity })

/** What matches the query, in the order shown. Hosts need a feature that draws terminals. */
export function usePaletteEntries(query: string, mode: PaletteMode, hasTerminals: boolean) {
  const { data: hosts = NO_HOSTS, isLoading } = useQuery({ ...HOSTS_QUERY, enabled: hasTerminals })
  const openTabs = useTabsStore((workspace) => workspace.tabs)
  const locale = uiLocale()
  const collator = useMemo(() => new Intl.Collator(locale, { numeric: true }), [locale])
  const others = useMemo(
    () => (mode === 'all' ? [...openTabs.map(tabEntry), ...actionEntries(ACTIONS)] : actionEntries(NEW_TAB_ACTIONS)),
    [mode, openTabs],
  )
  const entries = useMemo(() => {
    const ranked = rankItems(others, query, collator)
    if (!hasTerminals) return ranked
    return quickEntries(query, hosts).concat(hostEntries(query, mode, listed(hosts, collator)), ranked)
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

function hostEntries(query: string, mode: PaletteMode, hosts: ListedHost[]): PaletteEntry[] {
  // The user and the address stand apart in what is searched; a row shows them joined, and so they are typed.
  const words = query.replaceAll('@', ' ').trim()
  const found = searchHosts(words, hosts, NO_TAGS)
  const entries = found.map(({ entry }) => entry)
  if (mode === 'new-tab' || words === '') return entries
  const rest = words.replace(/(^|\s)telnet:?(?=\s|$)/i, '')
  const overTelnet = rest === words ? found : searchHosts(rest, hosts, NO_TAGS)
  return entries.concat(overTelnet.map(({ telnetEntry }) => telnetEntry))
}

const known = new WeakMap<Host[], ListedHost[]>()

/** Sorted and made into rows once for a list, not for each letter typed or each time the palette opens. */
function listed(hosts: Host[], { compare }: Intl.Collator): ListedHost[] {
  if (!known.has(hosts)) known.set(hosts, hosts.toSorted((a, b) => compare(a.label, b.label)).map(listHost))
  return known.get(hosts)!
}

function listHost(host: Host): ListedHost {
  const { id, label, address, tagIds, config } = host
  const detail = config.username ? `${config.username}@${address}` : address
  const entry: PaletteEntry = { id: `host:${id}`, group: 'host', label, detail, host, run: () => openHosts([host]) }
  const telnetEntry: PaletteEntry = {
    id: `telnet:${id}`,
    group: 'host',
    // Translated only for the few rows that are drawn.
    get label() {
      return i18n.t('palette:host.openTelnet', { label })
    },
    detail: address,
    run: () => openTelnet(host),
  }
  return { label, address, tagIds, config, entry, telnetEntry }
}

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
