import { stepFontSize } from '#core-model/appearance/fonts'
import type { ActionId } from '#core-model/settings/shortcuts'
import { registerAction } from '../../commands/actions.ts'
import { workspaceVisible } from '../../frame/navigation.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { clearSessionAppearance, setSessionAppearance } from '../../workspace/appearance.ts'
import { requestClosePane } from '../../workspace/close-requests.ts'
import type { SplitSide } from '../../workspace/layout.ts'
import { notifyPaneLimit } from '../../workspace/notices.ts'
import { openLocalTerminal } from '../../workspace/open-local.ts'
import { effectiveAppearanceOf } from '../../workspace/runtime/look.ts'
import { focusTerminal, getController } from '../../workspace/runtime/runtimes.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { type Tab, activeTab } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { setFindPane, useTerminalUi } from '../../workspace/terminal-ui.ts'

export function closeFind(paneId: string): void {
  setFindPane(null)
  focusTerminal(paneId)
}

/** A second session to the same target, beside this one. */
export function splitPane(paneId: string, side: SplitSide): void {
  try {
    tabs.focusPane(paneId)
    tabOps.splitFocused(side)
  } catch (error) {
    notifyPaneLimit(error)
  }
}

export function registerTerminalActions(): () => void {
  return stopAll(
    registerAction('terminal.local', () => openLocalTerminal()),

    onVisibleTab('tab.duplicate', ({ id }) => tabs.duplicateTab(id)),
    onVisibleTab('tab.splitIntoTabs', ({ id }) => tabOps.splitTabIntoTabs(id)),
    onVisibleTab('broadcast.toggle', ({ id, broadcast }) => tabs.setBroadcast(id, !broadcast)),
    onVisibleTab('workspace.toggleMode', ({ id }) => tabs.toggleViewMode(id)),
    onVisibleTab('pane.splitRight', (tab) => splitPane(tab.focusedPaneId, 'right')),
    onVisibleTab('pane.splitDown', (tab) => splitPane(tab.focusedPaneId, 'down')),
    onVisibleTab('pane.focusLeft', () => tabOps.focusDirection('left')),
    onVisibleTab('pane.focusRight', () => tabOps.focusDirection('right')),
    onVisibleTab('pane.focusUp', () => tabOps.focusDirection('up')),
    onVisibleTab('pane.focusDown', () => tabOps.focusDirection('down')),
    onVisibleTab('pane.close', (tab) => requestClosePane(tab.focusedPaneId)),
    onVisibleTab('pane.moveToNewTab', (tab) => tabOps.movePaneToNewTab(tab.focusedPaneId)),

    onFocusedTerminal('terminal.find', (id) =>
      useTerminalUi.getState().findPaneId === id ? closeFind(id) : setFindPane(id),
    ),
    onFocusedTerminal('terminal.clear', (id) => getController(id)?.clear()),
    onFocusedTerminal('terminal.reset', (id) => getController(id)?.reset()),
    onFocusedTerminal('zoom.in', (id) => zoom(id, 1)),
    onFocusedTerminal('zoom.out', (id) => zoom(id, -1)),
    onFocusedTerminal('zoom.reset', (id) => clearSessionAppearance(id, 'fontSize')),
  )
}

/** On any other screen the key goes on to the page. */
function onVisibleTab(id: ActionId, act: (tab: Tab) => void): () => void {
  return registerAction(id, () => {
    const isVisible = workspaceVisible()
    if (isVisible) act(activeTab()!)
    return isVisible
  })
}

/** The key is taken even without a terminal: the browser would search or zoom the page for it. */
function onFocusedTerminal(id: ActionId, act: (paneId: string) => void): () => void {
  return registerAction(id, () => {
    const pane = tabOps.focusedPane()
    if (workspaceVisible() && pane?.kind === 'terminal') act(pane.paneId)
  })
}

function zoom(paneId: string, steps: number): void {
  setSessionAppearance(paneId, { fontSize: stepFontSize(effectiveAppearanceOf(paneId).fontSize, steps, 'desktop') })
}
