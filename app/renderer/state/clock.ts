import { useMemo, useSyncExternalStore } from 'react'

/** The current time, updated every `stepMs`. Without a step it is constant, and no timer runs. */
export function useNow(stepMs: number | undefined): number {
  const clock = useMemo(() => startClock(stepMs), [stepMs])
  return useSyncExternalStore(clock.subscribe, clock.read)
}

function startClock(stepMs: number | undefined) {
  let now = Date.now()
  return {
    read: () => now,
    subscribe: (listener: () => void) => {
      const tick = () => {
        now = Date.now()
        listener()
      }
      const timer = stepMs === undefined ? undefined : setInterval(tick, stepMs)
      return () => clearInterval(timer)
    },
  }
}
