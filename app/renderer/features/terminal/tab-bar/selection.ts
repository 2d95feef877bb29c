import { notifyPaneLimit } from '../../../workspace/notices.ts'
import { tabOps } from '../../../workspace/tab-ops.ts'
import { findTab, useTabsStore } from '../../../workspace/tabs-store.ts'
import { useTerminalUi } from '../../../workspace/terminal-ui.ts'

// Tabs are selected to be grouped into one. The others are merged into the first selected one.

const select = (selectedTabIds: string[]): void => useTerminalUi.setState({ selectedTabIds })

/** Without tabs that have been closed. */
export const selectedTabs = (ids = useTerminalUi.getState().selectedTabIds): string[] => ids.filter(findTab)

export function clearSelection(): void {
  if (useTerminalUi.getState().selectedTabIds.length > 0) select([])
}

/** Selects all tabs from the active one to this one. */
export function selectRange(tabId: string): void {
  const { tabs, activeTabId } = useTabsStore.getState()
  const ids = tabs.map(({ id }) => id)
  const ends = [ids.indexOf(activeTabId ?? tabId), ids.indexOf(tabId)]
  select(ids.slice(Math.min(...ends), Math.max(...ends) + 1))
}

/** An empty selection means the active tab. */
export function toggleSelected(tabId: string): void {
  const selected = selectedTabs()
  const from = selected.length > 0 ? selected : [useTabsStore.getState().activeTabId ?? tabId]
  select(from.includes(tabId) ? from.filter((id) => id !== tabId) : [...from, tabId])
}

export function groupSelectedTabs(): void {
  try {
    tabOps.mergeTabs(selectedTabs())
    clearSelection()
  } catch (error) {
    notifyPaneLimit(error)
  }
}
