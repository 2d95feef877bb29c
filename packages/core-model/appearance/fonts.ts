export const FONT_SIZE_MIN = 6
export const FONT_SIZE_MAX = 72
export const FONT_SIZE_STEP = 1
/** Line heights are multiples of the font size. */
export const LINE_HEIGHT_MIN = 0.8
export const LINE_HEIGHT_MAX = 2
export const LINE_HEIGHT_DEFAULT = 1.2
const LINE_HEIGHT_DECIMALS = 2
const DEFAULT_FONT_SIZE = { phone: 10, tablet: 12, desktop: 14 } as const
export type DeviceKind = keyof typeof DEFAULT_FONT_SIZE

export function defaultFontSize(platform: DeviceKind): number {
  return DEFAULT_FONT_SIZE[platform]
}

export function normalizeFontSize(value: unknown, platform: DeviceKind): number {
  const size = readNumber(value)
  if (size === null) return defaultFontSize(platform)
  return clamp(Math.round(size / FONT_SIZE_STEP) * FONT_SIZE_STEP, FONT_SIZE_MIN, FONT_SIZE_MAX)
}

export function normalizeLineHeight(value: unknown): number {
  const height = readNumber(value)
  if (height === null) return LINE_HEIGHT_DEFAULT
  return clamp(round(height, LINE_HEIGHT_DECIMALS), LINE_HEIGHT_MIN, LINE_HEIGHT_MAX)
}

export function stepFontSize(value: unknown, steps: number, platform: DeviceKind): number {
  return normalizeFontSize(normalizeFontSize(value, platform) + steps * FONT_SIZE_STEP, platform)
}

export function formatFontSize(value: number): string {
  return `${round(value, 1)} px`
}

export function formatLineHeight(value: number): string {
  return String(round(value, LINE_HEIGHT_DECIMALS))
}

function readNumber(value: unknown): number | null {
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : null
}

const round = (value: number, decimals: number): number => Number(value.toFixed(decimals))

const clamp = (value: number, min: number, max: number): number => Math.min(Math.max(value, min), max)
