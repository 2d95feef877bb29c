import { lazy } from 'react'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { useTerminalUi } from '../../workspace/terminal-ui.ts'

const SessionAppearancePanel = lazy(() => import('./SessionAppearancePanel.tsx'))

export function SessionAppearanceHost() {
  const paneId = useTerminalUi(({ appearancePaneId }) => appearancePaneId)
  const isOpen = useTabsStore(({ panes }) => paneId !== null && paneId in panes)
  return isOpen && paneId && <SessionAppearancePanel key={paneId} paneId={paneId} />
}
