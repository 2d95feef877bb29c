/*
 * Maps each notification action to what it does in this window, such as focusing a pane, opening a
 * page or starting a reconnect or transfer retry. `runNotificationAction` looks the handler up in
 * `ACTIONS` and returns without waiting for asynchronous work. Handlers take the ids they need
 * from the notification's source and fall back to a general screen when no pane is found.
 */
import type { NotificationAction, NotificationSource } from '#core-model/notifications/notifications'
import { navigateTo, openAccountPage, openSettingsSection, showSessionsOverview } from '../../frame/navigation.ts'
import { notifications } from '../../state/notifications.ts'
import { ignoreFailure } from '../../state/subscriptions.ts'
import { useConnectProgress } from '../../workspace/connect-progress.ts'
import { setTransfersPanelOpen, transfers } from '../../workspace/files/transfers.ts'
import { reconnect } from '../../workspace/runtime/connection.ts'
import { paneOfSession } from '../../workspace/status.ts'
import { tabs } from '../../workspace/tabs.ts'

/** Runs an action of a notification. */
export function runNotificationAction(action: NotificationAction, source: NotificationSource, id: string): void {
  ACTIONS[action](source, id)
}

/**
 * The `Record` type makes a missing handler a compile error when an action is added.
 */
const ACTIONS: Record<NotificationAction, (source: NotificationSource, id: string) => void> = {
  'open-session': (source) => void showSession(source),
  'open-files': ({ connectId }) => {
    // The pane that owns the connection attempt. Without a `connectId` or an owner, the file
    // screen opens instead.
    const paneId = connectId && useConnectProgress.getState().owners[connectId]
    if (paneId) tabs.focusPane(paneId)
    else navigateTo('sftp')
  },
  reconnect: (source) => {
    const paneId = showSession(source)
    // Without a pane in this window nothing is reconnected; `showSession` has already opened the
    // overview.
    if (paneId) void reconnect(paneId)
  },
  'show-transfers': showTransfers,
  'retry-transfer': ({ transferId }) => {
    showTransfers()
    // The panel is shown even if there is no transfer id to retry.
    if (transferId !== undefined) ignoreFailure(retry(transferId))
  },
  'open-forwarding': () => navigateTo('forwarding'),
  'open-sync': () => openAccountPage(),
  'open-devices': () => openAccountPage('devices'),
  'open-teams': () => openAccountPage('teams'),
  'open-updates': () => openSettingsSection('updates'),
  dismiss: (_, id) => notifications.remove(id),
}

/** Shows the session's pane and returns its id. Opens the Sessions screen if this window does not have the session. */
function showSession({ sessionId }: NotificationSource): string | undefined {
  const paneId = sessionId === undefined ? undefined : paneOfSession(sessionId)
  if (paneId) tabs.focusPane(paneId)
  else showSessionsOverview()
  return paneId
}

function showTransfers(): void {
  navigateTo('sftp')
  setTransfersPanelOpen(true)
}

async function retry(transferId: string): Promise<void> {
  // Another window may have started the transfer.
  if (!transfers.list().some(({ xferId }) => xferId === transferId)) await transfers.refresh()
  await transfers.retry(transferId)
}
