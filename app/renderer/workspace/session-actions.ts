import { navigateTo } from '../frame/navigation.ts'
import { requestClosePane, requestDisconnect } from './close-requests.ts'
import { openDialog } from './dialogs.ts'
import { openSftpForSession } from './open-sftp.ts'
import { baseTitleOf } from './panes.ts'
import { reconnect } from './runtime/connection.ts'
import { openShareDialog } from './share/shares.ts'
import { tabs } from './tabs.ts'

/** An open session, with what the actions need. An action ignores one that lacks a field. */
export interface SessionRef {
  kind: 'terminal' | 'sftp' | 'forward'
  /** Undefined for a forward. */
  paneId?: string
  sessionId: string | null
  title: string
  hostId: string | null
}

export function openSession({ kind, paneId }: SessionRef): void {
  if (kind === 'forward') navigateTo('forwarding')
  else if (paneId) tabs.focusPane(paneId)
}

export function reconnectSession({ kind, paneId }: SessionRef): void {
  if (kind === 'terminal' && paneId) void reconnect(paneId)
}

/** Keeps the pane. Asks first if a command is running in it. */
export function disconnectSession({ kind, paneId }: SessionRef): void {
  if (kind === 'terminal' && paneId) requestDisconnect(paneId)
}

/** Opens another one of the same kind in a new tab. */
export function duplicateSession({ paneId }: SessionRef): void {
  const pane = paneId ? tabs.getPane(paneId) : undefined
  if (pane?.kind === 'terminal') tabs.openSession(pane.spec, { fromPaneId: pane.paneId })
  if (pane?.kind !== 'sftp') return
  const { hostId, sessionId, origin } = pane
  tabs.openSftp({ hostId, sessionId, origin, title: baseTitleOf(pane), duplicate: true })
}

export function openSftpFor({ paneId, sessionId, title, hostId }: SessionRef): void {
  if (paneId && sessionId) openSftpForSession({ sessionId, title, hostId })
}

export function shareSession({ kind, paneId }: SessionRef): void {
  if (kind === 'terminal' && paneId) openShareDialog(paneId)
}

export function showConnectionLog({ kind, paneId }: SessionRef): void {
  if (kind === 'terminal' && paneId) openDialog({ kind: 'connLog', paneId })
}

export function requestCloseSession({ paneId }: SessionRef): void {
  if (paneId) requestClosePane(paneId)
}
