import { expect, test } from 'vitest'
import { formatFontSize, normalizeFontSize, normalizeLineHeight, stepFontSize, type DeviceKind } from './fonts.ts'

test.each<[unknown, DeviceKind, number]>([
  ['13.6', 'desktop', 14],
  ['0x10', 'desktop', 16],
  ['abc', 'phone', 10],
  ['  ', 'tablet', 12],
  [true, 'desktop', 14],
  [Infinity, 'desktop', 14],
  [100, 'desktop', 72],
  [12.5, 'desktop', 13],
])('font size %j on a %s is %i', (value, platform, size) => expect(normalizeFontSize(value, platform)).toBe(size))

test.each([
  [1.234, 1.23],
  [3, 2],
  [-1, 0.8],
  [null, 1.2],
])('line height %j is %d', (value, height) => expect(normalizeLineHeight(value)).toBe(height))

test('steps stay within the limits, and sizes are formatted without trailing zeros', () => {
  expect(stepFontSize(72, 1, 'desktop')).toBe(72)
  expect(stepFontSize('', -2, 'phone')).toBe(8)
  expect([13, 13.5].map(formatFontSize)).toEqual(['13 px', '13.5 px'])
})
