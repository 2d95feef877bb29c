/** The two control points of a cubic Bézier curve from (0, 0) to (1, 1), by coordinate. */
const CURVES = {
  inout: { x: [0.4, 0.2], y: [0, 1] },
  out: { x: [0.2, 0.2], y: [0.7, 1] },
} as const

export type Ease = keyof typeof CURVES
type Controls = readonly [number, number]

/** Bisection steps. They are exact to 2^-28, far below a pixel or a millisecond. */
const HALVINGS = 28

/** The fraction of the distance covered at a fraction of the time. */
export const connectPaceEase = (ease: Ease, time: number): number => across(CURVES[ease].x, CURVES[ease].y, time)

/** The fraction of the time at which a fraction of the distance is covered. */
export const timeOfWay = (ease: Ease, way: number): number => across(CURVES[ease].y, CURVES[ease].x, way)

/** One coordinate of the curve where the other is `value`. Both are monotonic, so bisection finds the point. */
function across(given: Controls, wanted: Controls, value: number): number {
  if (value <= 0) return 0
  if (value >= 1) return 1
  let [low, high] = [0, 1]
  for (let halving = 0; halving < HALVINGS; halving++) {
    const middle = (low + high) / 2
    if (bezier(given, middle) < value) low = middle
    else high = middle
  }
  return bezier(wanted, (low + high) / 2)
}

const bezier = ([first, second]: Controls, t: number): number =>
  3 * (1 - t) ** 2 * t * first + 3 * (1 - t) * t ** 2 * second + t ** 3
