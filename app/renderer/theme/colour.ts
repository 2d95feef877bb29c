import { type Channels, channels, mix, toHex } from '#core-model/appearance/colours'

/** Hue in degrees below 360; saturation and value from 0 to 1. */
export interface Hsv {
  h: number
  s: number
  v: number
}

const RGB = /^rgba?\(\s*([\d.]+%?)(?:\s*,\s*|\s+)([\d.]+%?)(?:\s*,\s*|\s+)([\d.]+%?)\s*(?:[,/]\s*[\d.]+%?\s*)?\)$/i

/** Parses #rgb, #rrggbb and rgb(), with or without an alpha value, which is dropped. */
export function parseColor(text: string): Channels | null {
  const [, ...parts] = RGB.exec(text.trim()) ?? []
  if (parts.length === 0) return channels(text.trim().replace(/^(#[\da-f]{3})[\da-f]$/i, '$1'))
  const values = parts.map((part) => (part.endsWith('%') ? (parseFloat(part) * 255) / 100 : parseFloat(part)))
  const [red = 0, green = 0, blue = 0] = values.map(Math.round)
  return values.every((value) => value <= 255) ? [red, green, blue] : null
}

export function normalizeHex(text: string): string | null {
  const colour = parseColor(text)
  return colour && toHex(colour)
}

export function sameColor(a: string, b: string): boolean {
  const hex = normalizeHex(a)
  return hex !== null && hex === normalizeHex(b)
}

/** Blends two colours. `amount` is the share of `over`. */
export function mixColors(under: string, over: string, amount: number): string | null {
  const [from, to] = [normalizeHex(under), normalizeHex(over)]
  return from && to && mix(to, from, toUnit(amount))
}

/** A grey has no hue and uses the hint, so that a colour picker dragged to grey and back keeps its hue. */
function rgbToHsv([red, green, blue]: Channels, hueHint = 0): Hsv {
  const largest = Math.max(red, green, blue)
  const delta = largest - Math.min(red, green, blue)
  if (delta === 0) return { h: hueHint, s: 0, v: largest / 255 }
  let sixths = (red - green) / delta + 4
  if (largest === red) sixths = (green - blue) / delta
  else if (largest === green) sixths = (blue - red) / delta + 2
  return { h: wrapHue(sixths * 60), s: delta / largest, v: largest / 255 }
}

function hsvToRgb({ h, s, v }: Hsv): Channels {
  const channel = (offset: number): number => {
    const sixths = (offset + wrapHue(h) / 60) % 6
    return Math.round(255 * toUnit(v) * (1 - toUnit(s) * toUnit(Math.min(sixths, 4 - sixths))))
  }
  return [channel(5), channel(3), channel(1)]
}

export function colorToHsv(text: string, hueHint = 0): Hsv | null {
  const colour = parseColor(text)
  return colour && rgbToHsv(colour, hueHint)
}

export const hsvToHex = (hsv: Hsv): string => toHex(hsvToRgb(hsv))

export const toUnit = (value: number): number => Math.min(1, Math.max(0, value))
const wrapHue = (degrees: number): number => ((degrees % 360) + 360) % 360
