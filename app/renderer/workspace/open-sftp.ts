import { i18n } from '../i18n/i18n.ts'
import { paneChannels } from './files/targets.ts'
import { useLeftBehind } from './left-behind.ts'
import { tabs } from './tabs.ts'

const PREFIX = 'SFTP · '

export const sftpTitle = (label: string): string => PREFIX + label
export const sftpLabel = (title: string): string => (title.startsWith(PREFIX) ? title.slice(PREFIX.length) : title)

/**
 * Shows the host's open file pane, or opens one. Like the two functions below, returns the pane's id. A pane that was
 * opened before the host was pointed to another machine is not used.
 */
export const openSftpForHost = ({ id, label }: { id: string; label: string }): string => {
  const { sftpIds } = useLeftBehind.getState()
  const isReusable = (paneId: string) => !paneChannels(paneId).some((sftpId) => sftpIds.includes(sftpId))
  return tabs.openSftp({ hostId: id, title: sftpTitle(label), isReusable })
}

export const openSftpForSession = (session: { sessionId: string; title: string; hostId?: string | null }): string =>
  tabs.openSftp({ ...session, title: sftpTitle(session.title) })

export const openSftpPicker = (): string => tabs.openSftp({ picker: true, title: i18n.t('sftp:start.tabTitle') })
