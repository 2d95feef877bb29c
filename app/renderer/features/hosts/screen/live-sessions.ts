import { useMemo } from 'react'
import { type Panes, hostIdOf } from '../../../workspace/panes.ts'
import { type PaneStatus, useWorkspaceStatus } from '../../../workspace/status.ts'
import { useTabsStore } from '../../../workspace/tabs-store.ts'

export type LiveState = 'connected' | 'connecting'

/** The terminal of this window for each host, by host id. */
export type LiveSessions = ReadonlyMap<string, { paneId: string; state: LiveState }>

const LIVE_STATES: Partial<Record<PaneStatus['state'], LiveState>> = {
  ready: 'connected',
  connecting: 'connecting',
  authenticating: 'connecting',
  reconnecting: 'connecting',
}

export function useLiveSessions(): LiveSessions {
  const panes = useTabsStore((workspace) => workspace.panes)
  const statuses = useWorkspaceStatus((status) => status.panes)
  return useMemo(() => liveSessions(panes, statuses), [panes, statuses])
}

/** The newest pane of a host is used, but a connected one is preferred to one that is connecting. */
function liveSessions(panes: Panes, statuses: Record<string, PaneStatus>): LiveSessions {
  const live = new Map<string, { paneId: string; state: LiveState }>()
  for (const pane of Object.values(panes)) {
    const hostId = pane.kind === 'terminal' ? hostIdOf(pane) : null
    const state = LIVE_STATES[statuses[pane.paneId]?.state ?? 'idle']
    if (hostId === null || !state) continue
    if (state === 'connected' || live.get(hostId)?.state !== 'connected')
      live.set(hostId, { paneId: pane.paneId, state })
  }
  return live
}
