/*
 * Builds the menus of tabs and terminal panes from the current stores. Both menus take their
 * connection entries from terminalEntries, then add their own and those registered elsewhere. The
 * entries are snapshots: positions, enabled states and controllers are read while building, so
 * useLiveEntries builds them again after each store change while the menu is open. Shortcut hints
 * are added by withKey, and entries without a key of their own use entry directly.
 */
import type { TFunction } from 'i18next'
import { useEffect, useReducer } from 'react'
import { TAB_COLORS } from '#core-model/appearance/appearance'
import type { ActionId } from '#core-model/settings/shortcuts'
import { shortcutHintOf } from '../../commands/shortcuts.ts'
import { i18n } from '../../i18n/i18n.ts'
import type { ActionEntry, MenuEntry } from '../../kit/layers/menu-entries.ts'
import { currentSettings } from '../../state/settings.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { requestClosePane, requestCloseTab, requestCloseTabs } from '../../workspace/close-requests.ts'
import { openDialog } from '../../workspace/dialogs.ts'
import { type TerminalPane, hostIdOf } from '../../workspace/panes.ts'
import { getController } from '../../workspace/runtime/runtimes.ts'
import {
  type SessionRef,
  disconnectSession,
  openSftpFor,
  reconnectSession,
  shareSession,
  showConnectionLog,
} from '../../workspace/session-actions.ts'
import { registeredEntries, subscribeRegisteredEntries } from '../../workspace/session-menu-entries.ts'
import { paneStatus, useWorkspaceStatus } from '../../workspace/status.ts'
import { isSavableTab } from '../../workspace/saved-tabs.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { type Tab, useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { setFindPane } from '../../workspace/terminal-ui.ts'
import { canBroadcast, canDuplicate, leaveTerminal, showSnippets, splitPane, startRenaming } from './actions.ts'
import { arrangeEntry, joinEntry } from './arrange.ts'
import { entry, separator } from './menu-entry.ts'
import { groupSelectedTabs, selectedTabs } from './tab-bar/selection.ts'

/**
 * In these states a session can be disconnected but not reconnected. Any other state, idle
 * included, counts as not live.
 */
const LIVE_STATES: ReadonlySet<string> = new Set(['ready', 'connecting', 'authenticating', 'reconnecting'])

/**
 * Acts on the given tab, which need not be the active one. Entries about a terminal or a pane
 * apply to the focused pane of that tab.
 */
export function tabMenuEntries(t: TFunction<'terminal'>, tab: Tab): MenuEntry[] {
  const { id, broadcast } = tab
  const focused = tabs.getPane(tab.focusedPaneId)
  // The focused pane may be a file pane. Then the shared terminal entries stay visible but
  // disabled, and the registered ones are left out.
  const terminal = focused?.kind === 'terminal' ? focused : undefined
  // Moving and closing work on this order. For the middle one of tabs a, b and c the index is 1:
  // moving left targets 0, closing the others takes a and c, and closing to the right takes c.
  const strip = useTabsStore.getState().tabs.map((other) => other.id)
  const index = strip.indexOf(id)
  const selected = selectedTabs()
  const isSplit = tab.layout.type === 'split'
  // Grouping needs at least two selected tabs with this one among them. If two other tabs are
  // selected, the entry shows but is disabled.
  const canGroup = selected.length > 1 && selected.includes(id)

  return [
    entryWithKey('tab.rename', 'rename', t('tabs.rename'), () => startRenaming(id)),
    entryWithKey('tab.duplicate', 'duplicate', t('tabs.duplicate'), () => tabs.duplicateTab(id), canDuplicate(tab)),
    tabColorEntry(tab),
    separator('s0'),
    ...Object.values(terminalEntries(t, terminal)),
    ...(terminal ? registeredEntries('tab', terminal) : []),
    separator('s1'),
    entryWithKey(
      'broadcast.toggle',
      'broadcast',
      t(broadcast ? 'tabs.broadcastOff' : 'tabs.broadcastOn'),
      () => tabs.setBroadcast(id, !broadcast),
      canBroadcast(tab),
    ),
    entryWithKey(
      'workspace.toggleMode',
      'mode',
      t(tab.viewMode === 'split' ? 'tabs.focusMode' : 'tabs.splitMode'),
      () => tabs.toggleViewMode(id),
      isSplit,
    ),
    // Hidden for less than two tabs.
    ...(selected.length > 1
      ? [entry('group', t('tabs.groupSelected', { count: selected.length }), groupSelectedTabs, canGroup)]
      : []),
    entryWithKey('tab.splitIntoTabs', 'splitTabs', t('tabs.splitIntoTabs'), () => tabOps.splitTabIntoTabs(id), isSplit),
    entryWithKey(
      'workspace.save',
      'saveTemplate',
      t('tabs.saveTemplate'),
      () => openDialog({ kind: 'saveTemplate', tabId: id }),
      isSavableTab(tab),
    ),
    arrangeEntry(t, tab, tab.focusedPaneId),
    joinEntry(t, tab),
    entryWithKey(
      'pane.leave',
      'leave',
      t('actions.pane.leave'),
      () => leaveTerminal(tab.focusedPaneId),
      terminal !== undefined && tabOps.isPaneVisible(tab.focusedPaneId),
    ),
    separator('s2'),
    entry('moveLeft', t('tabs.moveLeft'), () => tabs.moveTab(id, index - 1), index > 0),
    entry('moveRight', t('tabs.moveRight'), () => tabs.moveTab(id, index + 1), index < strip.length - 1),
    separator('s3'),
    entryWithKey('tab.close', 'close', t('tabs.close'), () => requestCloseTab(id)),
    entry('closeOthers', t('tabs.closeOthers'), () => requestCloseTabs(strip.toSpliced(index, 1)), strip.length > 1),
    entry('closeRight', t('tabs.closeRight'), () => requestCloseTabs(strip.slice(index + 1)), index < strip.length - 1),
  ]
}

/**
 * An undefined color means that the tab takes the color of its host, while 'none' is a choice of
 * its own. The two must stay apart, or the wrong one would be checked.
 */
function tabColorEntry(tab: Tab): MenuEntry {
  // The undefined choice gets the id color-host, and 'none' gets color-none with a label from the
  // color names.
  const choice = (color: Tab['color']): MenuEntry => ({
    id: `color-${color ?? 'host'}`,
    label: i18n.t(color ? `common:tabColor.names.${color}` : 'common:tabColor.host'),
    checked: color === tab.color,
    onSelect: () => tabs.setTabColor(tab.id, color),
  })
  return {
    id: 'color',
    label: i18n.t('common:tabColor.label'),
    submenu: [choice(undefined), separator('color-sep'), choice('none'), ...TAB_COLORS.map(choice)],
  }
}

/**
 * Acts on the given pane even if another one in the tab has the focus. The tab serves to tell
 * whether there is a split to move the pane out of, and to arrange it.
 */
export function sessionMenuEntries(t: TFunction<'terminal'>, pane: TerminalPane, tab: Tab): MenuEntry[] {
  const { paneId } = pane
  // Picked by name, since this menu spreads the shared entries over several groups in another
  // order than the tab menu.
  const { reconnect, disconnect, sftp, share, log, clear, reset } = terminalEntries(t, pane)
  return [
    // A pane without a status is about to connect automatically.
    { ...reconnect, disabled: reconnect.disabled || paneStatus(paneId).state === 'idle' },
    disconnect,
    sftp,
    separator('s1'),
    log,
    entryWithKey('terminal.find', 'find', t('sessionMenu.find'), () => setFindPane(paneId)),
    clear,
    reset,
    entryWithKey('terminal.snippets', 'snippets', t('side.snippets'), () => showSnippets(paneId)),
    ...registeredEntries('session', pane),
    separator('s2'),
    share,
    entryWithKey('pane.splitRight', 'splitRight', t('menu.splitRight'), () => splitPane(paneId, 'right')),
    entryWithKey('pane.splitDown', 'splitDown', t('menu.splitDown'), () => splitPane(paneId, 'down')),
    entryWithKey(
      'pane.moveToNewTab',
      'moveToNewTab',
      t('menu.moveToNewTab'),
      () => tabOps.movePaneToNewTab(paneId),
      tab.layout.type === 'split',
    ),
    arrangeEntry(t, tab, paneId),
    separator('s3'),
    { ...entryWithKey('pane.close', 'close', t('menu.closePane'), () => requestClosePane(paneId)), danger: true },
  ]
}

/** Entries of both the session menu and the tab menu. All disabled without a terminal. */
function terminalEntries(t: TFunction<'terminal'>, pane: TerminalPane | undefined) {
  // Decides between reconnect and disconnect, so for an existing pane exactly one of the two is
  // enabled here.
  const isLive = pane !== undefined && LIVE_STATES.has(paneStatus(pane.paneId).state)
  // Files need an SSH pane that has a session id. The connection state is not considered.
  const hasFiles = pane?.spec.protocol === 'ssh' && pane.sessionId !== null
  // Looked up once while building. Without a controller, clear and reset do nothing.
  const terminal = pane && getController(pane.paneId)
  // The action gets a copy of the pane with its host id added. The check inside the callback also
  // covers a missing pane, for which the entry is disabled anyway.
  const offer = (id: string, label: string, act: (session: SessionRef) => unknown, isEnabled = true) =>
    entry(id, label, () => pane && act({ ...pane, hostId: hostIdOf(pane) }), pane !== undefined && isEnabled)
  // The tab menu spreads these values, so the order of the keys is the order of its entries.
  return {
    reconnect: offer('reconnect', t('tabs.reconnect'), reconnectSession, !isLive),
    disconnect: offer('disconnect', t('tabs.disconnect'), disconnectSession, isLive),
    sftp: withKey('sftp.open', offer('sftp', t('menu.openSftp'), openSftpFor, hasFiles)),
    share: offer('share', t('tabs.share'), shareSession, Boolean(pane?.sessionId)),
    log: offer('log', t('menu.connectionLog'), showConnectionLog),
    clear: withKey(
      'terminal.clear',
      offer('clear', t('tabs.clear'), () => terminal?.clear()),
    ),
    reset: withKey(
      'terminal.reset',
      offer('reset', t('tabs.reset'), () => terminal?.reset()),
    ),
  }
}

/** Every tab and pane has a menu. Only the open one is built and updated. */
export function useLiveEntries(isOpen: boolean, build: () => MenuEntry[]): MenuEntry[] {
  // The count itself is never read. Raising it renders the component again, and build then reads
  // the stores afresh.
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  // Depends on isOpen alone: build runs during rendering, so a new build function needs no new
  // subscription.
  useEffect(() => {
    if (!isOpen) return undefined
    return stopAll(
      useTabsStore.subscribe(redraw),
      useWorkspaceStatus.subscribe(redraw),
      ...subscribeRegisteredEntries(redraw),
    )
  }, [isOpen])
  return isOpen ? build() : []
}

/**
 * Takes the action whose shortcut is shown, then the same arguments as entry.
 */
const entryWithKey = (action: ActionId, ...parts: Parameters<typeof entry>): ActionEntry =>
  withKey(action, entry(...parts))

/** Menus are where people learn the keys. */
const withKey = (action: ActionId, item: ActionEntry): ActionEntry => ({
  ...item,
  shortcut: shortcutHintOf(currentSettings(), action),
})
