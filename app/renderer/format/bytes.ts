import { byteUnit, formatDecimal } from '#core-model/i18n/messages'
import { uiLocale } from '../i18n/i18n.ts'
import { DATE, DATE_AND_TIME, DAY_AND_TIME, MISSING, formatDate } from './dates.ts'

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB', 'PB']

/** The size of a file or a transfer: "1.5 KB", "10 KB". */
export function formatBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes < 0) return MISSING
  const power = Math.max(
    0,
    UNITS.findLastIndex((_, index) => bytes >= 1024 ** index),
  )
  const value = bytes / 1024 ** power
  const amount = power === 0 ? bytes : formatDecimal(value, value < 10 ? 1 : 0, uiLocale())
  return `${amount} ${byteUnit(UNITS[power]!, uiLocale())}`
}

export const formatRate = (bytesPerSec: number): string => `${formatBytes(Math.round(bytesPerSec))}/s`

/** "2h 5m", "3m 4s" or "5s", the same in every language. */
export function formatEta(ms: number | null | undefined): string {
  if (typeof ms !== 'number' || !Number.isFinite(ms)) return MISSING
  const seconds = Math.max(0, Math.round(ms / 1000))
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60]
  if (hours > 0) return `${hours}h ${minutes}m`
  return minutes > 0 ? `${minutes}m ${seconds % 60}s` : `${seconds}s`
}

export const formatMtime = (ms: number): string => formatDate(ms, DATE_AND_TIME)

/** Day and time within this year, else only the date. */
export function formatMtimeShort(ms: number, now = Date.now()): string {
  return formatDate(ms, new Date(ms).getFullYear() === new Date(now).getFullYear() ? DAY_AND_TIME : DATE)
}
