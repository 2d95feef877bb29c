import { expect, test } from 'vitest'
import { hostIn, tagIn } from '../../../test/profile/records.ts'
import { hostsForTagRule } from './tags.ts'

test('a tag rule selects hosts, which have only the tags of their own vault', () => {
  const [own, other] = [{ id: 'own' }, { id: 'other' }]
  const [x, y] = [tagIn(own, 'x'), tagIn(own, 'y')]
  const [a, b] = [hostIn(own, { tagIds: [x.id] }), hostIn(own, { tagIds: [y.id, x.id] })]
  const hosts = [a, b, hostIn(own), hostIn(other, { tagIds: [x.id, y.id] })]
  const select = (match: 'any' | 'all', ...tagIds: string[]) =>
    hostsForTagRule(hosts, { tagIds, match }, new Map([x, y].map((tag) => [tag.id, tag])))
  expect(select('any', x.id, y.id)).toEqual([a, b])
  expect(select('all', x.id, y.id)).toEqual([b])
  expect(select('all')).toEqual([])
})
