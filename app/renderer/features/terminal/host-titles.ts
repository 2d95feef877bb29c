import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { invoke, on } from '../../bridge.ts'
import { sftpTitle } from '../../workspace/open-sftp.ts'
import { hostIdOf } from '../../workspace/panes.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'

const logger = createLogger('terminal-feature')

/** Open panes take the new label of their host. Those of a deleted host keep their title. */
export function followHostTitles(): () => void {
  return on('entities.changed', ({ types }) => {
    if (!types.includes('host')) return
    syncHostTitles().catch((error: unknown) =>
      logger.warn('could not follow a host change in the open tabs', { error: messageOf(error) }),
    )
  })
}

/** One by one: a few hosts are open, of perhaps thousands. */
async function syncHostTitles(): Promise<void> {
  const hostIds = new Set(Object.values(useTabsStore.getState().panes).flatMap((pane) => hostIdOf(pane) ?? []))
  for (const id of hostIds) {
    const host = await invoke('entities.get', { id })
    if (host?.type === 'host') tabs.retitleHost(id, host.label, sftpTitle(host.label))
  }
}
