// In layout pixels: x runs along the course, y across it and downwards.

export const CONNECT_WAVE = {
  amplitude: 4.2,
  amplitudeCompact: 2.2,
  length: 46,
  /** The time in which the pattern moves by one wave length. */
  periodMs: 2600,
  /** The remaining fraction of the amplitude after arrival, and how long the change takes. */
  calm: 0.45,
  calmMs: 600,
  /** The distance between two points of a drawn wave. */
  step: 4,
}
export const BOAT_SCALE = { full: 1.25, compact: 0.8 }
/**
 * `draught` lifts the drawing until its keel is on the wave. `rock` is how much of the wave's slope the boat follows:
 * with all of it, a hull longer than half a wave would seem to capsize.
 */
export const CONNECT_BOAT = { width: 24, draught: 8, rock: 0.45 }
export const CONNECT_BUOY = { width: 14, rock: 0.3 }

const TAU = 2 * Math.PI

/** The water of one leg at one moment. */
export interface Water {
  time: number
  amplitude: number
  /** Where the leg starts in the passage, so that the waves continue from leg to leg. */
  origin: number
  baseline: number
  vertical: boolean
}

interface Floater {
  scale: number
  rock: number
  lift?: number
}

export function wavePath(to: number, water: Water): string {
  if (to <= 0) return ''
  const places = Array.from({ length: Math.ceil(to / CONNECT_WAVE.step) }, (_, index) => index * CONNECT_WAVE.step)
  return `M${[...places, to].map((x) => point(x, water.baseline + waveY(x, water), water)).join('L')}`
}

/** The position of the boat's centre, at least half a hull from either end of the leg. */
export function boatPlace(course: number, length: number, halfHull: number): number {
  const margin = Math.min(length / 2, halfHull)
  return margin + course * (length - 2 * margin)
}

/** The transform of a floating element at `x`. On a vertical leg it only sways. */
export function floatingAt(x: number, water: Water, { scale, rock, lift = 0 }: Floater): string {
  const y = waveY(x, water)
  const slope = water.amplitude * (TAU / CONNECT_WAVE.length) * Math.cos(phaseAt(x, water))
  const tilt = rock * (water.vertical ? 2 * y : (Math.atan(slope) * 360) / TAU)
  const across = water.baseline + y - (water.vertical ? 0 : lift * scale)
  return `translate(${point(x, across, water)}) rotate(${tilt.toFixed(2)}) scale(${scale})`
}

const waveY = (x: number, water: Water): number => water.amplitude * Math.sin(phaseAt(x, water))

const phaseAt = (x: number, { origin, time }: Water): number =>
  TAU * ((origin + x) / CONNECT_WAVE.length - time / CONNECT_WAVE.periodMs)

function point(along: number, across: number, { vertical }: Water): string {
  const [x, y] = vertical ? [across, along] : [along, across]
  return `${x.toFixed(2)} ${y.toFixed(2)}`
}
