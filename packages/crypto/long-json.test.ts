/*
 * Checks that the functions working in pieces give the same results as those working in one go.
 * The inputs are built around `PIECE_BYTES`, because mistakes would show where one piece ends and
 * the next begins.
 */
import { expect, test } from 'vitest'
import { fromUtf8, toB64U, utf8 } from '#core-model/bytes'
import { openContext, openLong, sealContext, sealLong } from './envelope.ts'
import { fromLongB64U, PIECE_BYTES, toLongB64U } from './long-bytes.ts'
import { parseWithLists, parseWithTexts } from './long-json.ts'
import { createSodiumProvider } from './sodium.ts'

const sodium = await createSodiumProvider()

// Files that were written in one go must also open in pieces, and vice versa.
test.each([0, 1, 2])('two pieces and %i bytes give the same result as encoding them in one go', async (more) => {
  // `PIECE_BYTES` is a multiple of 3, so the three sizes leave 0, 1 or 2 bytes for the last Base64
  // group, which then has 0, 2 or 3 characters.
  const [key, bytes] = [sodium.randomBytes(32), sodium.randomBytes(2 * PIECE_BYTES + more)]
  const text = toB64U(bytes)
  expect(fromUtf8(await toLongB64U(bytes))).toBe(text)
  expect(toB64U(await fromLongB64U(utf8(text)))).toBe(text)
  const sealed = await sealLong(sodium, key, utf8('context'), [bytes.subarray(0, 5), bytes.subarray(5)])
  expect(toB64U(openContext(sodium, key, 'context', sealed))).toBe(text)
  expect(toB64U(openLong(sodium, key, utf8('context'), sealContext(sodium, key, 'context', bytes)))).toBe(text)
})

const filler = 'x'.repeat(PIECE_BYTES)

test('long lists are parsed correctly, whatever their strings contain', async () => {
  // Each record is longer than a piece, so a run ends at the comma after it. A bracket or quote
  // counted wrongly inside a string would move that end.
  const tricky = ['],"list":[', '\\', '\\"', '},{', 'é'].map((text) => ({ filler, text, list: [[text], {}] }))
  const whole = { note: '"list":[', vaults: [{ list: tricky }, { list: [] }, { list: [1] }], 'a"list': [2] }
  expect(await parseWithLists(utf8(JSON.stringify(whole)), 'list')).toEqual(whole)
})

test.each([',]}', ',,1]}', '}}', '', ']'])('a long list that ends in "%s" is refused', async (end) => {
  await expect(parseWithLists(utf8(`{"list":["${filler}"${end}`), 'list')).rejects.toThrow(SyntaxError)
})

test('strings are returned as bytes, even from a file that an editor has reformatted', async () => {
  const long = `${filler}ab`
  // Only the first string is taken directly from the bytes, and its closing quote is in the second
  // piece. The space and the escape leave the next two to the normal parser.
  const json = `\uFEFF[{"text":"${long}"},{"text": "ab"},{"text":"\\u0061b"},{"text":1,"other":"ab"}]`
  const text = utf8('ab')
  const read = await parseWithTexts(utf8(json), 'text')
  expect(read).toEqual([{ text: utf8(long) }, { text }, { text }, { text: 1, other: 'ab' }])
})
