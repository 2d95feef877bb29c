import { useEffect, useEffectEvent } from 'react'
import { create } from 'zustand'
import type { ProfileStatus } from '#contract/ipc/views/profiles'
import type { LockState } from '#core-model/settings/lock-state'
import { invoke, on } from '../bridge.ts'
import { mirror, stopAll } from './subscriptions.ts'

/** `status` is the main process's last word, null before its first. Until then the page's address tells. */
export const useLockState = create<{ locked: boolean; status: LockState | null }>(() => ({
  locked: new URLSearchParams(location.search).has('locked'),
  status: null,
}))
export const useProfileState = create<{ unavailable: boolean; status: ProfileStatus | null }>(() => ({
  unavailable: false,
  status: null,
}))

export const applyLockState = (status: LockState): void => useLockState.setState({ locked: status.locked, status })

/** The person has read where the profile that did not open went. */
export function forgetRecovered(): void {
  useProfileState.setState(({ status }) => ({ status: status && { ...status, recovered: null } }))
}

/** The profile overlay has the window. */
export const isProfileInTheWay = ({ unavailable, status } = useProfileState.getState()): boolean =>
  unavailable || Boolean(status?.recovered)

/** The window follows both itself, so that the lock holds for keys even before, or without, the overlay that shows it. */
export function followLock(): () => void {
  return stopAll(
    mirror<LockState>(
      () => invoke('lock.status'),
      (listener) => on('lock.state', listener),
      applyLockState,
    ),
    mirror<ProfileStatus>(
      () => invoke('profile.status'),
      (listener) => on('profile.state', listener),
      (status) => useProfileState.setState({ unavailable: status.state === 'unavailable', status }),
    ),
  )
}

/** Locked, or without a profile: no key, menu, palette or drag may act. */
export const isAppBlocked = (): boolean => useLockState.getState().locked || isProfileInTheWay()

export function useIsAppBlocked(): boolean {
  const isLocked = useLockState(({ locked }) => locked)
  return useProfileState(isProfileInTheWay) || isLocked
}

/** Calls the listener when the window can be used again: what it asked meanwhile was refused, what it missed is gone. */
export function onAppUnblocked(listener: () => void): () => void {
  let wasBlocked = isAppBlocked()
  function check(): void {
    const isOver = wasBlocked && !isAppBlocked()
    wasBlocked = isAppBlocked()
    if (isOver) listener()
  }
  return stopAll(useLockState.subscribe(check), useProfileState.subscribe(check))
}

export function useCloseOnLock(onLock: () => void): void {
  const isLocked = useLockState(({ locked }) => locked)
  const close = useEffectEvent(onLock)
  useEffect(() => {
    if (isLocked) close()
  }, [isLocked])
}
