import { internalError } from '../errors.ts'

export type Channels = readonly [red: number, green: number, blue: number]

/** The minimum contrast of text. */
export const MIN_TEXT_CONTRAST = 4.5
/** The contrast that terminal colours are adjusted to if text is to be kept readable. */
export const READABLE_CONTRAST_RATIO = 3

/** The names of the ANSI colours in a terminal theme. */
export const THEME_COLOURS = [
  'black',
  'red',
  'green',
  'yellow',
  'blue',
  'magenta',
  'cyan',
  'white',
  'brightBlack',
  'brightRed',
  'brightGreen',
  'brightYellow',
  'brightBlue',
  'brightMagenta',
  'brightCyan',
  'brightWhite',
] as const

/** Parses #rgb, #rrggbb and #rrggbbaa. Ignores the alpha value. */
export function channels(colour: string): Channels | null {
  const [, digits] = /^#([\da-f]{3}|[\da-f]{6}|[\da-f]{8})$/i.exec(colour.trim()) ?? []
  if (!digits) return null
  const wide = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits
  const channel = (at: number): number => Number.parseInt(wide.slice(at, at + 2), 16)
  return [channel(0), channel(2), channel(4)]
}

export function toHex(colour: Channels): string {
  const digits = colour.map((channel) =>
    Math.min(255, Math.max(0, Math.round(channel)))
      .toString(16)
      .padStart(2, '0'),
  )
  return `#${digits.join('')}`
}

/** The relative luminance according to WCAG 2: 0 is black, 1 is white. */
export function relativeLuminance(colour: string): number {
  const [red, green, blue] = opaque(colour).map((channel) => {
    const value = channel / 255
    return value <= 0.03928 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!
}

/** From 1 for equal colours to 21 for black on white. */
export function contrastRatio(a: string, b: string): number {
  const [first, second] = [relativeLuminance(a), relativeLuminance(b)]
  return (Math.max(first, second) + 0.05) / (Math.min(first, second) + 0.05)
}

/** A mixture with a share `t` of `a` and 1 − `t` of `b`. */
export function mix(a: string, b: string, t: number): string {
  const [from, to] = [opaque(a), opaque(b)]
  const channel = (index: 0 | 1 | 2): number => to[index] + (from[index] - to[index]) * t
  return toHex([channel(0), channel(1), channel(2)])
}

/** Changes the colour towards white or black, only as far as necessary for the contrast. */
export function ensureContrast(colour: string, background: string, ratio: number): string {
  if (contrastRatio(colour, background) >= ratio) return colour
  const target = relativeLuminance(background) < 0.5 ? '#ffffff' : '#000000'
  let low = 0
  let high = 1
  for (let round = 0; round < 8; round++) {
    const middle = (low + high) / 2
    if (contrastRatio(mix(target, colour, middle), background) >= ratio) high = middle
    else low = middle
  }
  return mix(target, colour, high)
}

function opaque(colour: string): Channels {
  const digits = colour.trim().replace(/^#/, '')
  const parsed = digits.length > 6 ? null : channels(`#${digits}`)
  if (!parsed) throw internalError('VALIDATION', `Not a hex colour: ${colour}`)
  return parsed
}
