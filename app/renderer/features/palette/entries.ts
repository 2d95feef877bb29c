import { type QueryClient, useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { EntityView } from '#contract/ipc/views/entities'
import { parseConnectInput, quickConnectLabel } from '#core-model/connect/connect-input'
import { isSharedVault } from '#core-model/records/approvals'
import { shortcutOf } from '../../commands/shortcuts.ts'
import { byName } from '../../format/collate.ts'
import { linkPort } from '../../format/ssh-text.ts'
import { i18n } from '../../i18n/i18n.ts'
import { useVaults } from '../../state/entities.ts'
import { entitiesQuery, useEntities } from '../../state/queries.ts'
import { currentSettings } from '../../state/settings.ts'
import { notifyPaneLimit } from '../../workspace/notices.ts'
import { noteUnsupported, openConnectLink } from '../../workspace/open-link.ts'
import { type Snippet, sendToFocusedTerminal } from '../../workspace/snippets/sending.ts'
import { type Tab, useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { openTemplate } from '../../workspace/templates.ts'
import { ACTIONS, type ActionRow, NEW_TAB_ACTIONS } from './action-rows.ts'
import {
  DETAIL_WEIGHT,
  type EntryList,
  type PaletteEntry,
  closestFirst,
  listOf,
  rankItems,
  rankRows,
  scorerFor,
} from './ranking.ts'
import { type Host, hostEntries } from './host-entries.ts'

const NO_HOSTS: Host[] = []
const NO_SNIPPETS: Snippet[] = []

/** "new-tab" offers only entries that open a terminal, and allows several hosts. */
export type PaletteMode = 'all' | 'new-tab'

/** Does in advance what the first opening and the first letter need: reading, sorting, and compiling the search. */
export async function prepareHosts(client: QueryClient): Promise<void> {
  const query = entitiesQuery('host')
  await client.prefetchQuery(query)
  const hosts = client.getQueryData(query.queryKey)
  if (!hosts?.[0]) return
  // One query of each kind: a letter, a whole label, an abbreviation. Each is slow the first time.
  for (const text of ['e', hosts[0].label, 'e1e']) requestIdleCallback(() => hostEntries(hosts, text, true))
}

/** The matching entries in display order. Hosts need a feature that shows terminals. */
export function usePaletteEntries(query: string, mode: PaletteMode, hasTerminals: boolean) {
  const { data: hosts = NO_HOSTS, isLoading: areHostsLoading } = useQuery({
    ...entitiesQuery('host'),
    enabled: hasTerminals,
  })
  const openTabs = useTabsStore((workspace) => workspace.tabs)
  const { data: templates, isLoading: areTemplatesLoading } = useEntities('workspace_template')
  const { data: snippets = NO_SNIPPETS, isLoading: areSnippetsLoading } = useQuery({
    ...entitiesQuery('snippet'),
    enabled: hasTerminals && mode === 'all',
  })
  const tabsOpen = useMemo(() => (mode === 'all' ? openTabs.map(tabEntry) : []), [mode, openTabs])
  const others = useMemo(
    () =>
      mode === 'new-tab'
        ? [actionEntries(NEW_TAB_ACTIONS)]
        : [(templates ?? []).map(templateEntry), actionEntries(ACTIONS)],
    [mode, templates],
  )
  const { data: vaults } = useVaults()
  const entries = useMemo(() => {
    const ofTabs = listOf(rankItems(tabsOpen, query))
    const ranked = others.map((rows) => listOf(rankItems(rows, query)))
    if (!hasTerminals) return closestFirst([ofTabs, ...ranked], query)
    const saved = hostEntries(hosts, query, mode === 'all' && query.trim() !== '')
    // A saved host replaces the entry for its address only if it is listed itself, and not for another user or port.
    // Teammates choose the route of theirs.
    const shared = new Set(vaults?.filter(isSharedVault).map(({ id }) => id))
    const isSaved = (wanted: string) =>
      saved.length > 0 && hosts.some(({ address, vaultId }) => address === wanted && !shared.has(vaultId))
    const ofSnippets = mode === 'all' ? snippetEntries(snippets, query) : listOf([])
    return closestFirst([listOf(quickEntries(query, isSaved)), saved, ofTabs, ofSnippets, ...ranked], query)
  }, [query, mode, hasTerminals, hosts, tabsOpen, snippets, others, vaults])
  return { entries, hosts, isLoading: areHostsLoading || areTemplatesLoading || areSnippetsLoading }
}

/** For a link, an ssh command, or user@address of no saved host. A single word is only a search. */
function quickEntries(query: string, isSaved: (address: string) => boolean): PaletteEntry[] {
  const text = query.trim()
  const parsed = parseConnectInput(text)
  if (!parsed.ok) return []
  const { link } = parsed
  const isMeant = /:\/\/|\s/.test(text) || (link.username && !isSaved(link.address))
  if (!isMeant) return []
  const scheme = link.protocol === 'ssh' ? '' : `${link.protocol}://`
  const target = scheme + quickConnectLabel({ ...link, port: linkPort(link) })
  function run(): void {
    noteUnsupported(link)
    // The new pane shows any error.
    void openConnectLink(link)
  }
  return [{ id: `quick:${text}`, group: 'quick', label: i18n.t('palette:quick.connect', { target }), run }]
}

const tabEntry = ({ id, title }: Tab): PaletteEntry => ({
  id: `tab:${id}`,
  group: 'tab',
  label: title,
  detail: i18n.t('palette:tab.detail'),
  run: () => tabs.activateTab(id),
})

const templateEntry = ({ id, vaultId, name }: EntityView<'workspace_template'>): PaletteEntry => ({
  id: `ws:${id}`,
  group: 'workspace',
  label: i18n.t('palette:workspace.open', { name }),
  keyword: name,
  vaultId,
  run: () => openTemplate(id).catch(notifyPaneLimit),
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

/** A snippet with its searchable texts in lower case. */
interface Indexed {
  snippet: Snippet
  name: string
  script: string
}

const indexes = new WeakMap<Snippet[], Indexed[]>()

/** The matching snippets, best first and equal ones by name. */
function snippetEntries(snippets: Snippet[], query: string): EntryList {
  const score = scorerFor(query)
  const rows = indexOf(snippets)
  const ranked = rankRows(rows, query, 1, ({ name, script }, scores) => {
    scores[0] = Math.max(score(name), DETAIL_WEIGHT * score(script))
  })
  return {
    length: ranked.length,
    at(index) {
      const found = ranked[index]
      return found === undefined ? undefined : snippetEntry(rows[found]!.snippet)
    },
    indexOf: (id) => ranked.findIndex((at) => id === `snippet:${rows[at]!.snippet.id}`),
  }
}

/** Sorted by name. Computed once for a list, not for each letter. */
function indexOf(snippets: Snippet[]): Indexed[] {
  const known = indexes.get(snippets)
  if (known) return known
  const rows = snippets.toSorted(byName).map((snippet) => ({
    snippet,
    name: snippet.name.toLowerCase(),
    script: snippet.script.toLowerCase(),
  }))
  indexes.set(snippets, rows)
  return rows
}

const snippetEntry = (snippet: Snippet): PaletteEntry => ({
  id: `snippet:${snippet.id}`,
  group: 'snippet',
  label: snippet.name,
  detail: snippet.script.split('\n', 1)[0],
  vaultId: snippet.vaultId,
  keyword: snippet.script,
  run: () => sendToFocusedTerminal(snippet, 'paste'),
  runWithModifier: () => sendToFocusedTerminal(snippet, 'run'),
})
