import { useEffect, useSyncExternalStore } from 'react'
import { invoke } from '../../../bridge.ts'
import { onAppUnblocked, useIsAppBlocked } from '../../../state/lock.ts'
import { useSettings } from '../../../state/settings.ts'
import { type ReachView, ReachWatcher } from './reach-watcher.ts'

const watcher = new ReachWatcher((hostId) => invoke('hosts.reachability', { hostId }))

// A check that the lock refused says nothing about its host.
onAppUnblocked(() => watcher.expire())

/** The setting is on, and the lock is not. */
export function useIsReachChecked(): boolean {
  const isBlocked = useIsAppBlocked()
  return useSettings(({ settings }) => settings['hosts.reachability']) && !isBlocked
}

/** Only the answers for this host draw the caller again. */
export function useReachability(hostId: string, enabled = true): ReachView | undefined {
  useEffect(() => (enabled ? watcher.watch(hostId) : undefined), [hostId, enabled])
  return useSyncExternalStore(watcher.subscribe, () => (enabled ? watcher.get(hostId) : undefined))
}
