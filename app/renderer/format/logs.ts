import { byteUnit, formatDecimal } from '#core-model/i18n/messages'
import { uiLocale } from '../i18n/i18n.ts'

const KIB = 1024
const MIB = 1024 * KIB

/** The size of a log or recording, in the same units as their limits. */
export function formatLogSize(bytes: number): string {
  const locale = uiLocale()
  if (bytes < KIB) return `${bytes} ${byteUnit('B', locale)}`
  const [size, unit] = bytes < MIB ? [KIB, 'KiB'] : [MIB, 'MiB']
  return `${formatDecimal(bytes / size, 1, locale)} ${byteUnit(unit, locale)}`
}

/** A limit in whole MiB, as it is set. */
export const formatLimit = (mib: number): string =>
  `${formatDecimal(mib, 0, uiLocale())} ${byteUnit('MiB', uiLocale())}`

/** "web-1-2026-03-09-0705": a name that every file system accepts. */
export function exportFileStem(hostLabel: string, startedAt: number): string {
  const host = (hostLabel || 'local').replace(/[^\w.-]+/g, '-').replace(/^-+|-+$/g, '') || 'session'
  const at = new Date(startedAt)
  const [month, day, hour, minute] = [at.getMonth() + 1, at.getDate(), at.getHours(), at.getMinutes()].map((part) =>
    String(part).padStart(2, '0'),
  )
  return `${host}-${at.getFullYear()}-${month}-${day}-${hour}${minute}`
}
