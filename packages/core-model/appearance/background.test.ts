import { expect, test } from 'vitest'
import { BACKGROUND_IMAGE_MAX_BYTES } from './background-limits.ts'
import { backgroundDim, checkBackgroundImage } from './background.ts'
import { concatBytes, fromHex } from '../bytes.ts'
import { channels } from './colours.ts'

const hex = (value: number, digits: number): string => value.toString(16).padStart(digits, '0')
const png = (width: number, height: number): string =>
  `89504e470d0a1a0a0000000d49484452${hex(width, 8)}${hex(height, 8)}`
const JPEG = 'ffd8'
const APP = 'ffe00004ffc2'
const frame = (marker: string): string => `ff${marker}000b080064012c01011100`
const webp = (chunk: string, rest: string): string => `5249464600000000574542505650${chunk}00000000${rest}`

test.each([
  ['a PNG', png(8192, 2929), 'png 8192 2929'],
  ['one pixel row too many', png(8192, 2930), 'tooManyPixels'],
  ['a side too long', png(8193, 1), 'tooManyPixels'],
  ['a PNG without width', png(0, 10), 'notImage'],
  ['a PNG cut off', png(10, 10).slice(0, -2), 'notImage'],
  ['a GIF', '47494638396101000100800000', 'notImage'],
  ['a progressive JPEG after other segments and fill bytes', `${JPEG}${APP}ffff${frame('c2')}`, 'jpeg 300 100'],
  ['a Huffman table, which is no frame', `${JPEG}${frame('c4')}${frame('c0')}`, 'jpeg 300 100'],
  ['a JPEG whose scan comes first', `${JPEG}ffda0008${frame('c0')}`, 'notImage'],
  ['a JPEG segment past the end', `${JPEG}ffe0ffff${frame('c0')}`, 'notImage'],
  ['a lossy WebP', webp('3820', '0000009d012a2c416480'), 'webp 300 100'],
  ['a lossless WebP', webp('384c', '2f2bc11800'), 'webp 300 100'],
  ['a lossless WebP of the largest size', webp('384c', '2fffffffff'), 'tooManyPixels'],
  ['an extended WebP', webp('3858', '000000002b0100630000'), 'webp 300 100'],
])('%s', (_, bytes, expected) => {
  const verdict = checkBackgroundImage(fromHex(bytes))
  expect(verdict.ok ? `${verdict.type} ${verdict.width} ${verdict.height}` : verdict.reason).toBe(expected)
})

test('a file above the size limit is refused before it is parsed', () => {
  const image = concatBytes(fromHex(png(1, 1)), new Uint8Array(BACKGROUND_IMAGE_MAX_BYTES - 24))
  expect(checkBackgroundImage(image).ok).toBe(true)
  expect(checkBackgroundImage(concatBytes(image, new Uint8Array(1)))).toEqual({ ok: false, reason: 'tooLarge' })
})

test('an image is dimmed as far as necessary for readable text', () => {
  const theme = { background: '#000000ff', foreground: '#fff', red: '#330000' }
  expect(backgroundDim(theme, 0.3)).toEqual({ imageWeight: 0.3, overlayAlpha: 0 })
  // White has a contrast of 3 on greys up to #949494.
  const { imageWeight, overlayAlpha } = backgroundDim(theme, 0.8)
  expect(imageWeight).toBeCloseTo(0x94 / 0xff, 2)
  expect(imageWeight).toBeCloseTo(0.8 * (1 - overlayAlpha), 10)
  // A colour that is readable on the plain background requires a darker image.
  expect(backgroundDim({ ...theme, red: '#ff5555' }, 0.8).imageWeight).toBeLessThan(0.4)
})

test.each([
  [{ background: '#000', foreground: '#fff' }, 0],
  [{ background: '#000', foreground: '#333' }, 0.5],
  [{ background: 'black', foreground: '#fff' }, 0.5],
])('with %o and opacity %d no image is visible', (theme, opacity) => {
  expect(backgroundDim(theme, opacity)).toEqual({ imageWeight: 0, overlayAlpha: 1 })
})

test('colours with three, six or eight digits are parsed', () => {
  expect(['#abc', ' #AABBCC80', 'red'].map(channels)).toEqual([[170, 187, 204], [170, 187, 204], null])
})
