import { workspaceVisible } from '../../frame/navigation.ts'
import { showAiPanel, useAiPanel } from '../../workspace/ai/panel.ts'
import { runAi } from '../../workspace/ai/run.ts'
import { tabOps } from '../../workspace/tab-ops.ts'

/** For the focused terminal. Returns false if there is none or AI is off, so that the key goes on to the terminal. */
export function toggleAiPanel(): boolean {
  const pane = workspaceVisible() ? tabOps.focusedPane() : undefined
  if (pane?.kind !== 'terminal') return false
  if (!useAiPanel.getState().panel) return runAi(pane.paneId, 'command')
  showAiPanel(null)
  return true
}
