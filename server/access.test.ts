/*
 * Checks over real connections to a test server that a team's vault opens and closes for the right
 * people. One table of results, with a row for each person, is built twice: before and after the
 * guest's access runs out. The sockets opened in between then show who hears of changes and
 * presence. The order matters, because each later step counts the messages that the earlier ones
 * caused.
 */
import { expect, test } from 'vitest'
import { DAY_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { connectLive, type Person, signUp, startAccountServer } from '../test/servers/account-server.ts'
import { storeTeam } from '../test/servers/stored-team.ts'
import { LIMITS } from './config.ts'

test("a team's vault is open to its owner, and to members for as long as their access lasts", async () => {
  const server = await startAccountServer()
  const people = await Promise.all(['ada', 'editor', 'viewer', 'guest', 'stranger'].map((name) => signUp(server, name)))
  const [ada, editor, viewer, guest] = people as [Person, Person, Person, Person]
  const { vaultId } = storeTeam(server, ada, [
    { person: editor, access: 'edit' },
    { person: viewer, access: 'view' },
    { person: guest, access: 'edit', until: server.now() + DAY_MS },
  ])
  // New ids make each call a separate change, so the table can be built twice. The outcome becomes
  // 'ok' or the error code, to be compared as data.
  const push = ({ api }: Person) => {
    const change = { id: newId(), vaultId, type: 'host' as const, baseRevision: '0', keyVersion: 1, deleted: false }
    const body = { idempotencyKey: newId(), changes: [{ ...change, data: 'c2VhbGVk' }] }
    return api['sync.push']({ body }).then(
      () => 'ok',
      ({ code }) => code,
    )
  }
  const whatEachSees = () =>
    Promise.all(
      people.map(async (person) => {
        const listed = (await person.api['vaults.list']()).find(({ id }) => id === vaultId)
        const { cursors } = await person.api['sync.pull']({ body: { cursors: { [vaultId]: '0' } } })
        // The log id is new, so nothing is deleted and the answer shows only whether this person
        // may delete logs.
        const members = await person.api['logs.delete']({ params: { id: vaultId, logId: newId() } }).then(
          () => 'ok',
          ({ code }) => code,
        )
        return [listed?.permission, vaultId in cursors, await push(person), members]
      }),
    )
  const closed = [undefined, false, 'NOT_FOUND', 'FORBIDDEN']
  const open = [
    ['owner', true, 'ok', 'ok'],
    ['edit', true, 'ok', 'ok'],
    ['view', true, 'FORBIDDEN', 'FORBIDDEN'],
  ]
  expect(await whatEachSees()).toEqual([...open, ['edit', true, 'ok', 'ok'], closed])

  const sockets = await Promise.all(people.map((person) => connectLive(server, person)))
  // Access needs an expiry later than now, so reaching the guest's `until` is enough to close the
  // vault.
  server.advance(DAY_MS)
  expect(await whatEachSees()).toEqual([...open, closed, closed])
  const news = { type: 'changed', vaultIds: [vaultId] }
  // Two members push, and each is told only about the other's change.
  await expect.poll(() => sockets.map(({ heard }) => heard)).toEqual([[news], [news], [news, news], [], []])

  // Presence is reported only to people who can read the vault, and only they can report it.
  const host = newId()
  for (const [index, socket] of sockets.entries())
    if (index !== 0) socket.say({ type: 'presence', vaultId, entityIds: [host] })
  // The viewer's second connection below adds no entry here, since it reports nothing.
  const there = [editor, viewer].map(({ userId }) => ({ userId, entityIds: [host] }))
  const presence = { type: 'presence', vaultId, users: there.toSorted((a, b) => (a.userId < b.userId ? -1 : 1)) }
  await expect.poll(() => sockets[0]!.heard.at(-1)).toEqual(presence)
  // A new connection gets the current presence at once, without a new report.
  const late = await connectLive(server, viewer)
  await expect.poll(() => late.heard).toEqual([presence])
  // A flood reaches nobody.
  for (let count = 0; count < 2 * LIMITS.presence.max; count++)
    sockets[1]!.say({ type: 'presence', vaultId, entityIds: [host, newId()] })
  await expect.poll(() => late.heard.length).toBeGreaterThan(LIMITS.presence.max / 2)
  sockets[1]!.close()
  sockets[2]!.close()
  // The late socket never reported presence itself, so closing the other two leaves no users.
  await expect.poll(() => late.heard.at(-1)).toEqual({ ...presence, users: [] })
  expect(late.heard.length).toBeLessThan(LIMITS.presence.max + 10)
  expect(sockets[3]!.heard.concat(sockets[4]!.heard)).toEqual([])
})
