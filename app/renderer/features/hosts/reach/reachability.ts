import { useEffect, useSyncExternalStore } from 'react'
import { invoke } from '../../../bridge.ts'
import { onAppUnblocked, useIsAppBlocked } from '../../../state/lock.ts'
import { useSettings } from '../../../state/settings.ts'
import { type ReachView, ReachWatcher } from './reach-watcher.ts'

const watcher = new ReachWatcher((hostId) => invoke('hosts.reachability', { hostId }))

// Checks that were refused while locked say nothing about their hosts.
onAppUnblocked(() => watcher.expire())

/** Whether the setting is on and the application unlocked. */
export function useIsReachChecked(): boolean {
  const isBlocked = useIsAppBlocked()
  return useSettings(({ settings }) => settings['hosts.reachability']) && !isBlocked
}

/** Re-renders the component only for results of this host. */
export function useReachability(hostId: string, enabled = true): ReachView | undefined {
  useEffect(() => (enabled ? watcher.watch(hostId) : undefined), [hostId, enabled])
  return useSyncExternalStore(watcher.subscribe, () => (enabled ? watcher.get(hostId) : undefined))
}
