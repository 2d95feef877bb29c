import { useShallow } from 'zustand/react/shallow'
import { useConnectedPanes } from '../status.ts'
import { activeTab, useTabsStore } from '../tabs-store.ts'

/** The terminal that a snippet would be sent to. */
export interface RunTarget {
  paneId: string
  label: string
}

/** The terminal that had the focus last or, if that is not connected, the only one that is. */
export function useRunTarget(): RunTarget | null {
  const connected = useConnectedPanes()
  return useTabsStore(
    useShallow((workspace) => {
      const focusedId = activeTab(workspace)?.focusedPaneId ?? ''
      const only = connected.length === 1 ? connected[0]! : ''
      const pane = workspace.panes[connected.includes(focusedId) ? focusedId : only]
      return pane?.kind === 'terminal' ? { paneId: pane.paneId, label: pane.title } : null
    }),
  )
}
