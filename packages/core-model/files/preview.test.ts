/*
 * Checks the decision whether a file can be previewed, the decoding of whole text files, the
 * extension lookup and the parsing of Range headers.
 */
import { expect, test } from 'vitest'
import { utf8 } from '../bytes.ts'
import { parseByteRange, previewExtension, previewText, previewVerdict } from './preview.ts'

/**
 * One byte per character, so `\x89` becomes the byte 0x89. UTF-8 would encode it as two bytes and
 * spoil the signature.
 */
const latin1 = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0))
const MIB = 1024 * 1024
const PNG = latin1('\x89PNG\r\n\x1a\n....')
/**
 * Everything before `<svg>` has to be skipped, and the `>` inside the comment must not end it
 * early.
 */
const SVG = utf8('\ufeff<?xml version="1.0"?>\n<!-- > -->\n<!DOCTYPE svg>\n<svg>')
/**
 * The euro sign takes three bytes in UTF-8, so this keeps `a` and two thirds of a character.
 */
const cutText = utf8('a€').slice(0, 3)

// The third column is the size of the whole file. With 9, `cutText` is only a beginning and may
// end inside a character; with 3 it is everything, and thus invalid.
test.each([
  ['a.png', PNG, 3 * MIB, 'image image/png'],
  ['a.PNG', utf8('text'), 4, 'mismatch'],
  ['a.jpg', PNG, 12, 'mismatch'],
  ['a.bin', PNG, 12, 'unsupported'],
  ['a.mov', latin1('\0\0\0\x14ftypqt  '), 2048 * MIB, 'video video/mp4'],
  ['a.webp', latin1('RIFF\0\0\0\0WEBP'), 12, 'image image/webp'],
  ['a.aac', latin1('\xff\xf1'), 2, 'audio audio/aac'],
  ['a.mp3', latin1('\xff\xfb'), 2, 'audio audio/mpeg'],
  ['a.svg', SVG, SVG.length, 'image image/svg+xml'],
  ['a.svg', utf8('<!-- <svg>'), 10, 'mismatch'],
  ['a.svg', SVG, 3 * MIB, `tooLarge ${2 * MIB}`],
  ['svg', SVG, SVG.length, 'text text/plain; charset=utf-8'],
  ['README', utf8('\x1b[1mtext\f'), MIB, 'text text/plain; charset=utf-8'],
  ['README', utf8('text'), MIB + 1, `tooLarge ${MIB}`],
  ['README', utf8('a\0'), 2, 'unsupported'],
  ['README', cutText, 9, 'text text/plain; charset=utf-8'],
  ['README', cutText, 3, 'unsupported'],
  ['a.png', PNG, 0, 'empty'],
])('%s with %o of %i bytes: %s', (name, head, size, expected) => {
  const verdict = previewVerdict(name, head, size)
  // Without `ok`, the values join in property order: kind and type, or reason and limit.
  const { ok: _, ...facts } = verdict
  expect(Object.values(facts).join(' ')).toBe(expected)
})

test('text must be valid UTF-8 to its end, and has no byte order mark', () => {
  expect(previewText(utf8('\ufeffé\n'))).toBe('é\n')
  expect(previewText(latin1('\xe9\n'))).toBeNull()
})

test.each([
  ['/a.b/c.TAR.GZ', 'gz'],
  ['C:\\a.b\\c', ''],
  ['/home/.bashrc', ''],
  ['..png', 'png'],
])('the extension of %s is %j', (name, extension) => expect(previewExtension(name)).toBe(extension))

// The last of 100 bytes is 99. `bytes=-200` asks for more than there is and starts at 0, while
// `bytes=100-` starts after the end.
test.each([
  [undefined, '0-99 whole'],
  ['bytes=0-', '0-99'],
  [' bytes=0-999 ', '0-99'],
  ['bytes=-10', '90-99'],
  ['bytes=-200', '0-99'],
  ['bytes=-0', null],
  ['bytes=-', null],
  ['bytes=50-10', null],
  ['bytes=100-', null],
  ['bytes=0-1,5-6', null],
  ['lines=0-1', null],
])('for 100 bytes, %s requests %s', (header, expected) => {
  const range = parseByteRange(header, 100)
  expect(range && `${range.start}-${range.end}${range.partial ? '' : ' whole'}`).toBe(expected)
})
