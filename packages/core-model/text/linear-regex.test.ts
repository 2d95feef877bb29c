/*
 * Checks which patterns are refused and for what reason, where the first match ends when text
 * arrives in chunks, and when a search gives up.
 */
import { expect, test } from 'vitest'
import { compileLinearRegex, literalRegex, type LinearRegexResult } from './linear-regex.ts'

/**
 * One matcher gets all pieces, so that a match can span several. Each answer is a position in its
 * own piece.
 */
function answers(result: LinearRegexResult, pieces: string[]): number[] {
  if (!result.ok) throw new Error(result.problem)
  const matcher = result.regex.matcher()
  return pieces.map((piece) => matcher.feed(piece))
}

// The last group is just over the limits: `(abc){171}` needs 171 * 3 = 513 instructions, and 255 +
// 255 + 3 is 513 too, where 512 are allowed.
test.each(
  Object.entries({
    empty: ['', 'a*', 'x*y?', 'a{0}', '(a|)', '^', '$', '^$'],
    'too-long': ['a'.repeat(257)],
    invalid: [
      'a{1000}',
      'a{,3}',
      'a{2,1}',
      'a{2',
      '*a',
      '^*',
      '()+',
      '(a',
      'a)',
      '[a',
      '[a-',
      '[z-a]',
      '[a-\\d]',
      '\\x4',
      'a\\',
    ],
    unsupported: ['(?=a)', 'a*+', '\\b', '\\1', '\\u0041', '[[:alpha:]]'],
    'too-complex': ['a{256}', '(abc){171}', 'a{255}b{255}c{3}'],
  }).flatMap(([problem, sources]) => sources.map((source) => [source, problem])),
)('%j is refused as %s', (source, problem) => {
  expect(compileLinearRegex(source!)).toEqual({ ok: false, problem })
})

// A match ends as early as possible, so `b+` stops at 2 in "abbbc", and the matcher then answers
// -1 for good.
test.each<[source: string, pieces: string[], answers: number[]]>([
  ['b+', ['abbbc', 'b'], [2, -1]],
  ['ab|a', ['xab'], [2]],
  ['[]a]', ['b]'], [2]],
  ['[^]a]', [']ab'], [3]],
  ['[\\d-z]x', ['1', '-', 'x'], [-1, -1, 1]],
  ['a]}', ['a]}'], [3]],
  ['\\x41\\t', ['A\t'], [2]],
  ['x.z', ['x\nz', 'x\rz'], [-1, 3]],
  ['^b', ['ab', '\nb'], [-1, 2]],
  ['^b', ['a', 'b'], [-1, -1]],
  ['foo$', ['foox'], [-1]],
  ['foo$', ['fo', 'o'], [-1, 1]],
  ['x$', ['x\r\n'], [-1]],
  ['a$\nb', ['a', '\nb'], [-1, 2]],
  ['(?:ab){2,3}?c', ['abc', 'ababc'], [-1, 5]],
  ['😀{2}', ['a😀', '😀'], [-1, 2]],
  ['a{255}', ['a'.repeat(256)], [255]],
])('%j with the chunks %j returns %j', (source, pieces, expected) => {
  expect(answers(compileLinearRegex(source), pieces)).toEqual(expected)
})

test('upper and lower case can be ignored', () => {
  const ignoreCase = true
  expect(answers(compileLinearRegex('kÄ[a-c]', { ignoreCase }), ['KäB'])).toEqual([3])
  expect(answers(compileLinearRegex('[^a-c]', { ignoreCase }), ['B'])).toEqual([-1])
})

test('a literal text matches only itself', () => {
  // With an unescaped dot, the first seven characters would match and the answer would be 7.
  expect(answers(literalRegex('a.b/[$]'), ['axb/[$]a.b/[$]'])).toEqual([14])
})

test('a pattern that takes too much work gives up', () => {
  const result = compileLinearRegex('(.*x){40}q')
  const matcher = result.ok ? result.regex.matcher() : null
  // These 14216 characters raise the budget to at most 2 ** 22 + 14216 * 48 = 4876672 steps, which
  // the threads in the 40 copies exceed.
  expect(matcher?.feed('ax'.repeat(7108))).toBe(-1)
  expect(matcher?.tooComplex).toBe(true)
})

test('nested repetitions of an empty pattern are refused immediately', () => {
  // `a{0}` adds no instructions, so `emitRepetition` returns after one round per level. Otherwise
  // 20 levels would take 255 ** 20 rounds.
  expect(compileLinearRegex(`${'('.repeat(20)}a{0}${'){255}'.repeat(20)}`)).toEqual({ ok: false, problem: 'empty' })
})
