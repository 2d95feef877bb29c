/*
 * Checks in which order `Turns` runs tasks that wait for different teams and addresses.
 */
import { expect, test } from 'vitest'
import { Turns } from './turns.ts'

test('whoever has many tasks waiting delays the others by one at a time', async () => {
  const turns = new Turns()
  const done: string[] = []
  const run = (teamId: string, address: string) =>
    turns.run(teamId, address, async () => {
      done.push(`${teamId} ${address}`)
      if (done.length === 1) throw new Error('a failure ends only its own task')
    })
  // The first 'bad' starts at once and the rest wait. Each run moves the remaining tasks of its
  // address and team to the end.
  const all = Promise.allSettled(['bad', 'bad', 'bad', 'bad', 'ada', 'bob'].map((address) => run('a', address)))
  await Promise.allSettled([run('b', 'eve'), all])
  expect(done).toEqual(['a bad', 'a bad', 'b eve', 'a ada', 'a bob', 'a bad', 'a bad'])
  await run('a', 'later')
  expect(done).toHaveLength(8)
})
