/*
 * These tests drive `TeamList` through a real API client whose `fetch` is replaced, with a clock
 * and a live flag that the test controls. The first test counts requests by letting each response
 * name its team after its number, so an expected name tells whether `read` asked again. The second
 * holds the responses back and releases them in reverse order.
 */
import { expect, test } from 'vitest'
import type { TeamView } from '#contract/api/teams'
import { newId } from '#core-model/ids'
import { createApiClient } from '../client/api-client.ts'
import { TeamList } from './team-list.ts'

const team = (name: string): TeamView => ({
  id: newId(),
  name,
  ownerId: newId(),
  pendingOwnerId: null,
  require2fa: false,
  members: [],
})

test('the list of teams is requested once, and again only if it may have changed', async () => {
  let [asked, now, isLive] = [0, 0, true]
  const fetch = async () => Response.json([team(`${++asked}`)])
  const api = createApiClient({ baseUrl: 'http://localhost', fetch })
  const teams = new TeamList({ api, clock: () => now, live: () => isLive })
  const nameNow = async (since?: number) => (await teams.read(since))[0]?.name
  // Both reads start before any response is there and share one request.
  expect(await Promise.all([nameNow(), nameNow()])).toEqual(['1', '1'])
  now = 4000
  expect(await nameNow()).toBe('1')
  now = 6000
  expect(await nameNow()).toBe('2')
  teams.markChanged()
  expect(await nameNow()).toBe('3')

  // The server can no longer report changes.
  isLive = false
  expect(await nameNow()).toBe('4')
  const { mark } = teams
  await teams.refresh()
  // The refresh was request 5 and the mark is 4, so its list is reused although the server is not
  // live. The next mark is 5 itself, which request 5 does not exceed, so a sixth request follows.
  expect(await nameNow(mark)).toBe('5')
  expect(await nameNow(teams.mark)).toBe('6')
})

test('a late response does not replace a newer one', async () => {
  const answers: ((response: Response) => void)[] = []
  const fetch = () => new Promise<Response>((resolve) => answers.push(resolve))
  const api = createApiClient({ baseUrl: 'http://localhost', fetch })
  const teams = new TeamList({ api, clock: () => 0, live: () => true })
  const early = teams.read()
  await expect.poll(() => answers.length).toBe(1)
  const late = teams.refresh()
  await expect.poll(() => answers.length).toBe(2)
  answers[1]!(Response.json([team('later')]))
  await late
  // Request 1 is dropped because request 2 is already listed, and the early caller gets the newer
  // list too.
  answers[0]!(Response.json([team('earlier')]))
  expect((await early).map(({ name }) => name)).toEqual(['later'])
})
