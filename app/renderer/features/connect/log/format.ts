/*
 * Turns connection log entries into plain text, one line per entry, with local time, upper-case
 * level and message.
 */
import type { ConnLogEntry } from '#contract/ipc/views/sessions'

/** "09:05:03.007", in local time. */
export function logTime(ts: number): string {
  const at = new Date(ts)
  const clock = [at.getHours(), at.getMinutes(), at.getSeconds()].map((part) => String(part).padStart(2, '0'))
  // 7 ms must become "007", since ".7" would read as 700 ms.
  return `${clock.join(':')}.${String(at.getMilliseconds()).padStart(3, '0')}`
}

export const formatLog = (entries: readonly ConnLogEntry[]): string =>
  entries.map(({ ts, level, msg }) => `${logTime(ts)} ${level.toUpperCase()} ${msg}`).join('\n')
