/*
 * Checks the placement arithmetic with plain numbers, so no terminal or DOM is needed.
 */
import { expect, test } from 'vitest'
import { placePopup, sideOf, wordStart } from './placement.ts'

// Third row: 3 - 170 = -167, which takes 3 rows of 80, so the column is -167 + 240 = 73.
test.each([
  [20, 80, 5, { col: 15, rowsUp: 0 }],
  [3, 80, 10, { col: 73, rowsUp: 1 }],
  [3, 80, 170, { col: 73, rowsUp: 3 }],
])('a word that ends in column %i of %i and has %i cells starts at %o', (cursorX, cols, cells, start) => {
  expect(wordStart(cursorX, cols, cells)).toEqual(start)
})

const PANE = { width: 800, height: 400 }
// Third row: 126 px remain below and 146 above, both under the wanted 200, so the larger side
// wins.
test.each([
  ['below', { left: 100, top: 20, height: 20 }, { left: 100, top: 40, maxHeight: 224 }],
  ['above at the lower edge', { left: 100, top: 300, height: 20 }, { left: 100, top: 100, maxHeight: 224 }],
  ['where there is more room', { left: 100, top: 150, height: 120 }, { left: 100, top: 4, maxHeight: 146 }],
  ['inside the right edge', { left: 700, top: 20, height: 20 }, { left: 496, top: 40, maxHeight: 224 }],
])('the popup is placed %s', (_, anchor, place) => {
  expect(placePopup(anchor, PANE, { width: 300, height: 200 }, 224)).toEqual({ ...place, maxWidth: 792 })
})

// A card needs 288 + 8 = 296 px; at 250, both sides have 250.
test.each([
  [100, 'right'],
  [350, 'left'],
  [250, null],
])('with the popup at %i, its card is placed %s', (left, side) => expect(sideOf(left, 300, 800, 288)).toBe(side))
