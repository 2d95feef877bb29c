import { expect, test } from 'vitest'
import { memberName } from './member-name.ts'

const member = (userId: string, name: string) => ({ userId, name, email: `${userId}@example.com` })

test.each([
  ['Ian Mc', 'Ada', 'Ian Mc'],
  ['Ian Mc', 'ian  mc.', 'Ian Mc (a@example.com)'],
  // The second one has a small L, and Cyrillic letters.
  ['Ian Mc', 'lаn Mс', 'Ian Mc (a@example.com)'],
  ['Zoë', 'Zoe', 'Zoë (a@example.com)'],
  ['李', '王', '李'],
  ['', 'Ada', 'a@example.com'],
])('%j beside %j is called %j', (name, other, shown) => {
  expect(memberName([member('a', name), member('b', other)], 'a')).toBe(shown)
})
