import { connectSummary, formatConnectText } from '../format/connect.ts'
import { useConnectProgress } from './connect-progress.ts'
import type { Pane } from './panes.ts'

/** "Connected in 0.4 s", for the first seconds after a remote terminal has connected. */
export function useConnectSummary(pane: Pane): string | undefined {
  const id = pane.kind === 'terminal' ? pane.sessionId : null
  const progress = useConnectProgress(({ byId, summaries }) => (id && summaries[id] ? byId[id] : undefined))
  if (!progress || progress.protocol === 'local' || progress.protocol === 'serial') return undefined
  const summary = connectSummary(progress)
  return summary && formatConnectText(summary)
}
