import { onTestFinished } from 'vitest'
import { type LogRecord, setLogSink } from '#core-model/logger'

/** All log records from now until the end of the test. */
export function watchLog(): LogRecord[] {
  const records: LogRecord[] = []
  const previous = setLogSink((record) => records.push(record))
  onTestFinished(() => void setLogSink(previous))
  return records
}
