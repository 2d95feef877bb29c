import { create } from 'zustand'

export type AiTool = 'command' | 'ask'

export interface AiPanel {
  /** The terminal that it works for. */
  paneId: string
  tab: AiTool
  /** The terminal's selected text as the panel was opened. */
  selection: string
  /** A request to write a command for at once. */
  request?: string
}

/** One panel in each window. */
export const useAiPanel = create<{ panel: AiPanel | null }>(() => ({ panel: null }))

export const showAiPanel = (panel: AiPanel | null): void => useAiPanel.setState({ panel })
