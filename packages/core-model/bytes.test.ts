import { expect, test } from 'vitest'
import { bytesEqual, fromB64, fromB64U, fromUtf8, toB64, toB64U, utf8 } from './bytes.ts'

test('bytes of every length have exactly one valid text in each encoding', () => {
  for (let length = 0; length < 50; length++) {
    const bytes = Uint8Array.from({ length }, (_, i) => (i * 89 + 250) % 256)
    expect(toB64(bytes)).toBe(Buffer.from(bytes).toString('base64'))
    expect(toB64U(bytes)).toBe(Buffer.from(bytes).toString('base64url'))
    expect(fromB64(toB64(bytes))).toEqual(bytes)
    expect(fromB64U(toB64U(bytes))).toEqual(bytes)
  }
})

test.each([
  [fromB64U, '_x', 'base64url: non-canonical encoding'],
  [fromB64U, '_w==', 'base64url: invalid character at 2'],
  [fromB64U, 'abcde', 'base64url: invalid length'],
  [fromB64U, 'ab c', 'base64url: invalid character at 2'],
  [fromB64, 'YQ', 'base64: invalid length'],
  [fromB64, 'YR==', 'base64: non-canonical encoding'],
  [fromB64, 'Y=Q=', 'base64: invalid character at 1'],
  [fromB64, '_w==', 'base64: invalid character at 0'],
])('%o refuses %j', (decode, text, message) => expect(() => decode(text)).toThrow(message))

test('only valid UTF-8 is decoded', () => {
  expect(fromUtf8(utf8('\ufeffé\ud800'))).toBe('é\ufffd')
  expect(() => fromUtf8(Uint8Array.of(0xc3))).toThrow(TypeError)
})

test('only identical bytes are equal', () => {
  const bytes = utf8('secret')
  expect(bytesEqual(bytes, utf8('secret'))).toBe(true)
  expect(bytesEqual(bytes, utf8('secreT'))).toBe(false)
  expect(bytesEqual(bytes, utf8('secret!'))).toBe(false)
})
