/*
 * Checks the digits of safety numbers against fixed examples, and the minimum fingerprint length.
 */
import { expect, test } from 'vitest'
import { toHex } from '#core-model/bytes'
import { safetyNumber } from './safety-number.ts'

// Bytes 0 to 4 make 16,909,060, whose last five digits are 09060. Five 0xff bytes make
// 1,099,511,627,775, hence 27775.
test.each([
  [Uint8Array.from({ length: 32 }, (_, i) => i), '09060 60585 12110 63635 15160 66685'],
  [new Uint8Array(32).fill(0xff), '27775 27775 27775 27775 27775 27775'],
  [new Uint8Array(30), '00000 00000 00000 00000 00000 00000'],
])('the safety number of %s', (bytes, number) => expect(safetyNumber(toHex(bytes))).toBe(number))

test('a fingerprint that is too short has no safety number', () => {
  expect(() => safetyNumber('00'.repeat(29))).toThrow('fingerprint must be at least 30 bytes')
})
