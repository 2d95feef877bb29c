/*
 * Builds the menu of a terminal pane, and the connection entries that a tab menu can share.
 * Enabled states come from the pane's status, protocol and session id at the time of building, so
 * the entries must be built again when these change. The entry helper used here marks each action
 * as moving the focus, so it runs after the menu has restored it.
 */
import type { TFunction } from 'i18next'
import type { MenuEntry } from '../../../kit/layers/menu-entries.ts'
import { requestClosePane } from '../../../workspace/close-requests.ts'
import { type TerminalPane, hostIdOf } from '../../../workspace/panes.ts'
import { getController } from '../../../workspace/runtime/runtimes.ts'
import {
  type SessionRef,
  disconnectSession,
  openSftpFor,
  reconnectSession,
  shareSession,
  showConnectionLog,
} from '../../../workspace/session-actions.ts'
import { registeredEntries } from '../../../workspace/session-menu-entries.ts'
import { paneStatus } from '../../../workspace/status.ts'
import { tabOps } from '../../../workspace/tab-ops.ts'
import type { Tab } from '../../../workspace/tabs-store.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { openSidePanel, setFindPane } from '../../../workspace/terminal-ui.ts'
import { splitPane } from '../actions.ts'
import { entry, separator } from './live-entries.ts'

/**
 * Decides which of reconnect and disconnect is offered. A state that is not listed counts as
 * disconnected.
 */
const LIVE_STATES: ReadonlySet<string> = new Set(['ready', 'connecting', 'authenticating', 'reconnecting'])

/**
 * Everything targets the given pane, focused or not. Moving it to a new tab is enabled only while
 * its tab is split.
 */
export function sessionMenuEntries(t: TFunction<'terminal'>, pane: TerminalPane, tab: Tab): MenuEntry[] {
  const { paneId } = pane
  const { reconnect, disconnect, sftp, share, log, clear, reset } = terminalEntries(t, pane)
  return [
    // A pane without a status is about to connect automatically.
    { ...reconnect, disabled: reconnect.disabled || paneStatus(paneId).state === 'idle' },
    disconnect,
    sftp,
    separator('s1'),
    log,
    entry('find', t('sessionMenu.find'), () => setFindPane(paneId)),
    clear,
    reset,
    entry('snippets', t('side.snippets'), () => openSnippets(paneId)),
    ...registeredEntries('session', pane),
    separator('s2'),
    share,
    entry('splitRight', t('menu.splitRight'), () => splitPane(paneId, 'right')),
    entry('splitDown', t('menu.splitDown'), () => splitPane(paneId, 'down')),
    entry('moveToNewTab', t('menu.moveToNewTab'), () => tabOps.movePaneToNewTab(paneId), tab.layout.type === 'split'),
    separator('s3'),
    { ...entry('close', t('menu.closePane'), () => requestClosePane(paneId)), danger: true },
  ]
}

/** Focuses the pane first, because the side panel works on the focused one. */
function openSnippets(paneId: string): void {
  // In the other order the panel would open while a different pane may still have the focus.
  tabs.focusPane(paneId)
  openSidePanel('snippets')
}

/** Entries of both the session menu and the tab menu. All disabled without a terminal. */
export function terminalEntries(t: TFunction<'terminal'>, pane: TerminalPane | undefined) {
  // For a pane that is 'ready', disconnect is enabled and reconnect is not. Without a pane this is
  // false, and offer disables both.
  const isLive = pane !== undefined && LIVE_STATES.has(paneStatus(pane.paneId).state)
  // Only SSH panes with a session id can open files, whereas sharing needs just the session id.
  const hasFiles = pane?.spec.protocol === 'ssh' && pane.sessionId !== null
  const terminal = pane && getController(pane.paneId)
  // Hands the action a copy of the pane with the host id filled in, as it was when the menu was
  // built.
  const offer = (id: string, label: string, act: (session: SessionRef) => unknown, isEnabled = true) =>
    entry(id, label, () => pane && act({ ...pane, hostId: hostIdOf(pane) }), pane !== undefined && isEnabled)
  return {
    reconnect: offer('reconnect', t('tabs.reconnect'), reconnectSession, !isLive),
    disconnect: offer('disconnect', t('tabs.disconnect'), disconnectSession, isLive),
    sftp: offer('sftp', t('menu.openSftp'), openSftpFor, hasFiles),
    share: offer('share', t('tabs.share'), shareSession, Boolean(pane?.sessionId)),
    log: offer('log', t('menu.connectionLog'), showConnectionLog),
    clear: offer('clear', t('tabs.clear'), () => terminal?.clear()),
    reset: offer('reset', t('tabs.reset'), () => terminal?.reset()),
  }
}
