import { expect, test } from 'vitest'
import { type UnfinishedEntry, UnfinishedList } from './unfinished.ts'

test('transfers stay in the order in which they began, whichever reports last', () => {
  const list = new UnfinishedList({ get: async () => undefined, set: async () => {} })
  const entry = (id: string, bytesDone: number): UnfinishedEntry => ({
    id,
    at: 0,
    src: { place: { kind: 'local' }, paths: ['/a'] },
    dst: { place: { kind: 'local' }, dir: '/b' },
    conflict: 'ask',
    bytesDone,
    totalBytes: 9,
  })
  list.put(entry('one', 1))
  list.put(entry('two', 1))
  list.put(entry('one', 2))
  expect(list.entries).toEqual([entry('one', 2), entry('two', 1)])
})
