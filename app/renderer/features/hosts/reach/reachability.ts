import { useEffect, useSyncExternalStore } from 'react'
import type { Host } from '#core-model/hosts/hosts'
import { invoke } from '../../../bridge.ts'
import { hostTarget } from '../../../format/host-display.ts'
import { onAppUnblocked, useIsAppBlocked } from '../../../state/lock.ts'
import { useSettings } from '../../../state/settings.ts'
import { type ReachView, ReachWatcher } from './reach-watcher.ts'

/** By id and address: once a host leads elsewhere, it is checked at once. */
const keyOf = (host: Host): string => `${host.id} ${hostTarget(host)}`

const watcher = new ReachWatcher((key) => invoke('hosts.reachability', { hostId: key.split(' ', 1)[0]! }))

// Checks that were refused while locked say nothing about their hosts.
onAppUnblocked(() => watcher.expire())

/** Whether the setting is on and the application unlocked. */
export function useIsReachChecked(): boolean {
  const isBlocked = useIsAppBlocked()
  return useSettings(({ settings }) => settings['hosts.reachability']) && !isBlocked
}

/** Re-renders the component only for results of this host. */
export function useReachability(host: Host, enabled = true): ReachView | undefined {
  const key = keyOf(host)
  useEffect(() => (enabled ? watcher.watch(key) : undefined), [key, enabled])
  return useSyncExternalStore(watcher.subscribe, () => (enabled ? watcher.get(key) : undefined))
}
