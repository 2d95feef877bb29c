/*
 * Runs `TeamPresence` against a fake server and fake timers, first for what it sends and then for
 * what it shows. Both tests go through `told`, which waits for a refresh and then empties the list
 * of sent messages, so each expectation sees what was sent since the last call.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { FakeRealtime } from '../../test/profile/realtime.ts'
import { TeamPresence } from './presence.ts'

function start(hostIds: string[]) {
  vi.useFakeTimers()
  const server = new FakeRealtime()
  const state = { isShared: true, isLocked: false }
  const members = vi.fn(async () => [
    { userId: 'u1', name: 'Zoe', email: 'z@example.com' },
    { userId: 'u2', name: '', email: 'a@example.com' },
  ])
  const presence = new TeamPresence({
    port: () => (state.isLocked ? undefined : server),
    activeHostIds: () => hostIds,
    teamVaultOf: async (hostId) => (hostId === 'private' ? undefined : 'team'),
    settings: () => ({ 'team.sharePresence': state.isShared }),
    selfUserId: async () => 'me',
    members,
  })
  onTestFinished(() => {
    // Disposing comes first, so that the heartbeat is cleared by the fake clock that set it.
    presence.dispose()
    vi.useRealTimers()
  })
  const told = async () => {
    await presence.refresh()
    return server.sent.splice(0)
  }
  return { server, state, presence, members, told }
}

test('the first 32 hosts of a team are reported to the server: once, at each heartbeat, and on each new connection', async () => {
  const hostIds = Array.from({ length: 40 }, (_, index) => `host ${99 - index}`)
  const { server, state, told } = start(['private', hostIds[0]!, ...hostIds])
  // The limit applies before sorting: `host 99` down to `host 68` are kept, then sent in ascending
  // order. The private host and the duplicate take no place.
  const list = [['team', hostIds.slice(0, 32).reverse()]]
  expect([await told(), await told()]).toEqual([list, []])
  await vi.advanceTimersByTimeAsync(20_000)
  expect(await told()).toEqual(list)
  server.opened.emit()
  expect(await told()).toEqual(list)

  // A withdrawal that could not be sent stays due, so the empty list follows once the connection
  // is open.
  state.isShared = server.isOpen = false
  await told()
  server.isOpen = true
  expect([await told(), await told()]).toEqual([[['team', []]], []])
})

test('other team members are listed by name; while locked, nothing is sent or received', async () => {
  const { server, state, presence, members, told } = start(['web'])
  // The first refresh attaches the listeners; a message before it would be missed.
  await told()
  const message = {
    vaultId: 'team',
    users: ['me', 'u1', 'u2', 'gone'].map((userId) => ({ userId, entityIds: ['web'] })),
  }
  server.presence.emit(message)
  await told()
  server.presence.emit(message)
  // `u2` has no name and is listed by email; `gone` is no member and keeps an empty name, which
  // sorts first.
  expect(presence.snapshot()['web']?.map(({ name }) => name)).toEqual(['', 'a@example.com', 'Zoe'])
  expect(members).toHaveBeenCalledOnce()

  state.isLocked = true
  await told()
  server.presence.emit(message)
  await vi.advanceTimersByTimeAsync(60_000)
  expect([presence.snapshot(), server.sent]).toEqual([{}, []])
})
