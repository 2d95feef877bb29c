/*
 * Checks the ordering and the validation of version strings: the first by comparing each pair from
 * an ascending list, the second with a table of accepted and refused texts.
 */
import { expect, test } from 'vitest'
import { compareSemver, isSemver } from './semver.ts'

test('versions are ordered by precedence', () => {
  const ascending = [
    '1.0.0-2',
    '1.0.0-10',
    '1.0.0-01',
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0-beta',
    '1.0.0-beta.2',
    '1.0.0-beta.11',
    '1.0.0-rc.1',
    '1.0.0',
    '1.99.99',
    '2.0.0',
    '18446744073709551616.0.0',
    '18446744073709551617.0.0',
  ]
  // Each version meets each other one in both directions, and itself, so an asymmetric comparison
  // shows up too.
  const order = ascending.map((a) => ascending.map((b) => compareSemver(a, b)))
  expect(order).toEqual(ascending.map((_, i) => ascending.map((_, j) => Math.sign(i - j))))
  expect(compareSemver('1.0.0+a', '1.0.0+b')).toBe(0)
})

// The last two rows sit at the length limit: the 6 characters of `1.2.3-` plus 58 make 64, plus 59
// make 65.
test.each([
  ['0.1.0-alpha.53', true],
  ['1.0.0+build.7', true],
  ['1.2', false],
  ['01.2.3', false],
  ['1.2.3-', false],
  ['1.2.3-a..b', false],
  ['v1.2.3', false],
  ['1.2.3\n', false],
  [`1.2.3-${'a'.repeat(58)}`, true],
  [`1.2.3-${'a'.repeat(59)}`, false],
])('%j is a version: %s', (text, is) => expect(isSemver(text)).toBe(is))
