import {
  BACKGROUND_IMAGE_MAX_BYTES,
  BACKGROUND_IMAGE_MAX_PIXELS,
  BACKGROUND_IMAGE_MAX_SIDE,
} from './background-limits.ts'
import {
  MIN_TEXT_CONTRAST,
  READABLE_CONTRAST_RATIO,
  THEME_COLOURS,
  channels,
  contrastRatio,
  relativeLuminance,
  toHex,
  type Channels,
} from './colours.ts'
import type { TerminalTheme } from '../settings/settings-records.ts'

const BACKGROUND_IMAGE_MIME = { png: 'image/png', jpeg: 'image/jpeg', webp: 'image/webp' } as const
type ImageType = keyof typeof BACKGROUND_IMAGE_MIME

interface ImageSize {
  type: ImageType
  width: number
  height: number
}

export type BackgroundImageVerdict =
  | ({ ok: true; mime: string } & ImageSize)
  | { ok: false; reason: 'tooLarge' | 'notImage' | 'tooManyPixels' }

/** Checks an image by its header only: a small file can have dimensions that are too large to decode. */
export function checkBackgroundImage(bytes: Uint8Array): BackgroundImageVerdict {
  if (bytes.length > BACKGROUND_IMAGE_MAX_BYTES) return { ok: false, reason: 'tooLarge' }
  const size = pngSize(bytes) ?? jpegSize(bytes) ?? webpSize(bytes)
  if (!size || size.width === 0 || size.height === 0) return { ok: false, reason: 'notImage' }
  const { type, width, height } = size
  if (Math.max(width, height) > BACKGROUND_IMAGE_MAX_SIDE || width * height > BACKGROUND_IMAGE_MAX_PIXELS)
    return { ok: false, reason: 'tooManyPixels' }
  return { ok: true, type, mime: BACKGROUND_IMAGE_MIME[type], width, height }
}

function pngSize(bytes: Uint8Array): ImageSize | null {
  if (bytes.length < 24 || !holds(bytes, 0, '\x89PNG\r\n\x1a\n\0\0\0\rIHDR')) return null
  const view = viewOf(bytes)
  return { type: 'png', width: view.getUint32(16), height: view.getUint32(20) }
}

function jpegSize(bytes: Uint8Array): ImageSize | null {
  if (!holds(bytes, 0, '\xff\xd8')) return null
  const view = viewOf(bytes)
  let at = 2
  while (at + 4 <= bytes.length) {
    if (bytes[at] !== 0xff) return null
    const marker = view.getUint8(at + 1)
    if (marker === 0xff) at += 1
    else if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7)) at += 2
    else if (marker === 0xd9 || marker === 0xda) return null
    else {
      const length = view.getUint16(at + 2)
      if (length < 2 || at + 2 + length > bytes.length) return null
      if (isFrameHeader(marker))
        return length < 7 ? null : { type: 'jpeg', width: view.getUint16(at + 7), height: view.getUint16(at + 5) }
      at += 2 + length
    }
  }
  return null
}

function webpSize(bytes: Uint8Array): ImageSize | null {
  if (bytes.length < 25 || !holds(bytes, 0, 'RIFF') || !holds(bytes, 8, 'WEBP')) return null
  const view = viewOf(bytes)
  if (holds(bytes, 12, 'VP8L') && bytes[20] === 0x2f) {
    const sides = view.getUint32(21, true)
    return { type: 'webp', width: (sides & 0x3fff) + 1, height: ((sides >> 14) & 0x3fff) + 1 }
  }
  if (bytes.length < 30) return null
  if (holds(bytes, 12, 'VP8 ') && holds(bytes, 23, '\x9d\x01\x2a'))
    return { type: 'webp', width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff }
  if (!holds(bytes, 12, 'VP8X')) return null
  const side = (offset: number): number => view.getUint16(offset, true) + (view.getUint8(offset + 2) << 16) + 1
  return { type: 'webp', width: side(24), height: side(27) }
}

export interface BackgroundDim {
  /** The share of the image that remains visible. */
  imageWeight: number
  /** The opacity of the terminal's background colour, which is painted over the image. */
  overlayAlpha: number
}

/**
 * How much an image must be dimmed so that the theme's text is readable on any part of it. With the contrast of plain
 * text, most themes would hide every image.
 */
export function backgroundDim(theme: TerminalTheme, opacity: number): BackgroundDim {
  const wanted = Math.min(1, Math.max(0, opacity))
  const background = opaque(theme.background)
  const foreground = opaque(theme.foreground)
  const hidden = { imageWeight: 0, overlayAlpha: 1 }
  if (!background || !foreground || wanted === 0) return hidden
  if (contrastRatio(foreground, background) < READABLE_CONTRAST_RATIO) return hidden
  const reads = (colour: string | null): colour is string =>
    colour !== null && contrastRatio(colour, background) >= MIN_TEXT_CONTRAST
  // A colour that is hard to read even on the plain background does not limit the image.
  const colours = [foreground, ...THEME_COLOURS.map((name) => opaque(theme[name])).filter(reads)]
  const holdsAt = (weight: number): boolean => colours.every((colour) => readsOverAnyImage(colour, background, weight))
  if (holdsAt(wanted)) return { imageWeight: wanted, overlayAlpha: 0 }
  let low = 0
  let high = wanted
  for (let round = 0; round < 30; round++) {
    const middle = (low + high) / 2
    if (holdsAt(middle)) low = middle
    else high = middle
  }
  return { imageWeight: low, overlayAlpha: 1 - low / wanted }
}

function readsOverAnyImage(colour: string, background: string, weight: number): boolean {
  const brightest = backgroundComposite(background, '#ffffff', weight)
  const darkest = backgroundComposite(background, '#000000', weight)
  const luminance = relativeLuminance(colour)
  if (luminance >= relativeLuminance(brightest)) return contrastRatio(colour, brightest) >= READABLE_CONTRAST_RATIO
  return luminance <= relativeLuminance(darkest) && contrastRatio(colour, darkest) >= READABLE_CONTRAST_RATIO
}

function backgroundComposite(background: string, image: string, weight: number): string {
  const below: Channels = channels(background) ?? [0, 0, 0]
  const above = channels(image) ?? below
  const channel = (index: 0 | 1 | 2): number => below[index] + weight * (above[index] - below[index])
  return toHex([channel(0), channel(1), channel(2)])
}

function opaque(colour: string | undefined): string | null {
  const parsed = colour === undefined ? null : channels(colour)
  return parsed && toHex(parsed)
}

function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
}

function holds(bytes: Uint8Array, at: number, text: string): boolean {
  return Array.from(text).every((character, index) => bytes[at + index] === character.charCodeAt(0))
}

/** C4, C8 and CC are in the range of frame headers, but have other meanings. */
function isFrameHeader(marker: number): boolean {
  return marker >= 0xc0 && marker <= 0xcf && marker !== 0xc4 && marker !== 0xc8 && marker !== 0xcc
}
