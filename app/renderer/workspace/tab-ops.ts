import { internalError } from '#core-model/errors'
import { useUiStore } from '../state/ui.ts'
import {
  type Direction,
  type SplitSide,
  countLeaves,
  gridLayout,
  leaf,
  leafIds,
  mergeLayouts,
  neighbor,
  removePane,
  setSplitSizes,
  swapPanes,
} from './layout.ts'
import { type Pane, type TerminalPane, type TerminalSpec, terminalPane } from './panes.ts'
import {
  type Tab,
  activate,
  activeTab,
  checkPaneCount,
  findTab,
  insertTab,
  mustTab,
  newTab,
  placePane,
  replaceTab,
  tabOfPane,
  useTabsStore,
  withTab,
  withTabsAfter,
} from './tabs-store.ts'
import { tabs } from './tabs.ts'

const current = useTabsStore.getState

/** Rearranges panes within and between tabs. A moved pane keeps its id, and so its session and content. */
export const tabOps = {
  /** Opens a second terminal for the same target. Returns its id, or null if the focused pane is no terminal. */
  splitFocused(split: SplitSide, tabId = tabs.activeTabId()): string | null {
    const tab = findTab(tabId)
    const pane = tab && tabs.getPane(tab.focusedPaneId)
    if (!tab || pane?.kind !== 'terminal') return null
    return tabs.openSession(pane.spec, { tabId: tab.id, split, fromPaneId: pane.paneId })
  },

  /** Returns whether the focus has moved. */
  focusDirection(direction: Direction, tabId = tabs.activeTabId()): boolean {
    const tab = findTab(tabId)
    if (!tab) return false
    const target =
      tab.viewMode === 'focus' ? nextInTurn(tab, direction) : neighbor(tab.layout, tab.focusedPaneId, direction)
    if (target) tabs.focusPane(target)
    return target !== null
  },

  setSizes(tabId: string, path: number[], sizes: number[]): void {
    const tab = findTab(tabId)
    if (tab) replaceTab({ ...tab, layout: setSplitSizes(tab.layout, path, sizes) })
  },

  swapPanes(tabId: string, a: string, b: string): void {
    const tab = findTab(tabId)
    // One of the panes may have closed during the drag.
    if (tab && tabOfPane(a) === tab && tabOfPane(b) === tab) replaceTab({ ...tab, layout: swapPanes(tab.layout, a, b) })
  },

  /** Moves the panes of all tabs into the first one. Whoever types in one of them goes on there. Returns the tab's id. */
  mergeTabs(tabIds: string[]): string {
    const [first, ...others] = [...new Set(tabIds)].map(mustTab)
    if (!first || others.length === 0) return first?.id ?? ''
    const { focusedPaneId } = others.find(({ id }) => id === tabs.activeTabId()) ?? first
    const layout = others.reduce((merged, tab) => mergeLayouts(merged, tab.layout), first.layout)
    checkPaneCount(countLeaves(layout))
    activate(first.id, { tabs: withTab({ ...first, layout, focusedPaneId }).filter((tab) => !others.includes(tab)) })
    return first.id
  },

  movePaneToTab(paneId: string, targetTabId: string): void {
    const source = tabOfPane(paneId)
    const target = findTab(targetTabId)
    if (!source || !target || source === target) return
    const layout = mergeLayouts(target.layout, leaf(paneId))
    checkPaneCount(countLeaves(layout))
    const strip = withTab({ ...target, layout, focusedPaneId: paneId })
    const rest = removePane(source.layout, paneId)
    activate(target.id, {
      tabs: rest ? withTab({ ...source, layout: rest }, strip) : strip.filter((tab) => tab !== source),
    })
  },

  /** Returns the id of the pane's tab. */
  movePaneToNewTab(paneId: string): string | null {
    const source = tabOfPane(paneId)
    const layout = source && removePane(source.layout, paneId)
    if (!source || !layout) return source?.id ?? null
    const tab = offshoot(source, paneId)
    activate(tab.id, { tabs: withTabsAfter(source.id, [tab], withTab({ ...source, layout })) })
    return tab.id
  },

  /** Gives each pane its own tab. Returns their ids, starting with the given one. */
  splitTabIntoTabs(tabId: string): string[] {
    const source = mustTab(tabId)
    const [first, ...others] = leafIds(source.layout)
    const added = others.map((paneId) => offshoot(source, paneId))
    const focused = added.find((tab) => tab.focusedPaneId === source.focusedPaneId) ?? source
    activate(focused.id, { tabs: withTabsAfter(tabId, added, withTab({ ...source, layout: leaf(first!) })) })
    return [tabId, ...added.map(({ id }) => id)]
  },

  /** The pane's id comes from joining the share; joining again shows the same pane. */
  openShareGuest(shareId: string, paneId: string, title: string): string {
    if (tabs.getPane(paneId)) tabs.focusPane(paneId)
    else placePane({ kind: 'share', paneId, title, shareId })
    return paneId
  },

  /** Opens one tab with a grid of sessions, and returns its id. */
  openWorkspace(specs: TerminalSpec[]): string {
    if (specs.length === 0) throw internalError('VALIDATION', 'No sessions to open')
    checkPaneCount(specs.length)
    const panes = specs.map((spec) => terminalPane(spec, current().panes))
    return insertTab(gridLayout(panes.map(({ paneId }) => paneId)), panes)
  },

  allTerminalPanes: (): TerminalPane[] => current().tabs.flatMap(({ id }) => tabOps.terminalPanesOf(id)),

  terminalPanesOf(tabId: string): TerminalPane[] {
    const tab = findTab(tabId)
    return (tab ? leafIds(tab.layout) : []).map(tabs.getPane).filter((pane) => pane?.kind === 'terminal')
  },

  isPaneVisible(paneId: string): boolean {
    const tab = activeTab()
    if (!tab || useUiStore.getState().view !== 'tabs') return false
    return tab.viewMode === 'split' ? leafIds(tab.layout).includes(paneId) : tab.focusedPaneId === paneId
  },

  /** The order in which to connect: whoever looks at a terminal waits for it. */
  inViewFirst: (paneIds: string[]): string[] =>
    paneIds.toSorted((a, b) => Number(tabOps.isPaneVisible(b)) - Number(tabOps.isPaneVisible(a))),

  /** Whether what is typed goes to this pane, unless something covers it. */
  hasKeyboard: (paneId: string): boolean => tabOps.focusedPane()?.paneId === paneId && tabOps.isPaneVisible(paneId),

  focusedPane(): Pane | undefined {
    const tab = activeTab()
    return tab && tabs.getPane(tab.focusedPaneId)
  },
}

/** With only one pane visible there are no sides: right and down mean the next one, left and up the previous one. */
function nextInTurn({ layout, focusedPaneId }: Tab, direction: Direction): string | null {
  const paneIds = leafIds(layout)
  const step = direction === 'right' || direction === 'down' ? 1 : -1
  return paneIds.length > 1 ? paneIds.at((paneIds.indexOf(focusedPaneId) + step) % paneIds.length)! : null
}

const offshoot = ({ broadcast, color }: Tab, paneId: string): Tab => ({
  ...newTab(leaf(paneId)),
  broadcast,
  ...(color && { color }),
})
