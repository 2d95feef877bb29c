import { useCallback, useEffect, useState, useSyncExternalStore } from 'react'
import type { CastPlayer, PlayerState } from './cast-player.ts'

/** Draws the component again at every change, and in every frame while the recording plays. */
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

/** For what shows times of the recording: they change with its length, when idle time is skipped or no longer is. */
export function useDuration(player: CastPlayer): number {
  const subscribe = useCallback((listener: () => void) => player.onChange(listener), [player])
  return useSyncExternalStore(subscribe, () => player.duration)
}
