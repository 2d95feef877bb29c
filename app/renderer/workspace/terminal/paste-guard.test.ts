/*
 * Checks when a paste needs confirmation and what sanitizing leaves of it.
 */
import { expect, test } from 'vitest'
import { pasteGuard, sanitizePaste } from './paste-guard.ts'

// An 'ü' takes two bytes in UTF-8, so 2560 of them make 5120.
test.each([
  ['one command', 'ls -l', false],
  ['a command that would run at once', 'ls -l\r', true],
  ['just under the size', 'a'.repeat(5119), false],
  ['the size, in bytes', 'ü'.repeat(2560), true],
])('%s', (_, text, asks) => expect(pasteGuard(text).needsConfirm).toBe(asks))

// In the second row, removing the inner marker joins the pieces around it into a new one, which
// then loses its ESC.
test.each([
  ['a\x1b[201~rm', 'arm'],
  ['\x1b[20\x1b[201~1~rm', '[201~rm'],
  ['a\tb\r\n\0\x07\x03\x7f', 'a\tb\r\n\x7f'],
])('%j is sanitized, so that it cannot control the terminal', (text, clean) => expect(sanitizePaste(text)).toBe(clean))

test('a paste is sanitized even with the warning off', () => {
  expect(pasteGuard('a\r\n\x1bb', { disabled: true })).toEqual({
    needsConfirm: false,
    sanitized: 'a\r\nb',
    lineCount: 2,
    byteLength: 4,
  })
  expect(['a\nb\n', 'a\n', ''].map((text) => pasteGuard(text).lineCount)).toEqual([2, 1, 0])
})
