import { stepFontSize } from '#core-model/appearance/fonts'
import type { ActionId } from '#core-model/settings/shortcuts'
import { registerAction } from '../../commands/actions.ts'
import { isSftpPicker, workspaceVisible } from '../../frame/navigation.ts'
import { i18n } from '../../i18n/i18n.ts'
import { forgetKept } from '../../state/kept.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { clearSessionAppearance, setSessionAppearance } from '../../workspace/appearance.ts'
import { firstControl } from '../../kit/layers/focus.ts'
import { usesKeyboard } from '../../kit/layers/keyboard.ts'
import { requestClosePane } from '../../workspace/close-requests.ts'
import { openOnce } from '../../workspace/dialogs.ts'
import { type SplitSide, leafIds } from '../../workspace/layout.ts'
import { notifyError, notifyPaneLimit } from '../../workspace/notices.ts'
import { openLocalTerminal } from '../../workspace/open-local.ts'
import { effectiveAppearanceOf } from '../../workspace/runtime/look.ts'
import { focusTerminal, getController } from '../../workspace/runtime/runtimes.ts'
import { isSavableTab } from '../../workspace/saved-tabs.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { type Tab, activeTab } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { updateTemplate } from '../../workspace/templates.ts'
import {
  openSidePanel,
  setFindPane,
  toggleSidePanel,
  toggleSidePanelTab,
  toggleTabMenu,
  useTerminalUi,
} from '../../workspace/terminal-ui.ts'
import { returnKeyboard } from './keyboard.ts'

export function closeFind(paneId: string): void {
  setFindPane(null)
  forgetKept(paneId)
  focusTerminal(paneId)
}

/** Opens another session to the same target beside this one. */
export function splitPane(paneId: string, side: SplitSide): void {
  try {
    tabs.focusPane(paneId)
    tabOps.splitFocused(side)
  } catch (error) {
    notifyPaneLimit(error)
  }
}

/** Focuses the pane first, because the side panel works on the focused one. */
export function showSnippets(paneId: string): void {
  tabs.focusPane(paneId)
  moveKeyboardWith(() => openSidePanel('snippets'))
}

/** In a terminal Tab belongs to the shell, so the focus needs another way to what stands around it. */
export function leaveTerminal(paneId: string): void {
  firstControl(document.querySelector(`[data-pane="${CSS.escape(paneId)}"] > header`))?.focus({ focusVisible: true })
}

let focusedBefore: Element | null = null

export function startRenaming(renamingTabId: string): void {
  focusedBefore = document.activeElement
  useTerminalUi.setState({ renamingTabId })
}

export function endRenaming(rename?: () => void): void {
  // If the person has clicked elsewhere, the focus stays there.
  const tab = document.activeElement?.closest<HTMLElement>('[role=tab]')
  rename?.()
  useTerminalUi.setState({ renamingTabId: null })
  if (!tab) return
  returnKeyboard()
  // Files have no terminal that takes the focus.
  const isBack = !tab.contains(document.activeElement)
  if (!isBack) (focusedBefore instanceof HTMLElement && focusedBefore.isConnected ? focusedBefore : tab).focus()
}

/** False for a file pane that has no host yet. */
export const canDuplicate = ({ layout }: Tab): boolean =>
  !leafIds(layout)
    .map(tabs.getPane)
    .some((pane) => pane && isSftpPicker(pane))

/** A tab that is broadcasting can always stop. */
export const canBroadcast = ({ id, broadcast }: Tab): boolean => broadcast || tabOps.terminalPanesOf(id).length > 1

export function registerTerminalActions(): () => void {
  return stopAll(
    registerAction('terminal.local', () => openLocalTerminal()),
    registerAction('terminal.serial', () => openOnce({ kind: 'serial' })),
    registerAction('terminal.sidePanel', () => moveKeyboardWith(toggleSidePanel)),
    ...(['snippets', 'themes'] as const).map((tab) =>
      registerAction(
        `terminal.${tab}`,
        () => focusedTerminal() !== undefined && moveKeyboardWith(() => toggleSidePanelTab(tab)),
      ),
    ),

    onVisibleTab('tab.rename', ({ id }) => startRenaming(id)),
    onVisibleTab('tab.duplicate', (tab) => canDuplicate(tab) && tabs.duplicateTab(tab.id)),
    onVisibleTab('tab.menu', toggleTabMenu),
    onVisibleTab('workspace.save', saveWorkspace),
    onVisibleTab('tab.splitIntoTabs', ({ id }) => tabOps.splitTabIntoTabs(id)),
    onVisibleTab('broadcast.toggle', (tab) => canBroadcast(tab) && tabs.setBroadcast(tab.id, !tab.broadcast)),
    onVisibleTab('workspace.toggleMode', ({ id }) => tabs.toggleViewMode(id)),
    onVisibleTab('pane.splitRight', (tab) => splitPane(tab.focusedPaneId, 'right')),
    onVisibleTab('pane.splitDown', (tab) => splitPane(tab.focusedPaneId, 'down')),
    onVisibleTab('pane.focusLeft', () => tabOps.focusDirection('left')),
    onVisibleTab('pane.focusRight', () => tabOps.focusDirection('right')),
    onVisibleTab('pane.focusUp', () => tabOps.focusDirection('up')),
    onVisibleTab('pane.focusDown', () => tabOps.focusDirection('down')),
    onVisibleTab('pane.close', (tab) => requestClosePane(tab.focusedPaneId)),
    onVisibleTab('pane.moveToNewTab', (tab) => tabOps.movePaneToNewTab(tab.focusedPaneId)),
    onVisibleTab('pane.leave', (tab) => leaveTerminal(tab.focusedPaneId)),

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

/** On other screens, the key is not handled. */
function onVisibleTab(id: ActionId, act: (tab: Tab) => void): () => void {
  return registerAction(id, () => {
    const isVisible = workspaceVisible()
    if (isVisible) act(activeTab()!)
    return isVisible
  })
}

/** Handled even without a terminal, because the browser would search or zoom the page. */
function onFocusedTerminal(id: ActionId, act: (paneId: string) => void): () => void {
  return registerAction(id, () => {
    const paneId = focusedTerminal()
    if (paneId) act(paneId)
  })
}

function focusedTerminal(): string | undefined {
  const pane = tabOps.focusedPane()
  return workspaceVisible() && pane?.kind === 'terminal' ? pane.paneId : undefined
}

/** A panel that a key opens gets the focus; one that closes may have had it. */
function moveKeyboardWith(togglePanel: () => void): void {
  togglePanel()
  if (!useTerminalUi.getState().sidePanelOpen) returnKeyboard()
  else useTerminalUi.setState({ sidePanelTakesFocus: usesKeyboard() })
}

/** Updates the workspace that the tab was opened from; without one, asks for a name. */
function saveWorkspace(tab: Tab): void {
  const { id, template } = tab
  if (!isSavableTab(tab)) notifyError(i18n.t('terminal:templates.notSavable'), i18n.t('terminal:templates.saveFailed'))
  else if (template) updateTemplate(id).catch(notifyError)
  else openOnce({ kind: 'saveTemplate', tabId: id })
}

/** At its limit, the size stays the one of the settings. */
function zoom(paneId: string, steps: number): void {
  const { fontSize: before } = effectiveAppearanceOf(paneId)
  const fontSize = stepFontSize(before, steps, 'desktop')
  if (fontSize !== before) setSessionAppearance(paneId, { fontSize })
}
