import { getController, focusTerminal } from '../../workspace/runtime/runtimes.ts'
import { tabOps } from '../../workspace/tab-ops.ts'

/** Returns the focus to the visible terminal after a bar, a header or a tab was used. */
export function returnKeyboard(): void {
  const pane = tabOps.focusedPane()
  if (pane && tabOps.isPaneVisible(pane.paneId)) focusTerminal(pane.paneId)
}

/** The element to focus, for a menu that restores the focus itself. */
export function keyboardTarget(): HTMLElement | undefined {
  const pane = tabOps.focusedPane()
  return pane && tabOps.isPaneVisible(pane.paneId) ? getController(pane.paneId)?.raw.textarea : undefined
}
