import { useEffect, useEffectEvent, useSyncExternalStore } from 'react'
import { create } from 'zustand'
import type { ProfileStatus } from '#contract/ipc/views/profiles'
import type { LockState } from '#core-model/settings/lock-state'
import { invoke, on, send } from '../bridge.ts'
import { mirror, stopAll } from './subscriptions.ts'

/**
 * `status` is the latest state from the main process, at first null. Until then, the page's address tells whether it is
 * locked. `waitEnd` is its `backoffUntil` by `performance.now`.
 */
export const useLockState = create<{ locked: boolean; status: LockState | null; waitEnd: number }>(() => ({
  locked: new URLSearchParams(location.search).has('locked'),
  status: null,
  waitEnd: 0,
}))
export const useProfileState = create<{ unavailable: boolean; status: ProfileStatus | null }>(() => ({
  unavailable: false,
  status: null,
}))

export function applyLockState(status: LockState): void {
  const waitEnd = performance.now() + (status.backoffUntil ?? 0) - Date.now()
  useLockState.setState({ locked: status.locked, status, waitEnd })
}

const COUNTDOWN_STEP_MS = 250

/** How long no PIN is accepted after wrong ones. The clock may be set during the wait, which then takes no longer. */
export function useSecondsToWait(): number {
  const { status, waitEnd } = useLockState()
  const left = () => Math.min(waitEnd - performance.now(), (status?.backoffUntil ?? 0) - Date.now())
  return useSyncExternalStore(tick, () => Math.ceil(Math.max(0, left()) / 1000))
}

function tick(listener: () => void): () => void {
  const timer = setInterval(listener, COUNTDOWN_STEP_MS)
  return () => clearInterval(timer)
}

/** Called after the person has read where the data of the profile that did not open was moved. */
export function forgetRecovered(): void {
  useProfileState.setState(({ status }) => ({ status: status && { ...status, recovered: null } }))
}

/** Whether the profile overlay covers the window. */
export const isProfileOverlayOpen = ({ unavailable, status } = useProfileState.getState()): boolean =>
  unavailable || Boolean(status?.recovered)

/** Follows both states independently of the overlay, so that keys are blocked even before, or without, it showing. */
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

/** Often enough for a lock after minutes, and rare enough to cost nothing while typing or scrolling. */
const ACTIVITY_INTERVAL_MS = 1000

/** Reports what the person does, which delays the automatic lock. Events that scripts make do not count. */
export function reportActivity(): () => void {
  let reportedAt = -Infinity
  function report({ isTrusted, timeStamp }: Event): void {
    if (!isTrusted || timeStamp - reportedAt < ACTIVITY_INTERVAL_MS) return
    reportedAt = timeStamp
    send('lock.activity', {})
  }
  // A touch and a drag of a scroll bar begin with "pointerdown".
  const types = ['keydown', 'pointerdown', 'wheel']
  for (const type of types) addEventListener(type, report, { capture: true, passive: true })
  return () => types.forEach((type) => removeEventListener(type, report, true))
}

/** Whether the window is locked or has no profile: no key, menu, palette or drag may act then. */
export const isAppBlocked = (): boolean => useLockState.getState().locked || isProfileOverlayOpen()

export function useIsAppBlocked(): boolean {
  const isLocked = useLockState(({ locked }) => locked)
  return useProfileState(isProfileOverlayOpen) || isLocked
}

/** Calls the listener when the window can be used again. Its requests were refused meanwhile, and events were lost. */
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
