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
])('a strip of %i px with one terminal tab is at level %i', (px, level) => {
  expect(stripDensity(px / 16, ['web'], true, 0)).toBe(level)
})

test('a longer text of the overview button leaves less for the words, and as much for the tools', () => {
  const levels = [712, 680, 640, 456].map((px) => stripDensity(px / 16, ['web'], true, 0, 'x'.repeat(25)))
  expect(levels).toEqual([0, 1, 1, 2])
})

test('without terminal tools the controls are measured, and nothing folds', () => {
  expect([24, 23.9, 1].map((rem) => stripDensity(rem, ['web'], false, 5))).toEqual([0, 2, 2])
})

test('a tab wants no less and no more than its bounds', () => {
  expect(tabsWantRem(['a', 'a title far longer than a tab'])).toBe(16.25)
})
