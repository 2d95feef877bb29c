import { lazyNamed } from '../../frame/lazy.ts'
import { workspaceVisible } from '../../frame/navigation.ts'
import { useAiState } from '../../workspace/ai/availability.ts'
import { showAiPanel, useAiPanel } from '../../workspace/ai/panel.ts'
import { useAiPreview } from '../../workspace/ai/preview.ts'
import { runAi } from '../../workspace/ai/run.ts'
import { tabOps } from '../../workspace/tab-ops.ts'

const AiPanel = lazyNamed(() => import('./AiPanel.tsx'), 'AiPanel')
const AiSendPreview = lazyNamed(() => import('./AiSendPreview.tsx'), 'AiSendPreview')

/** Hides the panel while AI is not ready, and shows it again afterwards. */
export function AiPanelHost() {
  const panel = useAiPanel((state) => state.panel)
  const isReady = useAiState() === 'ready'
  return panel && isReady && <AiPanel {...panel} />
}

export function AiPreviewHost() {
  const current = useAiPreview((state) => state.current)
  // Keyed by nonce, because one request may replace another.
  return current && <AiSendPreview key={current.preview.nonce} {...current} />
}

/** For the focused terminal. Returns false if there is none or AI is off, so that the key goes on to the terminal. */
export function toggleAiPanel(): boolean {
  const pane = workspaceVisible() ? tabOps.focusedPane() : undefined
  if (pane?.kind !== 'terminal') return false
  if (!useAiPanel.getState().panel) return runAi(pane.paneId, 'command')
  showAiPanel(null)
  return true
}
