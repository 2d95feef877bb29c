import { create } from 'zustand'

export type AiTool = 'command' | 'ask'

export interface AiPanel {
  /** The terminal that the panel works with. */
  paneId: string
  tab: AiTool
  /** The text that was selected in the terminal when the panel opened. */
  selection: string
  /** A request for a command to send immediately. */
  request?: string
}

/** There is one panel in each window. */
export const useAiPanel = create<{ panel: AiPanel | null }>(() => ({ panel: null }))

export const showAiPanel = (panel: AiPanel | null): void => useAiPanel.setState({ panel })
