import { create } from 'zustand'
import type { OpenedEntity } from '#contract/ipc/views/entities'
import { internalError, VelmarchError } from '#core-model/errors'
import type { TabColor } from '#core-model/hosts/host-config'
import { newId } from '#core-model/ids'
import { useUiStore } from '../state/ui.ts'
import { type Layout, MAX_PANES, type SplitSide, countLeaves, leaf, leafIds, splitPane } from './layout.ts'
import type { Pane, Panes } from './panes.ts'

export interface Tab {
  id: string
  /** That of its template or derived from the panes, unless the person has set a custom one. */
  title: string
  customTitle: boolean
  layout: Layout
  focusedPaneId: string
  /** "focus" shows only the focused pane. */
  viewMode: 'split' | 'focus'
  /** Whether typed input goes to every terminal of the tab. */
  broadcast: boolean
  /** By default that of its host. */
  color?: TabColor
  /** The workspace template that it was saved to or opened from, and the tab's saved form, both at that time. */
  template: OpenedEntity<'workspace_template'> | null
  savedSnapshot: string | null
}

export interface Workspace {
  /** In display order. */
  tabs: Tab[]
  /** Exactly the panes in the tabs' layouts. */
  panes: Panes
  activeTabId: string | null
}

export interface Placement {
  tabId?: string
  /** Splits the focused pane, by default that of the active tab. */
  split?: SplitSide
  newWorkspace?: boolean
  /** The pane that is being copied. */
  fromPaneId?: string
}

class PaneLimitError extends VelmarchError {
  constructor() {
    super('PANE_LIMIT', `A tab can hold at most ${MAX_PANES} panes`)
  }
}

export const useTabsStore = create<Workspace>(() => ({ tabs: [], panes: {}, activeTabId: null }))

const current = useTabsStore.getState

export const findTab = (tabId: string | null): Tab | undefined => current().tabs.find(({ id }) => id === tabId)

export function mustTab(tabId: string): Tab {
  const tab = findTab(tabId)
  if (!tab) throw internalError('NOT_FOUND', `No tab ${tabId}`)
  return tab
}

export const activeTab = ({ tabs, activeTabId } = current()): Tab | undefined =>
  tabs.find(({ id }) => id === activeTabId)

export const tabOfPane = (paneId: string): Tab | undefined =>
  current().tabs.find(({ layout }) => leafIds(layout).includes(paneId))

export function checkPaneCount(count: number): void {
  if (count > MAX_PANES) throw new PaneLimitError()
}

interface Change {
  tabs?: Tab[]
  /** New and changed panes. */
  panes?: Pane[]
  activeTabId?: string | null
}

/**
 * The only function that changes the store, in one step: a pane that was missing for a moment would lose its session.
 * Removes panes that are in no layout, corrects titles and focus, and keeps the identity of unchanged objects.
 */
export function commit({
  tabs = current().tabs,
  panes: changed = [],
  activeTabId = current().activeTabId,
}: Change): void {
  const before = current()
  const known: Panes = { ...before.panes, ...Object.fromEntries(changed.map((pane) => [pane.paneId, pane])) }
  const paneIds = tabs.flatMap(({ layout }) => leafIds(layout))
  const hasSamePanes = changed.length === 0 && paneIds.length === Object.keys(before.panes).length
  const panes = hasSamePanes ? before.panes : Object.fromEntries(paneIds.map((id) => [id, known[id]!]))
  const settled = tabs.map((tab) => finalize(tab, panes))
  const hasSameTabs = settled.length === before.tabs.length && settled.every((tab, at) => tab === before.tabs[at])
  useTabsStore.setState({ tabs: hasSameTabs ? before.tabs : settled, panes, activeTabId })
}

/** Applies the change, and makes the tab active and visible in the same step. */
export function activate(tabId: string, change: Change = {}): void {
  commit({ ...change, activeTabId: tabId })
  useUiStore.getState().showTabs()
}

/** All tabs, with this one replacing its previous version. */
export const withTab = (tab: Tab, tabs = current().tabs): Tab[] =>
  tabs.map((other) => (other.id === tab.id ? tab : other))

/** All tabs, with new ones after the given tab or at the end. */
export function withTabsAfter(afterId: string | null, added: Tab[], tabs = current().tabs): Tab[] {
  const at = tabs.findIndex(({ id }) => id === afterId)
  return tabs.toSpliced(at < 0 ? tabs.length : at + 1, 0, ...added)
}

export const replaceTab = (tab: Tab, panes: Pane[] = []): void => commit({ tabs: withTab(tab), panes })

export function newTab(layout: Layout, focusedPaneId = leafIds(layout)[0]!): Tab {
  return {
    id: newId(),
    title: '',
    customTitle: false,
    layout,
    focusedPaneId,
    viewMode: 'split',
    broadcast: false,
    template: null,
    savedSnapshot: null,
  }
}

/** Adds a tab after the active one and shows it. Returns its id. */
export function insertTab(layout: Layout, panes: Pane[], focus?: string): string {
  const tab = newTab(layout, focus)
  activate(tab.id, { tabs: withTabsAfter(current().activeTabId, [tab]), panes: panes.map(openedHere) })
  return tab.id
}

function openedHere(pane: Pane): Pane {
  const openedFrom = useUiStore.getState().view === 'tabs' ? activeTab()?.focusedPaneId : null
  return { ...pane, openedFrom }
}

/** Returns the id of the pane's tab. */
export function placePane(pane: Pane, { tabId, split, newWorkspace }: Placement = {}): string {
  const target = newWorkspace ? undefined : tabId ? mustTab(tabId) : split && activeTab()
  if (!target) return insertTab(leaf(pane.paneId), [pane])
  checkPaneCount(countLeaves(target.layout) + 1)
  const layout = splitPane(target.layout, target.focusedPaneId, pane.paneId, split ?? 'right')
  const tabs = withTab({ ...target, layout, focusedPaneId: pane.paneId })
  activate(target.id, { tabs, panes: [openedHere(pane)] })
  return target.id
}

function finalize(tab: Tab, panes: Panes): Tab {
  const [first, ...others] = leafIds(tab.layout) as [string, ...string[]]
  const focusedPaneId = others.includes(tab.focusedPaneId) ? tab.focusedPaneId : first
  const names = `${panes[first]?.title ?? ''}${others.length > 0 ? ` +${others.length}` : ''}`
  const automatic = tab.template?.name ?? names
  const title = tab.customTitle ? tab.title : automatic
  return focusedPaneId === tab.focusedPaneId && title === tab.title ? tab : { ...tab, focusedPaneId, title }
}
