import { afterEach, expect, test, vi } from 'vitest'
import { createLogger, formatLogLine, setLogSink, type LogRecord } from './logger.ts'

const consoleSink = setLogSink(() => {})
setLogSink(consoleSink)
afterEach(() => {
  setLogSink(consoleSink)
  vi.restoreAllMocks()
})

test('secrets in messages and attributes are not printed to the console', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  createLogger('main').child('ui').warn('login with password=hunter2', { url: 'https://me:hunter2@host.example/' })
  expect(warn.mock.calls).toEqual([
    [expect.stringMatching(/Z WARN \[main:ui\] login with password=\[REDACTED\] \{"url":"https:\/\/me:\[REDACTED\]@/)],
  ])
})

test('a record reaches the current sink unchanged, and errors of a sink are ignored', () => {
  const records: LogRecord[] = []
  setLogSink((record) => {
    records.push(record)
    throw new Error('disk full')
  })
  const logger = createLogger('main')
  logger.debug('never made')
  logger.info('pin=1234')
  logger.error('failed', { password: { a: 1 }, note: 'pin=1234' })
  expect(records).toEqual([
    { ts: expect.any(Number), level: 'info', name: 'main', msg: 'pin=1234' },
    {
      ts: expect.any(Number),
      level: 'error',
      name: 'main',
      msg: 'failed',
      attrs: { password: '[REDACTED]', note: 'pin=1234' },
    },
  ])
})

test.each([
  [{ msg: 'one\r\n\ntwo' }, '[main_ui] one two'],
  [{ msg: 'a', attrs: { size: 1n } }, '[main_ui] a "[unserializable]"'],
  [{ msg: 'a', attrs: () => {} }, '[main_ui] a'],
])('%o is one line of the log file', (part, line) => {
  const record: LogRecord = { ts: 0, level: 'info', name: 'main/ui', ...part }
  expect(formatLogLine(record)).toBe(`1970-01-01T00:00:00.000Z INFO ${line}`)
})
