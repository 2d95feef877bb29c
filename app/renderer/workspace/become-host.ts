import type { QuickTarget } from '#core-model/connect/session-request'
import type { Host } from '#core-model/hosts/hosts'
import { invoke } from '../bridge.ts'
import { sessionIdOf } from './panes.ts'
import { tabs } from './tabs.ts'
import { useTabsStore } from './tabs-store.ts'

/** The terminals of this connection are the host's from now on, if it still leads to the same machine and account. */
export async function becomeHost(quick: QuickTarget, host: Pick<Host, 'id' | 'label'>): Promise<void> {
  const connection = JSON.stringify({ quick })
  for (const pane of Object.values(useTabsStore.getState().panes)) {
    if (pane.kind !== 'terminal' || JSON.stringify(pane.spec.target) !== connection) continue
    const sessionId = sessionIdOf(pane)
    if (sessionId && (await invoke('session.becomeHost', { sessionId, hostId: host.id })))
      tabs.becomeHost(pane.paneId, host)
  }
}
