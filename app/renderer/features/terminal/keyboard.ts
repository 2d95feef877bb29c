import { getController, focusTerminal } from '../../workspace/runtime/runtimes.ts'
import { tabOps } from '../../workspace/tab-ops.ts'

/** After a bar, a header or a tab has been used, typing goes on in the terminal on screen. */
export function returnKeyboard(): void {
  const pane = tabOps.focusedPane()
  if (pane && tabOps.isPaneVisible(pane.paneId)) focusTerminal(pane.paneId)
}

/** The same, for a menu that puts the focus back itself. */
export function keyboardTarget(): HTMLElement | undefined {
  const pane = tabOps.focusedPane()
  return pane && tabOps.isPaneVisible(pane.paneId) ? getController(pane.paneId)?.raw.textarea : undefined
}
