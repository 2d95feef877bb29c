import { useEffect, useState } from 'react'
import type { FolderSyncStatus, SyncState } from '#core-model/account/sync-records'
import { invoke, on } from '../bridge.ts'
import { useIsAppBlocked } from './lock.ts'
import { mirror } from './subscriptions.ts'

export const useSyncState = (): SyncState | undefined => useMirrored(followSyncState)
export const useFolderSyncStatus = (): FolderSyncStatus | undefined => useMirrored(followFolderSync)

type Follow<State> = (apply: (state: State) => void) => () => void

const followSyncState: Follow<SyncState> = (apply) =>
  mirror(
    () => invoke('sync.status'),
    (listener) => on('sync.state', listener),
    apply,
  )
const followFolderSync: Follow<FolderSyncStatus> = (apply) =>
  mirror(
    () => invoke('folderSync.status'),
    (listener) => on('folderSync.status', listener),
    apply,
  )

function useMirrored<State>(follow: Follow<State>): State | undefined {
  const [state, setState] = useState<State>()
  const isAppBlocked = useIsAppBlocked()
  // While locked, the request is refused and events are dropped, so it is fetched again after each unlock.
  useEffect(() => (isAppBlocked ? undefined : follow(setState)), [isAppBlocked, follow])
  return state
}

/** Whether something is not synced, although the last run succeeded. */
export const isPartlySynced = ({ status, refused, pending, closedVaults }: SyncState): boolean =>
  status === 'idle' && (refused !== undefined || pending > 0 || (closedVaults ?? []).some(({ isHidden }) => !isHidden))
