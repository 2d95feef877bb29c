/*
 * Checks cell counts for wide, combining and joined characters and for control codes.
 */
import { expect, test } from 'vitest'
import { terminalCellWidth } from './cell-width.ts'

test.each([
  ['abc', 3],
  ['漢', 2],
  ['e\u0301\ufe0f', 1],
  ['👩🏽\u200d💻a', 3],
  ['\u200da', 1],
  ['\t\x1b\x7f', 0],
  ['\x85', 1],
])('%j takes %i cells', (text, cells) => {
  expect(terminalCellWidth(text)).toBe(cells)
})
