/*
 * Checks the widths at which the density changes, and the bounds of a tab's estimated width.
 */
import { expect, test } from 'vitest'
import { stripDensity, tabsWantRem } from './density.ts'

test.each([
  [512, 0],
  [511, 1],
  [416, 1],
  [415, 2],
  [0, 0],
])('a tab bar of %i px with one terminal tab has density %i', (px, level) => {
  // The tab wants 6 rem, so 512 px (32 rem) leaves exactly the 26 needed for words, and 416 px
  // exactly the 20 for icons.
  expect(stripDensity(px / 16, ['web'], true, 0)).toBe(level)
})

test('without terminal tools the controls are measured, and none moves into the menu', () => {
  // 15.5 - 6 leaves 9.5, which is just 4.5 + 5.
  expect([15.5, 15.4, 1].map((rem) => stripDensity(rem, ['web'], false, 5))).toEqual([0, 2, 2])
})

test('the estimated width of a tab stays within its limits', () => {
  // 6 for the short title, 10 for the long one and a gap of 0.25.
  expect(tabsWantRem(['a', 'a title far longer than a tab'])).toBe(16.25)
})
