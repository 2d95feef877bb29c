import type { TerminalMenuMark } from '#contract/ipc/views/menu'
import { TERMINAL_MENU_MARK_ATTR, TERMINAL_MENU_PASTE_ID } from '#core-model/terminal/terminal-menu'
import { on } from '../../bridge.ts'
import { i18n } from '../../i18n/i18n.ts'
import { isAppBlocked } from '../../state/lock.ts'
import { requestClosePane } from '../../workspace/close-requests.ts'
import { copySelection } from '../../workspace/runtime/input.ts'
import { getController } from '../../workspace/runtime/runtimes.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { tabOfPane } from '../../workspace/tabs-store.ts'
import { setFindPane } from '../../workspace/terminal-ui.ts'
import { splitPane } from './actions.ts'

type Entry = { type: 'separator' } | { id: string; label: string; disabled?: boolean; run?: () => unknown }

/** The main process shows the menu, since only it can paste. The page leaves it the entries as the right-click passes. */
export function markMenu(paneId: string): void {
  getController(paneId)?.focus()
  // JSON leaves the functions out.
  const mark: TerminalMenuMark = { paneId, at: Date.now(), items: entriesOf(paneId) }
  document.documentElement.setAttribute(TERMINAL_MENU_MARK_ATTR, JSON.stringify(mark))
}

export function followMenuActions(paneId: string): () => void {
  return on('terminal.menuAction', (picked) => {
    if (picked.paneId !== paneId || isAppBlocked()) return
    for (const entry of entriesOf(paneId)) if ('id' in entry && entry.id === picked.id && !entry.disabled) entry.run?.()
  })
}

function entriesOf(paneId: string): Entry[] {
  const terminal = getController(paneId)
  const separator = { type: 'separator' } as const
  return [
    { id: 'copy', label: i18n.t('terminal:menu.copy'), run: () => copySelection(paneId) },
    { id: TERMINAL_MENU_PASTE_ID, label: i18n.t('terminal:menu.paste') },
    { id: 'selectAll', label: i18n.t('terminal:menu.selectAll'), run: () => terminal?.raw.selectAll() },
    separator,
    { id: 'find', label: i18n.t('terminal:menu.find'), run: () => setFindPane(paneId) },
    { id: 'clear', label: i18n.t('terminal:menu.clear'), run: () => terminal?.clear() },
    { id: 'reset', label: i18n.t('terminal:menu.reset'), run: () => terminal?.reset() },
    separator,
    { id: 'splitRight', label: i18n.t('terminal:menu.splitRight'), run: () => splitPane(paneId, 'right') },
    { id: 'splitDown', label: i18n.t('terminal:menu.splitDown'), run: () => splitPane(paneId, 'down') },
    {
      id: 'moveToNewTab',
      label: i18n.t('terminal:menu.moveToNewTab'),
      disabled: tabOfPane(paneId)?.layout.type !== 'split',
      run: () => tabOps.movePaneToNewTab(paneId),
    },
    separator,
    { id: 'close', label: i18n.t('terminal:menu.closePane'), run: () => requestClosePane(paneId) },
  ]
}
