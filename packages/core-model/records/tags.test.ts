import { expect, test } from 'vitest'
import { hostsForTagRule } from './tags.ts'

test('a tag rule selects hosts', () => {
  const [a, b, c] = [{ tagIds: ['x'] }, { tagIds: ['y', 'x'] }, { tagIds: [] }]
  const select = (match: 'any' | 'all', ...tagIds: string[]) => hostsForTagRule([a, b, c], { tagIds, match })
  expect(select('any', 'x', 'y')).toEqual([a, b])
  expect(select('all', 'x', 'y')).toEqual([b])
  expect(select('all')).toEqual([])
})
