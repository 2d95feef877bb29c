/*
 * Builds binary patches by hand and checks what `applyTeamPatch` rebuilds or refuses. The helpers
 * mirror the format: a 17-byte magic line, the base length and the operation count, then the
 * operations.
 */
import { expect, test } from 'vitest'
import { concatBytes, utf8 } from '#core-model/bytes'
import { applyTeamPatch } from './patch.ts'

/**
 * `setUint32` writes big-endian by default, which matches how the patch reader calls `getUint32`.
 */
const numbers = (...values: number[]): Uint8Array => {
  const view = new DataView(new ArrayBuffer(values.length * 4))
  values.forEach((value, i) => view.setUint32(i * 4, value))
  return new Uint8Array(view.buffer)
}
const copy = (offset: number, length: number) => concatBytes(Uint8Array.of(0), numbers(offset, length))
/**
 * The length is in characters, which equals the bytes only for ASCII text.
 */
const insert = (text: string) => concatBytes(Uint8Array.of(1), numbers(text.length), utf8(text))
const patch = (baseLength: number, count: number, ...operations: Uint8Array[]) =>
  concatBytes(utf8('velmarch-patch/1\n'), numbers(baseLength, count), ...operations)

const base = utf8('{"epoch":7}')

test('a patch rebuilds the next body from copies of the base and new bytes', () => {
  // Bytes 0 to 8 are `{"epoch":`, byte 9 is the 7 to replace, and byte 10 is the closing brace.
  const next = patch(11, 3, copy(0, 9), insert('8'), copy(10, 1))
  expect(applyTeamPatch(base, next)).toEqual(utf8('{"epoch":8}'))
  expect(applyTeamPatch(base, patch(11, 1, copy(0, 11)))).toEqual(base)
  expect(applyTeamPatch(new Uint8Array(), patch(0, 0))).toEqual(new Uint8Array())
})

test('a patch has at most 4096 operations, and produces at most 512 KiB', () => {
  const whole = new Uint8Array(2 ** 18)
  // Two copies of 2 ** 18 bytes reach the limit of 2 ** 19 exactly.
  expect(applyTeamPatch(whole, patch(2 ** 18, 2, copy(0, 2 ** 18), copy(0, 2 ** 18)))).toHaveLength(2 ** 19)
  const empty = Array.from({ length: 4096 }, () => copy(0, 0))
  expect(applyTeamPatch(whole, patch(2 ** 18, 4096, ...empty))).toHaveLength(0)
})

test.each([
  ['not velmarch-patch/1', patch(11, 0).subarray(0, 24)],
  ['not velmarch-patch/1', concatBytes(utf8('velmarch-patch/2\n'), numbers(11, 0))],
  ['made for another base', patch(10, 0)],
  ['too many operations', patch(11, 4097)],
  ['truncated', patch(11, 2, copy(0, 1))],
  ['truncated', patch(11, 1, copy(0, 1).subarray(0, 7))],
  ['copy past the base', patch(11, 1, copy(11, 1))],
  ['copy past the base', patch(11, 1, copy(2 ** 32 - 1, 2))],
  ['insert past the patch', patch(11, 1, insert('ab').subarray(0, 6))],
  ['unknown operation', patch(11, 1, Uint8Array.of(2))],
  ['output above the decoder cap', patch(11, 2, copy(0, 11), insert('ab'))],
  ['bytes after the last operation', patch(11, 1, insert('a'), utf8('b'))],
])('%s', (reason, bytes) => {
  // With the cap of 12, copying 11 bytes and inserting 2 gives 13, one too many. The 24-byte case
  // is one short of the smallest patch, 17 + 4 + 4 bytes.
  expect(() => applyTeamPatch(base, bytes, 12)).toThrow(
    expect.objectContaining({ code: 'CRYPTO_BAD_VERSION', message: `Team statement patch is malformed: ${reason}` }),
  )
})
