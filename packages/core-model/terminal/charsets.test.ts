/*
 * Runs each charset of `CHARSETS` through encoding, split decoding and the search for a missing
 * character, against known bytes. `SAMPLES` takes its keys from the same list, so a charset added
 * without a sample fails type checking.
 */
import { expect, test } from 'vitest'
import { CHARSETS } from '../base.ts'
import { fromHex } from '../bytes.ts'
import { createDecoder, encode, missingCharacter } from './charsets.ts'

/** A text in each charset with its bytes, according to iconv(1). */
const SAMPLES: Record<(typeof CHARSETS)[number], [string, string]> = {
  'UTF-8': ['é€😀', 'c3a9e282acf09f9880'],
  'ISO-8859-1': ['é¤\x80', 'e9a480'],
  'ISO-8859-2': ['ł', 'b3'],
  'ISO-8859-5': ['Ж', 'b6'],
  'ISO-8859-7': ['λ', 'eb'],
  'ISO-8859-9': ['ğ', 'f0'],
  'ISO-8859-15': ['€', 'a4'],
  'windows-1250': ['ł', 'b3'],
  'windows-1251': ['Ж', 'c6'],
  'windows-1252': ['€é', '80e9'],
  CP850: ['é┐', '82bf'],
  CP437: ['é┐', '82bf'],
  'KOI8-R': ['Ж', 'f6'],
  Shift_JIS: ['日本', '93fa967b'],
  GBK: ['中文', 'd6d0cec4'],
  Big5: ['中文', 'a4a4a4e5'],
  'EUC-KR': ['한글', 'c7d1b1db'],
}

test.each(CHARSETS)('%s is decoded and encoded, even if a character is split', (charset) => {
  const [text, hex] = SAMPLES[charset]
  const bytes = fromHex(hex)
  expect(Uint8Array.from(encode(charset, text))).toEqual(bytes)
  const decoder = createDecoder(charset)
  // One byte per write makes the decoder hold incomplete characters: for "é" in UTF-8, 0xc3 gives
  // "" and 0xa9 completes it.
  const pieces = Array.from(bytes, (byte) => decoder.write(Uint8Array.of(byte)))
  expect(pieces.join('') + decoder.end()).toBe(text)
  // The "?" survives its own round trip, so it is not taken for a replacement.
  expect(missingCharacter(charset, `ls ?\x1b ${text}😀`)).toBe(charset === 'UTF-8' ? undefined : '😀')
})

test('a character that comes back as another one is missing', () => {
  expect(missingCharacter('Shift_JIS', 'echo ¥5')).toBe('¥')
})

test('only an unknown charset throws', () => {
  const cut = createDecoder('UTF-8')
  // 0xc3 waits for a second byte, and `end` turns it into U+FFFD.
  expect([cut.write(Uint8Array.of(0x61, 0xc3)), cut.end()]).toEqual(['a', '\ufffd'])
  // 0xff begins no GBK character, so it is replaced alone and the "a" after it is kept.
  expect(createDecoder('GBK').write(Uint8Array.of(0xff, 0x61))).toBe('\ufffda')
  expect(encode('ISO-8859-1', '中')).toHaveLength(1)
  for (const use of [() => createDecoder('KLINGON'), () => encode('KLINGON', '')])
    expect(use).toThrow(expect.objectContaining({ code: 'UNSUPPORTED_CHARSET', details: { charset: 'KLINGON' } }))
})
