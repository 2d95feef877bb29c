import { expect, test } from 'vitest'
import { toB64, utf8 } from '../bytes.ts'
import { logToText } from './log-text.ts'
import type { LogEvent } from './session-log.ts'

test('a log is decoded with its charset, and reads as the terminal displayed it', () => {
  const events: LogEvent[] = [
    [0, 'o', toB64(Uint8Array.of(0x1b, 0x5b, 0x33, 0x31, 0x6d, 0xe9))],
    [1, 'r', '80x24'],
    [2, 'o', toB64(utf8('\x1b[0m\r\n\x1b[?1049hvi\x1b[?1049l'))],
  ]
  expect(logToText(events, 'ISO-8859-1', '(vi)')).toBe('é\n(vi)\n')
  expect(logToText([[0, 'o', toB64(utf8('é'))]], 'unheard-of')).toBe('é')
})
