import { i18n } from '../../i18n/i18n.ts'
import type { TerminalPane } from '../panes.ts'
import { paneStatus, useConnectedPanes } from '../status.ts'
import { tabOps } from '../tab-ops.ts'
import { tabOfPane, useTabsStore } from '../tabs-store.ts'
import { type Snippet, isMacro } from './sending.ts'
import type { SendTarget } from './typing.ts'

/** In the order of the tabs. */
export const connectedTerminals = (panes = tabOps.allTerminalPanes()): TerminalPane[] =>
  panes.filter(({ paneId }) => paneStatus(paneId).state === 'ready')

/** For something that is sent from this terminal. Null if it is not connected. A macro runs in one terminal only. */
export function targetAt(paneId: string, snippet?: Pick<Snippet, 'kind'>): SendTarget | null {
  const tab = tabOfPane(paneId)
  const inTab = tab ? connectedTerminals(tabOps.terminalPanesOf(tab.id)) : []
  const own = inTab.find((pane) => pane.paneId === paneId)
  if (!own) return null
  const panes = tab?.broadcast && !(snippet && isMacro(snippet)) ? inTab : [own]
  const count = panes.length
  const names = panes.map(({ title }) => title).join(', ')
  return {
    paneId,
    paneIds: panes.map((pane) => pane.paneId),
    label: count > 1 ? i18n.t('terminal:broadcast.targets', { count, names }) : own.title,
  }
}

/**
 * For a snippet that is sent from another screen: the terminal that had the focus last or, if that is not connected, the
 * only one that is.
 */
export function targetOf(snippet: Pick<Snippet, 'kind'>): SendTarget | null {
  const connected = connectedTerminals()
  const focusedId = tabOps.focusedPane()?.paneId
  const only = connected.length === 1 ? connected[0] : undefined
  const pane = connected.find(({ paneId }) => paneId === focusedId) ?? only
  return pane ? targetAt(pane.paneId, snippet) : null
}

/** Renders the component again when the target changes. */
export function useTargetOf(snippet: Pick<Snippet, 'kind'>): SendTarget | null {
  useConnectedPanes()
  useTabsStore()
  return targetOf(snippet)
}
