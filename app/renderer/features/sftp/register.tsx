/*
 * Connects the SFTP feature to the app and supplies the small components and callbacks that this
 * needs. `registerSftpFeature` makes all registrations and returns one function for their stop
 * functions. Finished transfers come in through an overlay that draws nothing and go out as
 * toasts. A change of language gives tabs without a host new titles.
 */
import { registerAction } from '../../commands/actions.ts'
import { lazyNamed } from '../../frame/lazy.ts'
import { countSftpConnections } from '../../frame/navigation.ts'
import { registerNav, registerOverlay, registerPane, registerPrompt } from '../../frame/registry.ts'
import { i18n } from '../../i18n/i18n.ts'
import { SftpIcon } from '../../kit/icons.tsx'
import { toast } from '../../kit/layers/toast.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { type TransferItem, useTransfersSync } from '../../workspace/files/transfers.ts'
import { openSftpForSession, openSftpPicker } from '../../workspace/open-sftp.ts'
import { hostIdOf } from '../../workspace/panes.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { followSftpPanes, terminalOfSession } from './browsers.ts'
import { useFileDialogs } from './dialogs/file-dialog.ts'
import { directionOf, failureText, successNote, transferName, wasSkipped } from './transfers/transfer-texts.ts'

const SftpPane = lazyNamed(() => import('./SftpPane.tsx'), 'SftpPane')
/**
 * Loaded by a dynamic import, so `FileDialogHost` can be registered directly without pulling the
 * dialogs into this module.
 */
const PaneDialog = lazyNamed(() => import('./dialogs/PaneDialog.tsx'), 'PaneDialog')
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
    followLanguage(),
  )
}

/**
 * The titles are passed to the tabs as finished text, so they have to be set again in the new
 * language. `off` needs the very function that `on` was given, which is why `retitle` is kept in a
 * constant.
 */
function followLanguage(): () => void {
  const retitle = () => tabs.retitleHostless(i18n.t('sftp:start.tabTitle'), i18n.t('sftp:start.localTitle'))
  i18n.on('languageChanged', retitle)
  return () => i18n.off('languageChanged', retitle)
}

function browseFocusedSession(): void {
  const terminal = terminalOfSession(useTabsStore.getState().panes, tabs.activeSessionId())
  // Without a terminal for the active session, or without a session id on it, the action does
  // nothing.
  if (terminal?.sessionId)
    openSftpForSession({ sessionId: terminal.sessionId, title: terminal.title, hostId: hostIdOf(terminal) })
}

function FileDialogHost() {
  const { shown } = useFileDialogs()
  return shown && <PaneDialog {...shown} />
}

/**
 * A component only because `useTransfersSync` is a hook and needs one to run in. It has to stay
 * mounted for the toasts to appear.
 */
function TransferSync(): null {
  useTransfersSync(notifyTransferDone)
  return null
}

function notifyTransferDone(item: TransferItem): void {
  const name = transferName(item.src.paths)
  const direction = directionOf(item)
  // Tested before the status, so a skipped transfer gets the neutral toast whatever its status is.
  // At the end, any status other than `ok` and `failed` is reported as cancelled.
  if (wasSkipped(item)) toast({ title: i18n.t('sftp:transfers.skipped'), description: name })
  else if (item.status === 'ok')
    toast({
      title: i18n.t(`sftp:transfers.done.${direction}`, { name }),
      description: successNote(item),
      variant: 'success',
    })
  else if (item.status === 'failed')
    toast({
      title: i18n.t(`sftp:transfers.failed.${direction}`, { name }),
      description: failureText(item),
      variant: 'error',
    })
  else toast({ title: i18n.t(`sftp:transfers.cancelled.${direction}`, { name }) })
}
