import { useCallback, useEffect, useState, useSyncExternalStore } from 'react'
import type { CastPlayer, PlayerState } from './cast-player.ts'

/** Re-renders the component at every change, and in every frame while the recording plays. */
export function usePlayerState(player: CastPlayer): PlayerState {
  const [state, setState] = useState(player.state)
  const { playing } = state
  useEffect(() => player.onChange(setState), [player])
  useEffect(() => {
    if (!playing) return undefined
    const drawFrame = () => {
      setState(player.state)
      frame = requestAnimationFrame(drawFrame)
    }
    let frame = requestAnimationFrame(drawFrame)
    return () => cancelAnimationFrame(frame)
  }, [player, playing])
  return state
}

/**
 * For components that show times of the recording: those change with its length when skipping idle time is turned on or
 * off.
 */
export function useDuration(player: CastPlayer): number {
  const subscribe = useCallback((listener: () => void) => player.onChange(listener), [player])
  return useSyncExternalStore(subscribe, () => player.duration)
}
