/*
 * Shows the appearance panel for the pane chosen in the terminal UI state, as long as that pane
 * exists. The key gives each pane a fresh panel without leftover input.
 */
import { lazyNamed } from '../../frame/lazy.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { useTerminalUi } from '../../workspace/terminal-ui.ts'

const SessionAppearancePanel = lazyNamed(() => import('./SessionAppearancePanel.tsx'), 'SessionAppearancePanel')

export function SessionAppearanceHost() {
  const paneId = useTerminalUi(({ appearancePaneId }) => appearancePaneId)
  const isOpen = useTabsStore(({ panes }) => paneId !== null && paneId in panes)
  return isOpen && paneId && <SessionAppearancePanel key={paneId} paneId={paneId} />
}
