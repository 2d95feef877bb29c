import { lazyNamed } from '../../frame/lazy.ts'
import { useAiState } from '../../workspace/ai/availability.ts'
import { useAiPanel } from '../../workspace/ai/panel.ts'

const AiPanel = lazyNamed(() => import('./AiPanel.tsx'), 'AiPanel')

/** Hides the panel while AI is not ready, and shows it again afterwards. */
export function AiPanelHost() {
  const panel = useAiPanel((state) => state.panel)
  const isReady = useAiState() === 'ready'
  return panel && isReady && <AiPanel {...panel} />
}
