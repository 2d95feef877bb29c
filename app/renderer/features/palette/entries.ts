import { useQuery } from '@tanstack/react-query'
import { useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { EntityView } from '#contract/ipc/views/entities'
import { parseConnectInput, quickConnectLabel } from '#core-model/connect/connect-input'
import { isValidIPv4, isValidIPv6 } from '#core-model/hosts/host-address'
import { isSharedVault } from '#core-model/records/approvals'
import { type Found, indexTexts, search } from '#core-model/text/search'
import { platform } from '../../bridge.ts'
import { keyName } from '../../commands/key-names.ts'
import { isTakenByTerminal, shortcutOf, shortcutPlatform } from '../../commands/shortcuts.ts'
import { byName } from '../../format/collate.ts'
import { linkPort } from '../../format/ssh-text.ts'
import { navigateTo, openSetting } from '../../frame/navigation.ts'
import { getNav } from '../../frame/registry.ts'
import { i18n } from '../../i18n/i18n.ts'
import { otherNames } from '../../i18n/other-names.ts'
import { useGroups, useVaults } from '../../state/entities.ts'
import { useHostContext } from '../../state/host-resolver.ts'
import { requestIntent } from '../../state/intents.ts'
import { oncePerList } from '../../state/once-per-list.ts'
import { entitiesQuery, useEntities } from '../../state/queries.ts'
import { currentSettings } from '../../state/settings.ts'
import { notifyPaneLimit } from '../../workspace/notices.ts'
import { noteUnsupported, openConnectLink } from '../../workspace/open-link.ts'
import { type Snippet, sendWithDefaults } from '../../workspace/snippets/sending.ts'
import { targetOf } from '../../workspace/snippets/targets.ts'
import { type Tab, useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { openTemplate } from '../../workspace/templates.ts'
import { type SearchHit, settingsSearch } from '../settings/screen/search.ts'
import { ACTIONS, type ActionRow, NEW_TAB_ACTIONS } from './action-rows.ts'
import { type EntryList, type PaletteEntry, closestFirst, listOf, rankItems } from './ranking.ts'
import { type Host, groupEntries, hostEntries } from './host-entries.ts'

const NO_HOSTS: Host[] = []
const NO_SNIPPETS: Snippet[] = []

export const modifierName = (): string => (shortcutPlatform() === 'darwin' ? '⌘' : keyName('Ctrl'))

/** "new-tab" offers only entries that open a terminal, and allows several hosts. */
export type PaletteMode = 'all' | 'new-tab'

/** Does in advance what the first opening and the first letter need: reading, sorting, and building the search index. */
export function ListsAhead() {
  const context = useHostContext()
  // The window reads them ahead in their turn.
  const { data: hosts } = useQuery({ ...entitiesQuery('host'), enabled: false })
  const { data: snippets } = useQuery({ ...entitiesQuery('snippet'), enabled: false })
  const isDone = useRef(false)
  useEffect(() => {
    // Only once: after a change of many hosts, this would hold up whoever is typing.
    if (!hosts || isDone.current) return undefined
    const idle = requestIdleCallback(() => {
      hostEntries(hosts, '', context, false)
      isDone.current = true
    })
    return () => cancelIdleCallback(idle)
  }, [hosts, context])
  useEffect(() => {
    if (!snippets) return undefined
    const idle = requestIdleCallback(() => snippetIndex(snippets))
    return () => cancelIdleCallback(idle)
  }, [snippets])
  return null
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
  // Made at the opening, when a terminal still has the focus, and with it some of the keys.
  const [actions] = useState(() => actionEntries(mode === 'new-tab' ? NEW_TAB_ACTIONS : ACTIONS))
  const others = useMemo(
    () => (mode === 'new-tab' ? [actions] : [(templates ?? []).map(templateEntry), actions]),
    [mode, templates, actions],
  )
  const { data: vaults } = useVaults()
  const { isLoading: areGroupsLoading } = useGroups()
  const context = useHostContext()
  const { t } = useTranslation('settings')
  const findSettings = useMemo(() => settingsSearch(t, platform()), [t])
  const entries = useMemo(() => {
    const isAll = mode === 'all' && query.trim() !== ''
    const ranked = others.map((rows) => rankItems(rows, query))
    const ofSettings = isAll && getNav('settings') ? [settingEntries(findSettings(query))] : []
    const ofTabs = rankItems(tabsOpen, query)
    if (!hasTerminals) return closestFirst([ofTabs, ...ranked, ...ofSettings])
    const saved = hostEntries(hosts, query, context, isAll)
    // A saved host replaces the entry for its address only if it is listed itself, and not for another user or port.
    // Teammates choose the route of theirs.
    const shared = new Set(vaults?.filter(isSharedVault).map(({ id }) => id))
    const isSaved = (wanted: string) =>
      saved.length > 0 && hosts.some(({ address, vaultId }) => address === wanted && !shared.has(vaultId))
    return closestFirst([
      { ...rankItems(quickEntries(query, isSaved, saved.length > 0), ''), closeness: Infinity },
      saved,
      ...(isAll && getNav('hosts') ? [groupEntries(query, context)] : []),
      ofTabs,
      ...(mode === 'all' ? [snippetEntries(snippets, query)] : []),
      ...ranked,
      ...ofSettings,
    ])
  }, [query, mode, hasTerminals, hosts, context, tabsOpen, snippets, others, vaults, findSettings])
  return { entries, hosts, isLoading: areHostsLoading || areGroupsLoading || areTemplatesLoading || areSnippetsLoading }
}

/**
 * For a link, an ssh command, or user@address of no saved host. A single word is only a search, unless it is the number
 * of a machine that this finds nowhere.
 */
function quickEntries(query: string, isSaved: (address: string) => boolean, isHostFound: boolean): PaletteEntry[] {
  const text = query.trim()
  const parsed = parseConnectInput(text)
  if (!parsed.ok) return []
  const { link } = parsed
  const isNumber = isValidIPv4(link.address) || isValidIPv6(link.address)
  const isMeant = /:\/\/|\s/.test(text) || (link.username ? !isSaved(link.address) : isNumber && !isHostFound)
  if (!isMeant) return []
  const scheme = link.protocol === 'ssh' ? '' : `${link.protocol}://`
  const target = scheme + quickConnectLabel({ ...link, port: linkPort(link) })
  async function run(): Promise<boolean> {
    noteUnsupported(link)
    // Once there is a pane, that shows any error.
    return (await openConnectLink(link)).paneId !== ''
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
  keywords: [name],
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
      keywords: otherNames('actions', name),
      shortcut:
        action && rows === ACTIONS && !isTakenByTerminal(action) ? shortcutOf(currentSettings(), action) : undefined,
      run,
    }))
}

/** In the order of the search. */
const settingEntries = (hits: Found<SearchHit>): EntryList =>
  listOf({ ...hits, items: hits.items.map(settingEntry) }, '', (entry) => entry)

const settingEntry = ({ category, key, label, categoryTitle }: SearchHit): PaletteEntry => ({
  id: `setting:${category}:${key ?? ''}`,
  group: 'setting',
  label,
  detail: key && categoryTitle,
  run: () => openSetting(category, key),
})

/** Computed once for a list, not for each letter. */
const snippetIndex = oncePerList((snippets: readonly Snippet[]) => {
  const sorted = snippets.toSorted(byName)
  return { sorted, index: indexTexts(sorted, ({ name, script }) => [name, script]) }
})

/** The matching snippets, best first and equal ones by name. */
function snippetEntries(snippets: readonly Snippet[], query: string): EntryList {
  const { sorted, index } = snippetIndex(snippets)
  return listOf(search(query, sorted, index), 'snippet:', snippetEntry)
}

function snippetEntry(snippet: Snippet): PaletteEntry {
  const { id, name, script, vaultId, kind } = snippet
  const entry = {
    id: `snippet:${id}`,
    group: 'snippet',
    label: name,
    detail: script.split('\n', 1)[0],
    vaultId,
  } as const
  const target = targetOf(snippet)
  if (!target) return { ...entry, hint: i18n.t('palette:snippet.show'), run: () => showSnippet(id) }
  return {
    ...entry,
    hint: i18n.t(`palette:snippet.${kind ?? 'command'}`, { mod: modifierName(), target: target.label }),
    run: () => sendWithDefaults(snippet, 'paste', target),
    runWithModifier: () => sendWithDefaults(snippet, 'run', target),
  }
}

/** Its screen says what it needs to run. */
function showSnippet(select: string): void {
  requestIntent('snippets', { select })
  navigateTo('snippets')
}
