import { useEffect, useSyncExternalStore } from 'react'
import { invoke } from '../../../bridge.ts'
import { onAppUnblocked, useIsAppBlocked } from '../../../state/lock.ts'
import { useSettings } from '../../../state/settings.ts'
import { type ReachView, ReachWatcher } from './reach-watcher.ts'

const watcher = new ReachWatcher((key) => invoke('hosts.reachability', { hostId: key.split(' ', 1)[0]! }))

// Checks that were refused while locked say nothing about their hosts.
onAppUnblocked(() => watcher.expire())

/** Whether the setting is on and the application unlocked. */
export function useIsReachChecked(): boolean {
  const isBlocked = useIsAppBlocked()
  return useSettings(({ settings }) => settings['hosts.reachability']) && !isBlocked
}

/** Re-renders the component only for results of this host. Once it leads elsewhere, it is checked at once. */
export function useReachability(hostId: string, target: string, enabled = true): ReachView | undefined {
  const key = `${hostId} ${target}`
  useEffect(() => (enabled ? watcher.watch(key) : undefined), [key, enabled])
  return useSyncExternalStore(watcher.subscribe, () => (enabled ? watcher.get(key) : undefined))
}
