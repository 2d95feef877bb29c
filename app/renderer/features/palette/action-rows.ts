/*
 * Defines the palette's action rows as tables of a name, a test for being listed and a function to
 * run. Small builders cover the recurring kinds: a registered action, an action on a visible tab,
 * a dialog, and a call for the focused terminal. The tables are built once, when the module loads,
 * so whatever depends on the current state is wrapped in functions. `actionEntries` calls the
 * tests when the palette opens, and `run` is called later, after the palette has closed.
 */
import type { ActionId } from '#core-model/settings/shortcuts'
import { hasAction, runAction } from '../../commands/actions.ts'
import { openNewWindow } from '../../frame/chrome.ts'
import { navigateTo, openAccountPage, openSettingsSection } from '../../frame/navigation.ts'
import { getDialog, getNav } from '../../frame/registry.ts'
import type english from '../../i18n/en/palette.json'
import { requestIntent } from '../../state/intents.ts'
import { useUiStore } from '../../state/ui.ts'
import { isCategoryId } from '../settings/categories.ts'
import { aiState } from '../../workspace/ai/availability.ts'
import { runAi } from '../../workspace/ai/run.ts'
import { type WorkspaceDialog, openDialog } from '../../workspace/dialogs.ts'
import { isWaitingForFiles, sessionIdOf } from '../../workspace/panes.ts'
import { reconnectAll } from '../../workspace/runtime/connection.ts'
import { isSavable, isSavableTab } from '../../workspace/saved-tabs.ts'
import { openShareDialog } from '../../workspace/share/shares.ts'
import { useWorkspaceStatus } from '../../workspace/status.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { activeTab, useTabsStore } from '../../workspace/tabs-store.ts'
import { showSessionAppearance } from '../../workspace/terminal-ui.ts'

/**
 * The name also makes the entry's id, so it must be unique within a table.
 */
export interface ActionRow {
  /** The text's key in the palette's "actions". */
  name: keyof typeof english.actions
  /** The action whose shortcut is shown. */
  action?: ActionId
  /**
   * Asked once for each opening; a row does not come or go while the palette stays open.
   */
  isListed: () => boolean
  run: () => unknown
}

const always = () => true
const hasTab = () => activeTab() !== undefined
const hasSavableTab = () => {
  const tab = activeTab()
  return tab !== undefined && isSavableTab(tab)
}
/**
 * Looks at the panes of the whole store, not just those of the active tab, because "saveAll" is
 * not about one tab.
 */
const hasSavablePane = () => Object.values(useTabsStore.getState().panes).some(isSavable)
const hasSplit = () => activeTab()?.layout.type === 'split'
/** True even while another screen covers the tab. */
const hasTerminal = () => tabOps.focusedPane()?.kind === 'terminal'
/**
 * Either is enough: a connection still pending, or a pane that waits for files.
 */
const hasWaitingPane = () =>
  Object.keys(useWorkspaceStatus.getState().pendingConnect).length > 0 ||
  Object.values(useTabsStore.getState().panes).some(isWaitingForFiles)
/**
 * Returns a test that reads the state when called. "aiWrite" and "aiAsk" need "ready" and
 * "aiSetup" needs "needs-setup", so the setup row never appears beside the other two, and in a
 * further state all three are hidden.
 */
const isAi = (state: ReturnType<typeof aiState>) => () => aiState() === state
const hasDestination = (id: string) => () => getNav(id) !== undefined

/** A row is listed only while a feature handles its action. */
const runs = (name: ActionRow['name'], action: ActionId, when: () => boolean = always): ActionRow => ({
  name,
  action,
  // `when` can only narrow the listing: without a handler the row stays hidden whatever it says.
  isListed: () => hasAction(action) && when(),
  run: () => runAction(action),
})

/** The action works only on a visible tab, so this shows the tab first. */
const runsOnTab = (name: ActionRow['name'], action: ActionId, when: () => boolean): ActionRow => ({
  ...runs(name, action, when),
  // Must stay after the spread, whose `run` it replaces; `isListed` is kept from there.
  run() {
    useUiStore.getState().showTabs()
    runAction(action)
  },
})

const opens = (name: ActionRow['name'], dialog: WorkspaceDialog, when: () => boolean = always): ActionRow => ({
  name,
  isListed: () => getDialog(dialog.kind) !== undefined && when(),
  // Hands over a new object each time, so the one in the table is not shared with the receiver.
  run: () => openDialog({ ...dialog }),
})

/**
 * For functions that take a pane's id instead of being registered as actions. The rows carry no
 * `action` and so show no shortcut.
 */
const forTerminal = (
  name: ActionRow['name'],
  act: (paneId: string) => void,
  when: () => boolean = always,
): ActionRow => ({
  name,
  isListed: () => hasTerminal() && when(),
  run() {
    // Looked up again, since the focused pane may have changed or gone after the row was listed.
    // With none, nothing happens.
    const pane = tabOps.focusedPane()
    if (pane) act(pane.paneId)
  },
})

/**
 * Offered alone in the "new-tab" mode, and first in the full table.
 */
export const NEW_TAB_ACTIONS = [runs('local', 'terminal.local'), runs('serial', 'terminal.serial')]

/**
 * `actionEntries` compares its argument with this very array to decide on shortcuts, so a filtered
 * or copied table would show none. The rows reach the ranking in the order given here.
 */
export const ACTIONS: ActionRow[] = [
  ...NEW_TAB_ACTIONS,
  runs('newTab', 'tab.new'),
  runs('newSftp', 'sftp.new'),
  { name: 'newHost', isListed: hasDestination('hosts'), run: newHost },
  { name: 'importSshConfig', isListed: hasDestination('settings'), run: importSshConfig },
  runsOnTab('broadcast', 'broadcast.toggle', hasTab),
  runsOnTab('mode', 'workspace.toggleMode', hasTab),
  runsOnTab('splitRight', 'pane.splitRight', hasTerminal),
  runsOnTab('splitDown', 'pane.splitDown', hasTerminal),
  runsOnTab('moveToNewTab', 'pane.moveToNewTab', hasSplit),
  runsOnTab('splitIntoTabs', 'tab.splitIntoTabs', hasSplit),
  runsOnTab('leaveTerminal', 'pane.leave', hasTerminal),
  runsOnTab('saveWorkspace', 'workspace.save', hasSavableTab),
  opens('saveAll', { kind: 'saveTemplate', tabId: null }, hasSavablePane),
  opens('templates', { kind: 'templates' }),
  runsOnTab('find', 'terminal.find', hasTerminal),
  runs('sidePanel', 'terminal.sidePanel'),
  runsOnTab('clear', 'terminal.clear', hasTerminal),
  runsOnTab('reset', 'terminal.reset', hasTerminal),
  forTerminal('aiWrite', (paneId) => runAi(paneId, 'command'), isAi('ready')),
  forTerminal('aiAsk', (paneId) => runAi(paneId, 'ask'), isAi('ready')),
  { name: 'aiSetup', isListed: isAi('needs-setup'), run: () => openSettingsSection('ai') },
  forTerminal('appearance', showSessionAppearance),
  forTerminal('connectionLog', (paneId) => openDialog({ kind: 'connLog', paneId })),
  { name: 'reconnectAll', isListed: hasWaitingPane, run: reconnectAll },
  opens('shortcuts', { kind: 'shortcuts' }),
  { name: 'newWindow', isListed: always, run: openNewWindow },
  opens('joinShare', { kind: 'joinShare' }),
  forTerminal('shareSession', openShareDialog, () => sessionIdOf(tabOps.focusedPane()) !== null),
  runs('zoomIn', 'zoom.in'),
  runs('zoomOut', 'zoom.out'),
  runs('zoomReset', 'zoom.reset'),
  runs('goHosts', 'nav.hosts'),
  runs('goSessions', 'nav.sessions'),
  runs('goSftp', 'nav.sftp'),
  runs('goKeychain', 'nav.keychain'),
  runs('goSnippets', 'nav.snippets'),
  runs('goForwarding', 'nav.forwarding'),
  runs('goKnownHosts', 'nav.knownhosts'),
  runs('goLogs', 'nav.logs'),
  { name: 'goRecordings', isListed: hasDestination('recordings'), run: () => navigateTo('recordings') },
  runs('toggleSidebar', 'sidebar.toggle'),
  runs('settings', 'settings.open'),
  { name: 'account', isListed: () => isCategoryId('account'), run: () => openAccountPage() },
  runs('lock', 'lock.now'),
]

/**
 * The intent comes before the navigation, so it is already waiting when the hosts screen appears.
 */
function newHost(): void {
  requestIntent('hosts', { newHost: true })
  navigateTo('hosts')
}

/**
 * Works like `newHost`, but leads to a section of the settings, which is why its row depends on
 * the "settings" destination.
 */
function importSshConfig(): void {
  requestIntent('importExport', { kind: 'ssh_config' })
  openSettingsSection('importExport')
}
