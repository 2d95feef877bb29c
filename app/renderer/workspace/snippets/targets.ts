import { useShallow } from 'zustand/react/shallow'
import { useIsConnected } from '../status.ts'
import { activeTab, useTabsStore } from '../tabs-store.ts'

/** The terminal that a snippet would be sent to. */
export interface RunTarget {
  paneId: string
  label: string
}

export function useRunTarget(): RunTarget | null {
  const focused = useTabsStore(
    useShallow((workspace) => {
      const pane = workspace.panes[activeTab(workspace)?.focusedPaneId ?? '']
      return pane?.kind === 'terminal' ? { paneId: pane.paneId, label: pane.title } : null
    }),
  )
  return useIsConnected(focused?.paneId) ? focused : null
}
