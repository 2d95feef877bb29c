/*
 * Checks where saved windows reopen and how a drag at the top edge resizes them, on a large
 * display to the left of a small primary one.
 */
import { expect, test } from 'vitest'
import { MIN_WINDOW, resizeFromTop, windowGeometry, workAreaFor } from './geometry.ts'

const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })
const DISPLAYS = [
  { workArea: rect(-1920, 30, 1920, 1050), primary: false },
  { workArea: rect(0, 0, 800, 500), primary: true },
]

// The window across two displays covers 700 × 270 px on the left one and 300 × 300 px on the
// primary one, so the left one wins. It then moves fully inside and grows to the minimum height of
// 600.
test.each([
  ['none: the primary display, which is small', null, { width: 800, height: 500 }],
  ['on a display', rect(-1500.5, 100, 1000, 700), rect(-1500, 100, 1000, 700)],
  ['across two', rect(-700, 0, 1000, 300), rect(-1000, 30, 1000, 600)],
  ['on one that has gone', rect(-5000, 100, 3000, 700), rect(-1920, 100, 1920, 700)],
])('a window opens at saved bounds %s', (_, saved, bounds) => {
  expect(windowGeometry(saved, workAreaFor(saved, DISPLAYS)).bounds).toEqual(bounds)
})

// The height can shrink by 200 and the width by 100 before the minimum is reached; a longer drag
// stops there, and the opposite edge stays in place.
test.each([
  ['top', 50, 5000, rect(0, 200, 1000, 600)],
  ['top', 0, -300, rect(0, -300, 1000, 1100)],
  ['top-left', 500, 0, rect(100, 0, 900, 800)],
  ['top-right', -500, 0, rect(0, 0, 900, 800)],
  ['top-right', 40, 0, rect(0, 0, 1040, 800)],
] as const)('%s dragged by %i, %i', (edge, dx, dy, bounds) => {
  expect(resizeFromTop(rect(0, 0, 1000, 800), edge, dx, dy, MIN_WINDOW)).toEqual(bounds)
})
