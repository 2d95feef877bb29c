/*
 * Splits a time-ordered list of notifications into consecutive runs that share a day label,
 * keeping the order of the records.
 */
import type { NotificationRecord } from '#core-model/notifications/notifications'
import { formatDate } from '../../format/dates.ts'

const DAY: Intl.DateTimeFormatOptions = { weekday: 'long', month: 'short', day: 'numeric' }

export interface Day {
  label: string
  records: NotificationRecord[]
}

/** In list order, newest first. */
export function byDay(
  records: readonly NotificationRecord[],
  now: number,
  words: { today: string; yesterday: string },
): Day[] {
  const today = new Date(now)
  const yesterday = new Date(now)
  // On the first of a month this passes 0, which `setDate` turns into the last day of the month
  // before.
  yesterday.setDate(today.getDate() - 1)
  const days: Day[] = []
  for (const record of records) {
    const date = new Date(record.time).toDateString()
    const label =
      date === today.toDateString()
        ? words.today
        : date === yesterday.toDateString()
          ? words.yesterday
          : formatDate(record.time, DAY)
    const day = days.at(-1)
    // Compares with the last run only, so unordered input would repeat a label. An empty list
    // gives no days.
    if (day?.label === label) day.records.push(record)
    else days.push({ label, records: [record] })
  }
  return days
}
