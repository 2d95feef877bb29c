import { askToClose, openDialog } from './dialogs.ts'
import { paneStatus } from './status.ts'
import { tabOps } from './tab-ops.ts'
import { tabs } from './tabs.ts'

// Every way a person closes something passes here: it closes at once, or after a question when work would be lost.

export const tabHasRunningCommand = (tabId: string): boolean =>
  tabOps.terminalPanesOf(tabId).some(({ paneId }) => paneStatus(paneId).running)

export function requestCloseTab(id: string): void {
  if (!tabHasRunningCommand(id)) return tabs.closeTab(id)
  askToClose('tab', id, tabOps.getTab(id)!.title)
}

export function requestCloseTabs(tabIds: string[]): void {
  const running = tabIds.filter(tabHasRunningCommand).map((id) => tabOps.getTab(id)!.title)
  if (running.length > 0) openDialog({ kind: 'confirmCloseMany', tabIds, running })
  else for (const id of tabIds) tabs.closeTab(id)
}

export function requestClosePane(id: string): void {
  const pane = tabs.getPane(id)
  if (pane?.kind !== 'terminal' || !paneStatus(id).running) return tabs.closePane(id)
  askToClose('pane', id, pane.title)
}
