import { useEffect } from 'react'
import { create } from 'zustand'
import type { FwdStatus } from '#contract/ipc/views/forwards'
import { isVelmarchError, messageOf } from '#core-model/errors'
import { invoke, on } from '../bridge.ts'
import { errorText } from '../format/connect.ts'
import { reportError } from '../kit/layers/toast.ts'
import { onAppUnblocked } from '../state/lock.ts'
import { stopAll } from '../state/subscriptions.ts'
import { without } from '../state/without.ts'

/** Both by rule id. */
export interface Forwards {
  all: Readonly<Record<string, FwdStatus>>
  /** The errors of starts from this window. */
  startErrors: Readonly<Record<string, string>>
}

/** A copy of the forwards' states. Empty while no component uses it. */
export const useForwards = create<Forwards>(() => ({ all: {}, startErrors: {} }))

let users = 0
let stopSync: (() => void) | undefined

/** Returns the release function. Calling that twice has no further effect. */
function acquireForwardSync(): () => void {
  if (users++ === 0) stopSync = followForwards()
  let isHeld = true
  return () => {
    if (isHeld && --users === 0) {
      stopSync?.()
      useForwards.setState(useForwards.getInitialState())
    }
    isHeld = false
  }
}

export async function startForward(ruleId: string): Promise<FwdStatus> {
  put({ ...(useForwards.getState().all[ruleId] ?? idle(ruleId, 'stopped')), state: 'starting' })
  try {
    const status = await invoke('fwd.start', { ruleId })
    put(status)
    return status
  } catch (error) {
    if (isVelmarchError(error, 'FWD_NEEDS_APPROVAL')) put(idle(ruleId, 'needs-approval'))
    else put(idle(ruleId, 'error'), messageOf(error))
    throw error
  }
}

export async function stopForward(ruleId: string): Promise<void> {
  await invoke('fwd.stop', { ruleId })
  put(idle(ruleId, 'stopped'))
}

export const isRunning = (status: FwdStatus | undefined): boolean =>
  status?.state === 'active' || status?.state === 'starting' || status?.state === 'reconnecting'

const runningCount = (all: Forwards['all']): number => Object.values(all).filter(isRunning).length

export function errorOf({ all, startErrors }: Forwards, ruleId: string): string | undefined {
  const error = all[ruleId]?.error
  return startErrors[ruleId] ?? (error && errorText(error))
}

/**
 * Keeps the states synchronized while the component is mounted, and re-renders it only when the selected value changes.
 */
export function useForwardStatus<Value>(select: (forwards: Forwards) => Value): Value {
  useEffect(acquireForwardSync, [])
  return useForwards(select)
}

export const useRunningForwards = (): number => useForwardStatus(({ all }) => runningCount(all))

/** Fetches the states again after an unlock, since no events arrive while locked. */
function followForwards(): () => void {
  /** The states from before the request. Any other one is newer than its answer. */
  let older: Forwards['all'] | undefined

  function ask(): void {
    const before = (older = { ...useForwards.getState().all })
    invoke('fwd.status').then(
      (statuses) => {
        if (older !== before) return
        const newer = Object.values(useForwards.getState().all).filter((status) => status !== before[status.ruleId])
        useForwards.setState({
          all: Object.fromEntries([...statuses, ...newer].map((status) => [status.ruleId, status])),
        })
      },
      (error: unknown) => older === before && !isVelmarchError(error, 'LOCKED') && reportError(error),
    )
  }

  ask()
  return stopAll(
    on('fwd.state', (status) => put(status)),
    onAppUnblocked(ask),
    () => (older = undefined),
  )
}

const idle = (ruleId: string, state: FwdStatus['state']): FwdStatus => ({ ruleId, state, activeConnections: 0 })

function put(status: FwdStatus, startError?: string): void {
  const { ruleId } = status
  useForwards.setState(({ all, startErrors }) => ({
    all: { ...all, [ruleId]: status },
    startErrors: startError === undefined ? without(startErrors, ruleId) : { ...startErrors, [ruleId]: startError },
  }))
}
