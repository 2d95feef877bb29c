import { useEffect, useState } from 'react'
import type { SyncState } from '#core-model/account/sync-records'
import { invoke, on } from '../bridge.ts'
import { useIsAppBlocked } from './lock.ts'
import { mirror } from './subscriptions.ts'

export function useSyncState(): SyncState | undefined {
  const [state, setState] = useState<SyncState>()
  const isAppBlocked = useIsAppBlocked()
  // Under the lock the request is refused and the event dropped, so each unlock asks anew.
  useEffect(() => {
    if (isAppBlocked) return undefined
    return mirror<SyncState>(
      () => invoke('sync.status'),
      (listener) => on('sync.state', listener),
      setState,
    )
  }, [isAppBlocked])
  return state
}
