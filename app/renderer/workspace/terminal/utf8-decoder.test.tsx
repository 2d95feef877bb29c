/*
 * Compares Utf8Decoder with the browser's TextDecoder on valid and broken sequences, cut into
 * chunks of several lengths, and then checks it inside a terminal, where the text must survive the
 * limits of the widget's buffer.
 */
import { Terminal } from '@xterm/xterm'
import { expect, onTestFinished, test } from 'vitest'
import { createFloodWriter } from './flood.ts'
import { Utf8Decoder, showInvalidBytes } from './utf8-decoder.ts'

/** What may begin a character, continue one, or do neither, beside the limits of each. */
const BYTES = [
  0x41, 0x80, 0x8f, 0x90, 0x9f, 0xa0, 0xbf, 0xc1, 0xc2, 0xdf, 0xe0, 0xe1, 0xed, 0xef, 0xf0, 0xf1, 0xf4, 0xf5, 0xff,
]
/** How many code points the widget's buffer holds. */
const BUFFER_LENGTH = 4096

test('all bytes are decoded as the browser does, wherever a chunk ends', () => {
  const triples = BYTES.flatMap((first) => BYTES.flatMap((second) => BYTES.map((third) => [first, second, third])))
  // The last 0x41 ensures that no character is pending at the end, which decode() would keep for a
  // next chunk.
  const bytes = Uint8Array.from([...new TextEncoder().encode('Grüße, 日本, 😀'), ...triples.flat(), 0x41])
  const expected = new TextDecoder().decode(bytes)
  for (const chunkLength of [1, 2, 5, bytes.length]) {
    const decoder = new Utf8Decoder()
    let text = ''
    for (let at = 0; at < bytes.length; at += chunkLength) {
      // One more than the bytes: if 0xe1 is pending and the chunk is 0x41, that one byte gives
      // U+FFFD and "A".
      const codes = new Uint32Array(chunkLength + 1)
      const size = decoder.decode(bytes.subarray(at, at + chunkLength), codes)
      for (const code of codes.subarray(0, size)) text += String.fromCodePoint(code)
    }
    expect(text).toBe(expected)
  }
})

test('text in another charset is marked, and nothing behind it is lost', async () => {
  const terminal = new Terminal({ cols: 3 * BUFFER_LENGTH, rows: 6 })
  const element = document.body.appendChild(document.createElement('div'))
  terminal.open(element)
  onTestFinished(() => {
    terminal.dispose()
    element.remove()
  })
  showInvalidBytes(terminal)
  const text = 'a'.repeat(BUFFER_LENGTH - 1)
  // 0xc3 is byte 4096 and 0xfc byte 8192. The 4096 bytes after the first block would decode to
  // 4097 code points, as the pending 0xc3 fails there.
  const output = Uint8Array.from(`${text}Ã${text}üller`, (character) => character.charCodeAt(0))
  await new Promise<void>((done) => createFloodWriter(terminal).write(output, done))
  expect(terminal.buffer.active.getLine(0)!.translateToString(true)).toBe(`${text}\ufffd${text}\ufffdller`)
})
