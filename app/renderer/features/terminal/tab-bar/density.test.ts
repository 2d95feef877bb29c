import { expect, test } from 'vitest'
import { stripDensity, tabsWantRem } from './density.ts'

test.each([
  [648, 0],
  [647, 1],
  [576, 1],
  [575, 2],
  [456, 2],
  [455, 3],
  [0, 0],
])('a tab bar of %i px with one terminal tab has density %i', (px, level) => {
  expect(stripDensity(px / 16, ['web'], true, 0)).toBe(level)
})

test('without terminal tools the controls are measured, and none moves into the menu', () => {
  expect([24, 23.9, 1].map((rem) => stripDensity(rem, ['web'], false, 5))).toEqual([0, 2, 2])
})

test('the estimated width of a tab stays within its limits', () => {
  expect(tabsWantRem(['a', 'a title far longer than a tab'])).toBe(16.25)
})
