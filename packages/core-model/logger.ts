import { redact, sanitizeLogAttrs, sanitizeLogText } from './redaction.ts'

export const LEVEL_ORDER = { debug: 10, info: 20, warn: 30, error: 40 } as const
export type LogLevel = keyof typeof LEVEL_ORDER

export interface LogRecord {
  ts: number
  level: LogLevel
  name: string
  msg: string
  /** Values of secret keys are removed, but other texts may still contain secrets. */
  attrs?: unknown
}

export type LogSink = (record: LogRecord) => void

type Log = (msg: string, attrs?: unknown) => void

export interface Logger extends Readonly<Record<LogLevel, Log>> {
  readonly name: string
  child(suffix: string): Logger
}

const MINIMUM_LEVEL: LogLevel = 'info'

// A desktop session stores a program's console output in its journal, so the console gets the same redacted text as the
// log file.
let sink: LogSink = (record) => console[record.level](formatLogLine(record))

/** Returns the previous sink, so that the new one can pass records on and restore it later. */
export function setLogSink(next: LogSink): LogSink {
  const previous = sink
  sink = next
  return previous
}

export function createLogger(name: string): Logger {
  const logAt =
    (level: LogLevel): Log =>
    (msg, attrs) => {
      if (LEVEL_ORDER[level] < LEVEL_ORDER[MINIMUM_LEVEL]) return
      try {
        const record: LogRecord = { ts: Date.now(), level, name, msg }
        if (attrs !== undefined) record.attrs = redact(attrs)
        sink(record)
      } catch {
        // Logging errors must not affect the caller.
      }
    }
  return {
    name,
    debug: logAt('debug'),
    info: logAt('info'),
    warn: logAt('warn'),
    error: logAt('error'),
    child: (suffix) => createLogger(`${name}:${suffix}`),
  }
}

/** One line of the log file, without its line break. */
export function formatLogLine({ ts, level, name, msg, attrs }: LogRecord): string {
  const safeName = name.replace(/[^\w:.-]/g, '_').slice(0, 80)
  const message = sanitizeLogText(msg).replace(/[\r\n]+/g, ' ')
  const head = `${new Date(ts).toISOString()} ${level.toUpperCase()} [${safeName}] ${message}`
  const text = attributeText(attrs)
  return text === undefined ? head : `${head} ${text}`
}

function attributeText(attrs: unknown): string | undefined {
  try {
    return JSON.stringify(sanitizeLogAttrs(attrs))
  } catch {
    return '"[unserializable]"'
  }
}
