/*
 * Decides what a navigation request shows, a screen or an open tab, and which destination counts
 * as the current one. `navigateTo` turns a destination into a scope of tabs, then activates the
 * most recent tab of that scope or falls back to a screen. `lastShown` remembers that tab for each
 * scope, and is kept up to date by a subscription to the tabs store.
 */
import { create } from 'zustand'
import { focusScreen } from '../kit/screens/screen-focus.ts'
import { requestIntent } from '../state/intents.ts'
import { useUiStore } from '../state/ui.ts'
import { leafIds } from '../workspace/layout.ts'
import type { Pane, Panes } from '../workspace/panes.ts'
import { type Tab, type Workspace, activeTab, useTabsStore } from '../workspace/tabs-store.ts'
import { tabs } from '../workspace/tabs.ts'
import { type NavItem, defaultNavId, getNav } from './registry.ts'

/** Tabs with a file pane belong to the SFTP destination, all others to Sessions. */
type TabScope = 'sftp' | 'all'

export const useSessionsUi = create<{ view: 'active' | 'history' }>(() => ({ view: 'active' }))

/** Shows a destination. One that owns tabs shows its most recent one; choosing Sessions again shows its overview. */
export function navigateTo(id: string): void {
  const item = getNav(id)
  const isOnItsTab = workspaceVisible() && activeTabScope(useTabsStore.getState()) === 'all'
  // From a visible SFTP tab, the workspace item gets the scope 'all' and returns to its last tab.
  // From one of its own tabs it gets none, so its screen is shown. An unknown id also ends at
  // `showScreen`.
  const scope = item?.tabScope ?? (item?.workspace && !isOnItsTab ? 'all' : undefined)
  const tabId = scope && recentTabId(scope)
  if (tabId) tabs.activateTab(tabId)
  else if (item?.tabScope) item.openTab?.()
  else showScreen(id)
}

/** Moves the keyboard into the screen, also if it is shown already. */
function showScreen(id: string): void {
  useUiStore.getState().setActiveNav(id)
  focusScreen()
}

export const navActionId = (id: string): string => (id === 'settings' ? 'settings.open' : `nav.${id}`)

export function openSettingsSection(sectionId: string): void {
  useUiStore.getState().setSettingsSection(sectionId)
  navigateTo('settings')
}

/**
 * The intent is requested before the navigation, and without a key too.
 */
export function openSetting(sectionId: string, key: string | undefined): void {
  requestIntent('settings', key === undefined ? undefined : { key })
  openSettingsSection(sectionId)
}

/** `page` is a sub-page of the account page, which may show another one. */
export function openAccountPage(page?: string): void {
  requestIntent('account', { sub: page })
  openSettingsSection('account')
}

/** Shows the Sessions screen itself, even while tabs are open. */
export function showSessionsOverview(view: 'active' | 'history' = 'active'): void {
  useSessionsUi.setState({ view })
  useUiStore.getState().setActiveNav('sessions')
}

/** Wraps around at both ends. */
export function cycleTab(delta: 1 | -1): void {
  const { tabs: open, activeTabId } = useTabsStore.getState()
  const at = open.findIndex(({ id }) => id === activeTabId)
  // With three tabs, 2 + 1 gives 0, and 0 - 1 gives -1, which `at` reads as the last. Without an
  // active tab, forward starts at the first and back at the last; an empty list gives nothing.
  const next = open.at(at < 0 ? Math.min(delta, 0) : (at + delta) % open.length)
  if (next) tabs.activateTab(next.id)
}

export const workspaceVisible = (): boolean => useUiStore.getState().view === 'tabs' && activeTab() !== undefined

function currentDestination(
  items: NavItem[],
  view: 'nav' | 'tabs',
  activeNav: string | null,
  tabScope: TabScope | null,
): string | null {
  // No item has the scope 'all', so such tabs fall through to the workspace item, as do SFTP tabs
  // when no item claims them.
  const owner =
    view === 'tabs' && tabScope
      ? (items.find((item) => item.tabScope === tabScope) ?? items.find((item) => item.workspace))
      : undefined
  return owner?.id ?? activeNav ?? defaultNavId(items) ?? null
}

export function useCurrentDestination(items: NavItem[]): string | null {
  const tabScope = useTabsStore(activeTabScope)
  return useUiStore(({ view, activeNav }) => currentDestination(items, view, activeNav, tabScope))
}

/**
 * A single file pane is enough, even beside terminals. Ids without a pane are skipped.
 */
export const isSftpTab = (tab: Tab, panes: Panes): boolean =>
  leafIds(tab.layout).some((paneId) => panes[paneId]?.kind === 'sftp')
export const isSftpPicker = (pane: Pane): boolean => pane.kind === 'sftp' && pane.picker === true

function activeTabScope(workspace: Workspace): TabScope | null {
  const tab = activeTab(workspace)
  return tab ? scopeOf(tab, workspace.panes) : null
}

/**
 * The remembered tab counts only while it is open and still of this scope, as its panes may have
 * changed. Otherwise the last in the list is taken, or null if there is none.
 */
function recentTabId(scope: TabScope): string | null {
  const { tabs: open, panes } = useTabsStore.getState()
  const ofScope = open.filter((tab) => scopeOf(tab, panes) === scope)
  return (ofScope.find(({ id }) => id === lastShown[scope]) ?? ofScope.at(-1))?.id ?? null
}

/**
 * Leaves out restored panes, and those that have neither a host nor a session yet.
 */
export const countSftpConnections = (panes: Panes): number =>
  Object.values(panes).filter((pane) => pane.kind === 'sftp' && !pane.restored && (pane.hostId ?? pane.sessionId))
    .length

const scopeOf = (tab: Tab, panes: Panes): TabScope => (isSftpTab(tab, panes) ? 'sftp' : 'all')

const lastShown: Record<TabScope, string | null> = { all: null, sftp: null }
// Without an active tab nothing is written, so both scopes keep their last one.
useTabsStore.subscribe((workspace) => {
  const scope = activeTabScope(workspace)
  if (scope) lastShown[scope] = workspace.activeTabId
})
