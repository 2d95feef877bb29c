/*
 * Connects the SFTP feature to the app's navigation, panes, prompts, overlays and actions.
 * `registerSftpFeature` makes all the registrations and returns one function for their stop
 * functions. The pane and the conflict dialog come from dynamic imports, while the two overlays
 * are imported directly.
 */
import { registerAction } from '../../commands/actions.ts'
import { lazyNamed } from '../../frame/lazy.ts'
import { countSftpConnections } from '../../frame/navigation.ts'
import { registerNav, registerOverlay, registerPane, registerPrompt } from '../../frame/registry.ts'
import { SftpIcon } from '../../kit/icons.tsx'
import { stopAll } from '../../state/subscriptions.ts'
import { openSftpForSession, openSftpPicker } from '../../workspace/open-sftp.ts'
import { hostIdOf } from '../../workspace/panes.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { followSftpPanes, terminalOfSession } from './browsers.ts'
import { FileDialogHost } from './dialogs/FileDialogHost.tsx'
import { TransferSync } from './transfers/TransferSync.ts'

const SftpPane = lazyNamed(() => import('./SftpPane.tsx'), 'SftpPane')
const ConflictDialog = lazyNamed(() => import('./dialogs/ConflictDialog.tsx'), 'ConflictDialog')

export function registerSftpFeature(): () => void {
  return stopAll(
    registerNav({
      id: 'sftp',
      titleKey: 'common:nav.sftp',
      order: 30,
      icon: SftpIcon,
      tabScope: 'sftp',
      openTab: openSftpPicker,
      // Selects the count and not the panes, so a change that leaves the count alone does not
      // alter the badge.
      useBadge: () => useTabsStore(({ panes }) => countSftpConnections(panes)),
    }),
    registerPane('sftp', SftpPane),
    registerPrompt('xfer-conflict', ConflictDialog),
    registerOverlay({ id: 'sftp-transfers', order: 5, component: TransferSync }),
    registerOverlay({ id: 'sftp-dialogs', order: 6, component: FileDialogHost }),
    registerAction('sftp.new', openSftpPicker),
    registerAction('sftp.open', browseFocusedSession),
    followSftpPanes(),
  )
}

/**
 * An action runs outside of rendering, so this reads the tabs with `getState` at the moment of the
 * call. Without a terminal for the active session, or without a session id on it, nothing opens.
 */
function browseFocusedSession(): void {
  const terminal = terminalOfSession(useTabsStore.getState().panes, tabs.activeSessionId())
  if (terminal?.sessionId)
    openSftpForSession({ sessionId: terminal.sessionId, title: terminal.title, hostId: hostIdOf(terminal) })
}
