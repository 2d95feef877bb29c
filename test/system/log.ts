import { onTestFinished } from 'vitest'
import { type LogRecord, setLogSink } from '#core-model/logger'

/** What is logged from now until the running test ends. */
export function watchLog(): LogRecord[] {
  const records: LogRecord[] = []
  const previous = setLogSink((record) => records.push(record))
  onTestFinished(() => void setLogSink(previous))
  return records
}
