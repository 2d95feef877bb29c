/*
 * Checks the rectangles of box and block characters by painting them into a small grid of text,
 * one group per pixel row.
 */
import { expect, test } from 'vitest'
import { rectanglesOf } from './box-glyphs.ts'

/** The drawing in a cell of five by five pixels, row by row. */
function picture(character: string): string {
  // With these sizes a light line lies on pixel 2, and the strokes of a double line on 1 and 3,
  // around an open gap.
  const rectangles = rectanglesOf(character, { width: 5, height: 5, stroke: 1 })
  const isInk = (x: number, y: number) => rectangles.some(([l, t, r, b]) => l <= x && x < r && t <= y && y < b)
  const range = [0, 1, 2, 3, 4]
  return range.map((y) => range.map((x) => (isInk(x, y) ? '#' : '.')).join('')).join(' ')
}

test.each([
  ['│', '..#.. ..#.. ..#.. ..#.. ..#..'],
  ['┐', '..... ..... ###.. ..#.. ..#..'],
  ['┝', '..#.. ..#.. ..### ..### ..#..'],
  ['╔', '..... .#### .#... .#.## .#.#.'],
  ['╟', '.#.#. .#.#. .#.## .#.#. .#.#.'],
  ['╬', '.#.#. ##.## ..... ##.## .#.#.'],
  ['▚', '###.. ###.. ###.. ...## ...##'],
])('%s', (character, expected) => expect(picture(character)).toBe(expected))
