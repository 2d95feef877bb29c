import type { ActionId } from '#core-model/settings/shortcuts'
import { hasAction, runAction } from '../../commands/actions.ts'
import { openNewWindow } from '../../frame/chrome.ts'
import { navigateTo, openSettingsSection } from '../../frame/navigation.ts'
import { getNav } from '../../frame/registry.ts'
import type english from '../../i18n/en/palette.json'
import { requestIntent } from '../../state/intents.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { activeTab } from '../../workspace/tabs-store.ts'

export interface ActionRow {
  /** Its key among the palette's "actions" texts. */
  name: keyof typeof english.actions
  /** Whose shortcut it shows. */
  action?: ActionId
  isListed: () => boolean
  run: () => unknown
}

const always = () => true
const hasTab = () => activeTab() !== undefined
const hasSplit = () => activeTab()?.layout.type === 'split'
/** Whichever screen is shown. */
const hasTerminal = () => tabOps.focusedPane()?.kind === 'terminal'
const hasDestination = (id: string) => () => getNav(id) !== undefined

/** A row is listed only while some feature stands behind it. */
const runs = (name: ActionRow['name'], action: ActionId, when: () => boolean = always): ActionRow => ({
  name,
  action,
  isListed: () => hasAction(action) && when(),
  run: () => runAction(action),
})

export const NEW_TAB_ACTIONS = [runs('local', 'terminal.local'), runs('serial', 'terminal.serial')]

export const ACTIONS: ActionRow[] = [
  ...NEW_TAB_ACTIONS,
  runs('newTab', 'tab.new'),
  runs('newSftp', 'sftp.new'),
  { name: 'newHost', isListed: hasDestination('hosts'), run: newHost },
  { name: 'importSshConfig', isListed: hasDestination('settings'), run: importSshConfig },
  runs('broadcast', 'broadcast.toggle', hasTab),
  runs('mode', 'workspace.toggleMode', hasTab),
  runs('splitRight', 'pane.splitRight', hasTerminal),
  runs('splitDown', 'pane.splitDown', hasTerminal),
  runs('moveToNewTab', 'pane.moveToNewTab', hasSplit),
  runs('splitIntoTabs', 'tab.splitIntoTabs', hasSplit),
  runs('saveWorkspace', 'workspace.save', hasTab),
  runs('find', 'terminal.find', hasTerminal),
  runs('sidePanel', 'terminal.sidePanel'),
  runs('clear', 'terminal.clear', hasTerminal),
  runs('reset', 'terminal.reset', hasTerminal),
  { name: 'newWindow', isListed: always, run: openNewWindow },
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
  runs('toggleSidebar', 'sidebar.toggle'),
  runs('settings', 'settings.open'),
  { name: 'account', isListed: hasDestination('settings'), run: () => openSettingsSection('account') },
  runs('lock', 'lock.now'),
]

function newHost(): void {
  requestIntent('hosts', { newHost: true })
  navigateTo('hosts')
}

function importSshConfig(): void {
  requestIntent('importExport', { kind: 'ssh_config' })
  openSettingsSection('importExport')
}
