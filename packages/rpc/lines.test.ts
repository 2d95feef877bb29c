/*
 * Runs chunk sequences through a splitter limited to 8 bytes and compares the emitted lines and
 * the reported oversizes.
 */
import { expect, test } from 'vitest'
import { lineSplitter } from './lines.ts'

// The 9 is the length at which the limit is first passed; the digits after it are skipped until
// the line feed.
test.each<[string, string[], string[], number[]]>([
  ['lines split and joined', ['a', 'b\nc', '\nd\n'], ['ab', 'c', 'd'], []],
  ['carriage returns and empty lines', ['a\r\n\r\n\n', 'b\r', '\n'], ['a', 'b'], []],
  ['a line of the longest kind', ['12345678\n', '1234567\r\n'], ['12345678', '1234567'], []],
  ['one byte too many, once', ['123456789', '0123456789\nnext\n'], ['next'], [9]],
  ['a character in two chunks', ['\xc3', '\xa4\n'], ['ä'], []],
  ['a last line without its end', ['a\nb'], ['a'], []],
])('%s', (_name, chunks, lines, oversize) => {
  const [seen, dropped]: [string[], number[]] = [[], []]
  const read = lineSplitter(
    8,
    (line) => seen.push(line),
    (bytes) => dropped.push(bytes),
  )
  // One byte per character, so ä really arrives in halves.
  for (const chunk of chunks) read(Buffer.from(chunk, 'latin1'))
  expect([seen, dropped]).toEqual([lines, oversize])
})
