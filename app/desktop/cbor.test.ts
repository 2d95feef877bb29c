/*
 * Sends values through the encoder and back, and feeds the decoder a truncated list.
 */
import { expect, test } from 'vitest'
import { cborLength, decodeCbor, encodeCbor } from './cbor.ts'

test('a message arrives as it was sent, also if it is longer than the first buffer', () => {
  // 23 and -24 still fit into the first byte, 24 and -25 do not; from 2 ** 31 on, numbers travel
  // as doubles.
  const message = {
    numbers: [0, 23, 24, 2 ** 31 - 1, 2 ** 31, 2 ** 40, -1, -24, -25, -(2 ** 31), 0.5],
    text: 'grün 🙂 '.repeat(200),
    bytes: Buffer.alloc(3000, 7),
    others: [true, false, null, [], {}],
  }
  const encoded = encodeCbor({ ...message, left: undefined, utf16: new Uint16Array([0x67, 0xd83d, 0xde42]) })
  expect(cborLength(encoded)).toBe(encoded.length)
  expect(decodeCbor(encoded)).toEqual({ ...message, utf16: 'g🙂' })
})

test('a list without an end is refused', () => {
  expect(() => decodeCbor(Buffer.of(0x9f, 1))).toThrow(RangeError)
})
