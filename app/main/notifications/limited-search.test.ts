/*
 * Runs patterns through matchTexts with the real time-limited search. Results have one row per
 * pattern and one column per text.
 */
import { expect, test } from 'vitest'
import { compileSafeRegex, matchTexts, type SafeMatcher } from '#core-model/text/safe-regex'
import { limitedSearch } from './limited-search.ts'

/**
 * A rejected pattern throws here, so that a test cannot go on without its matcher.
 */
function compile(source: string, caseSensitive = false): SafeMatcher {
  const result = compileSafeRegex(source, { caseSensitive })
  if (!result.ok) throw new Error(`${source}: ${result.problem}`)
  return result.matcher
}

test('every pattern is searched in every text', () => {
  const matchers = [compile('error'), compile('error', true), compile('x*'), compile('late')]
  // The last text does contain 'late', but behind 1000 other characters, and the expected null
  // shows that the search does not reach that far.
  const texts = ['an ERROR', 'xx error', `${'.'.repeat(1000)}late`]
  expect(matchTexts(matchers, texts, limitedSearch)).toEqual([
    ['ERROR', 'error', null],
    [null, 'error', null],
    // Only the first match counts, and an empty one is none.
    [null, 'xx', null],
    [null, null, null],
  ])
})

test('a pattern that takes too long is stopped and disabled, without affecting the others', () => {
  // The digits can be split among the repetitions in a huge number of ways, and the final x makes
  // each of them fail.
  const endless = compile(String.raw`(\d{1,3},?)+$`)
  const harmless = compile('error')
  expect(matchTexts([endless, harmless], [`${'1'.repeat(100)}x`, 'error'], limitedSearch)).toEqual([
    [null, null],
    [null, 'error'],
  ])
  expect([endless.tripped, harmless.tripped]).toEqual([true, false])
  // The pattern would match '1' at once, but once tripped it is no longer tried.
  expect(matchTexts([endless], ['1'], limitedSearch)).toEqual([[null]])
})
