/*
 * Checks parsing, conversion, mixing and the fallbacks of theme colours with fixed examples.
 */
import { expect, test } from 'vitest'
import { colorToHsv, hsvToHex, mixColors, normalizeHex } from './colour.ts'
import { effectiveColor } from './theme-colours.ts'

// 50% is 127.5, rounded to 128 or 80 in hex. 255.2 fails because the limit is checked before
// rounding, and "." because it gives NaN.
test.each([
  ['#aabbcc', [' #ABC ', '#abcd', '#aabbccdd']],
  ['#8000ff', ['rgb(50%, 0, 100%)']],
  ['#010203', ['rgb(1 2 3 / 50%)', 'RGBA( 1 , 2,3.2.9,.5)']],
  [null, ['#ab', 'aabbcc', 'rgb(256, 0, 0)', 'rgb(255.2, 0, 0)', 'rgb(-1, 0, 0)', 'rgb(., 0, 0)', 'rgb(1, 2)']],
])('%s is parsed from %j', (hex, texts) => {
  for (const text of texts) expect(normalizeHex(text), text).toBe(hex)
})

test('converting a colour to HSV and back keeps it; a grey keeps its previous hue', () => {
  for (const hex of ['#cd3131', '#0dbc79', '#2472c8', '#bc3f8c', '#000000'])
    expect(hsvToHex(colorToHsv(hex)!)).toBe(hex)
  expect(colorToHsv('#fff', 210)).toEqual({ h: 210, s: 0, v: 1 })
  // The hue wraps to 330 and the saturation is cut to 1.
  expect(hsvToHex({ h: -30, s: 1.5, v: 1 })).toBe('#ff0080')
})

test('a mixed colour is between the two colours', () => {
  // 0.3 of 255 is 76.5, rounded to 77 or 4d; the amount 2 counts as 1.
  expect([0.3, 2].map((amount) => mixColors('#000', 'rgb(255 255 255)', amount))).toEqual(['#4d4d4d', '#ffffff'])
})

// An invalid draft colour is passed over, and a valid one is trimmed but not rewritten.
test.each([
  ['selectionBackground', {}, '#454545'],
  ['cursor', { cursor: 'not a colour', foreground: ' #abc ' }, '#abc'],
  ['cursorAccent', { background: 'rgb(300,0,0)' }, '#000000'],
  ['brightRed', {}, '#f14c4c'],
] as const)('%s of %j', (field, draft, colour) => {
  expect(effectiveColor(field, draft)).toBe(colour)
})
