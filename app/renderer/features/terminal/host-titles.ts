import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { invoke, on } from '../../bridge.ts'
import { sftpTitle } from '../../workspace/open-sftp.ts'
import { hostIdOf } from '../../workspace/panes.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'

const logger = createLogger('terminal-feature')

/** Updates open panes when the label of their host changes. */
export function followHostTitles(): () => void {
  return on('entities.changed', ({ types }) => {
    if (!types.includes('host')) return
    syncHostTitles().catch((error: unknown) =>
      logger.warn('could not follow a host change in the open tabs', { error: messageOf(error) }),
    )
  })
}

/**
 * Fetched one by one, since few of perhaps thousands of hosts are open. For a deleted host, only file panes that never
 * connected are closed.
 */
export async function syncHostTitles(): Promise<void> {
  const hostIds = new Set(Object.values(useTabsStore.getState().panes).flatMap((pane) => hostIdOf(pane) ?? []))
  for (const id of hostIds) {
    const host = await invoke('entities.get', { id })
    if (host?.type === 'host') tabs.retitleHost(id, host.label, sftpTitle(host.label))
    else closeRestoredFilePanes(id)
  }
}

function closeRestoredFilePanes(hostId: string): void {
  for (const pane of Object.values(useTabsStore.getState().panes))
    if (pane.kind === 'sftp' && pane.restored && pane.hostId === hostId) tabs.closePane(pane.paneId)
}
