/*
 * Drops messages below one minimum level for the whole process, initially `info`, and passes the
 * attributes of the others through `redact` before they are formatted.
 */
import { formatLogLine, LEVEL_ORDER, type LogLevel } from '#core-model/logger'
import { redact } from '#core-model/redaction'

let minimum: LogLevel = 'info'

export function setLogLevel(level: LogLevel): void {
  minimum = level
}

/** Logs to standard error: standard output carries the protocol. */
export function log(level: LogLevel, msg: string, attrs?: unknown): void {
  if (LEVEL_ORDER[level] < LEVEL_ORDER[minimum]) return
  process.stderr.write(`${formatLogLine({ ts: Date.now(), level, name: 'core', msg, attrs: redact(attrs) })}\n`)
}
