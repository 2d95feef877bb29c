/*
 * Feeds small logs to `logToText` and compares the result with what a screen would show. Output
 * events hold base64 bytes, and "r" events hold the size as columns by rows, which decides where
 * long lines wrap.
 */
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
  // 0xe9 alone is "é" in ISO-8859-1, the colour sequences vanish, and the note stands for what the
  // full-screen program printed.
  expect(logToText(events, 'ISO-8859-1', '(vi)')).toBe('é\n(vi)\n')
  expect(logToText([[0, 'o', toB64(utf8('é'))]], 'unheard-of')).toBe('é')
})

test.each([
  ['wraps with a space and a carriage return', '$ abcdefgh \rij', '$ abcdefghij'],
  ['is edited in its first row', '$ abcdefghij\x1b[A\r\x1b[2CX\n\rY\r\nout', '$ XbcdefghYj\nout'],
  ['loses its second row', '$ abcdefghij\x1b[A\r\x1b[2Cxy\x1b[J\r\nout', '$ xy\nout'],
  ['has wide characters at the edge', '$ abcdefg漢\rX', '$ abcdefgX '],
  ['gets a character inserted', '$ abcdefgh\r\x1b[2C\x1b[@X', '$ Xabcdefg'],
  ['is only printed', 'x'.repeat(35), 'x'.repeat(35)],
])('a line that is longer than a row %s', (_, output, text) => {
  // At ten columns, "$ abcdefgh" fills the first row exactly, so what follows lands in the second.
  const events: LogEvent[] = [
    [0, 'r', '10x5'],
    [0, 'o', toB64(utf8(output))],
  ]
  expect(logToText(events, 'UTF-8')).toBe(text)
})

test('a program that was lost with its connection does not hide the rest of a log', () => {
  // The full screen is entered but never left, so the line about the reconnection has to end the
  // omitted part.
  const output = 'a\r\n\x1b[?1049hless\r\n— reconnected at 2026-12-28 06:00:00 —\r\n$ b'
  const text = 'a\n[full-screen program output omitted]\n— reconnected at 2026-12-28 06:00:00 —\n$ b'
  expect(logToText([[0, 'o', toB64(utf8(output))]], 'UTF-8')).toBe(text)
})
