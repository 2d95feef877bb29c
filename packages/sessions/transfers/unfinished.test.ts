import { expect, test } from 'vitest'
import { isSamePlace, type Place, type UnfinishedEntry, UnfinishedList } from './unfinished.ts'

const entry = (id: string, bytesDone: number): UnfinishedEntry => ({
  id,
  at: 0,
  src: { place: { kind: 'local' }, paths: ['/a'] },
  dst: { place: { kind: 'local' }, dir: '/b' },
  conflict: 'ask',
  bytesDone,
  totalBytes: 9,
})

test('a transfer that begins while the saved list is read replaces none of it', async () => {
  let saved: unknown = [entry('old', 1)]
  const reading = Promise.withResolvers<void>()
  const list = new UnfinishedList({
    get: () => reading.promise.then(() => saved),
    set: async (_, value) => void (saved = value),
  })
  list.put(entry('new', 1))
  setImmediate(reading.resolve)
  await list.saved
  expect(saved).toEqual([entry('old', 1), entry('new', 1)])
})

test('transfers stay in the order in which they began, whichever reports last', () => {
  const list = new UnfinishedList({ get: async () => undefined, set: async () => {} })
  list.put(entry('one', 1))
  list.put(entry('two', 1))
  list.put(entry('one', 2))
  expect(list.entries).toEqual([entry('one', 2), entry('two', 1)])
})

test.each<[string, boolean, Place, Place | undefined]>([
  ['this computer', true, { kind: 'local' }, { kind: 'local' }],
  ['a host and this computer', false, { kind: 'host', hostId: 'a' }, { kind: 'local' }],
  ['two hosts', false, { kind: 'host', hostId: 'a', route: '1' }, { kind: 'host', hostId: 'b', route: '1' }],
  [
    'a host that leads elsewhere now',
    false,
    { kind: 'host', hostId: 'a', route: '1' },
    { kind: 'host', hostId: 'a', route: '2' },
  ],
  ['a host without a noted route', true, { kind: 'host', hostId: 'a' }, { kind: 'host', hostId: 'a', route: '1' }],
  ['what cannot be found again', false, { kind: 'host', hostId: 'a' }, undefined],
])('%s: the same place is %s', (_, isSame, one, other) => {
  expect(isSamePlace(one, other)).toBe(isSame)
})
