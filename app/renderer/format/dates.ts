import { uiLocale } from '../i18n/i18n.ts'

/** Shown for an unknown size or time. */
export const MISSING = '—'

export const DATE = { dateStyle: 'medium' } as const
export const DATE_AND_TIME = { dateStyle: 'medium', timeStyle: 'short' } as const
/** For a recent or near time: without the year. */
export const DAY_AND_TIME = { day: 'numeric', month: 'short', hour: 'numeric', minute: '2-digit' } as const
export const TIME = { timeStyle: 'short' } as const

/** Creating a formatter takes a hundred times as long as using it, and a folder has a date in every row. */
const formats = new WeakMap<Intl.DateTimeFormatOptions, { locale: string; format: Intl.DateTimeFormat }>()

/** Formats in the interface's locale. `style` must be a constant, because its formatter is cached. */
export function formatDate(ms: number, style: Intl.DateTimeFormatOptions): string {
  if (!(ms > 0) || Number.isNaN(new Date(ms).getTime())) return MISSING
  const locale = uiLocale()
  if (formats.get(style)?.locale !== locale)
    formats.set(style, {
      locale,
      format: new Intl.DateTimeFormat(locale, style.hour ? { ...style, hour: hourStyle(locale) } : style),
    })
  return formats.get(style)!.format.format(ms)
}

/** Follows the locale's own short time: "1:34 AM", but "01:34" in German. */
function hourStyle(locale: string): 'numeric' | '2-digit' {
  const parts = new Intl.DateTimeFormat(locale, TIME).formatToParts(new Date(2000, 0, 1, 1))
  return parts.some(({ type, value }) => type === 'hour' && value.length > 1) ? '2-digit' : 'numeric'
}
