/*
 * Feeds the parser sequences without their number and compares what it returns: a text, a problem,
 * or undefined for those it ignores.
 */
import { expect, test } from 'vitest'
import { OSC52_MAX_BYTES, parseClipboardWrite } from './clipboard-write.ts'

const base64 = (text: string) => Buffer.from(text).toString('base64')

test.each([
  ['c;?', undefined],
  ['s;QQ==', undefined],
  ['pc;QQ==', undefined],
  [';QQ==', { text: 'A' }],
  ['QQ==', undefined],
  ['c;QQ', { text: 'A' }],
  [`p;${base64('grün')}`, { text: 'grün' }],
  ['c;*', { problem: 'Discarding malformed OSC 52 payload' }],
])('%j', (sequence, result) => expect(parseClipboardWrite(sequence)).toEqual(result))

test('the limit applies to the bytes of the text', () => {
  expect(parseClipboardWrite(`c;${base64('a'.repeat(OSC52_MAX_BYTES))}`)).toHaveProperty('text')
  // Both payloads have 87,384 characters, so only the count of decoded bytes tells them apart.
  expect(parseClipboardWrite(`c;${base64('a'.repeat(OSC52_MAX_BYTES + 1))}`)).toHaveProperty('problem')
  // Invalid bytes take three bytes each when decoded.
  const invalid = Buffer.alloc(OSC52_MAX_BYTES / 2, 0xff).toString('base64')
  // The 32,768 bytes become as many replacement characters, 98,304 bytes in UTF-8.
  expect(parseClipboardWrite(`c;${invalid}`)).toHaveProperty('problem')
})
