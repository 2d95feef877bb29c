export const PLAYBACK_SPEEDS = [0.5, 1, 1.5, 2, 3, 4] as const

/** While idle time is skipped, no pause of a recording lasts longer. */
export const PLAYBACK_IDLE_LIMIT_SEC = 1
