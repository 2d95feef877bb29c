/*
 * Checks listing, removal and clearing of command history through `app.history`, on a profile that
 * each test opens for itself. Records go straight into the store with `putItem`, so a test can
 * choose vault, host and time freely, also in a vault that may only be viewed. What is left is
 * then read back through `list`.
 */
import { expect, test } from 'vitest'
import { newId } from '#core-model/ids'
import { openProfile } from '../../test/profile/profile.ts'
import { base, hostIn } from '../../test/profile/records.ts'

test("a host's history is that of its own vault", async () => {
  const { app, save, store, personal, team } = await openProfile()
  const host = hostIn(personal)
  await save(host)
  // Both records name the same host, but only the personal vault holds it, so `list` must drop the
  // one from the team.
  for (const vault of [personal, team])
    await store.putItem({
      ...base(vault),
      type: 'command_history',
      hostId: host.id,
      command: vault.name,
      executedAt: 1,
    })
  expect((await app.history.list('command', host.id)).map(({ command }) => command)).toEqual(['Personal'])
})

test('removing a command removes all its runs on that host, and fails where the vault may only be viewed', async () => {
  const { app, store, personal, addVault } = await openProfile()
  const viewed = await addVault({ permission: 'view' })
  const [web, db] = [newId(), newId()]
  const run = (hostId: string | null, command: string, vault: { id: string } = personal) =>
    store.putItem({ ...base(vault), type: 'command_history', hostId, command, executedAt: 1 })
  for (const command of ['login secret', 'login secret', 'ls']) await run(web, command)
  for (const hostId of [db, null]) await run(hostId, 'login secret')
  const left = async () => (await app.history.list('command')).map(({ hostId, command }) => [hostId, command])

  await app.history.removeCommand(web, 'login secret')
  await app.history.removeCommand(null, 'login secret')
  // The runs share one time, so their order in the list means nothing, and both sides are sorted
  // before they are compared.
  expect((await left()).sort()).toEqual(
    [
      [db, 'login secret'],
      [web, 'ls'],
    ].sort(),
  )
  await run(web, 'login secret', viewed)
  await expect(app.history.removeCommand(web, 'login secret')).rejects.toThrow()
  // Two records were left before, and the failed call must not have removed the third.
  expect(await left()).toHaveLength(3)
})

test("clearing a host's history keeps that of other hosts, and records in view-only vaults", async () => {
  const { app, store, personal, addVault } = await openProfile()
  const [web, db, viewed] = [newId(), newId(), await addVault({ permission: 'view' })]
  for (const [vault, hostId, executedAt] of [
    [personal, web, 1],
    [personal, db, 2],
    [viewed, web, 3],
  ] as const)
    await store.putItem({ ...base(vault), type: 'command_history', hostId, command: 'ls', executedAt })
  const times = async (hostId?: string) =>
    (await app.history.list('command', hostId)).map(({ executedAt }) => executedAt)

  // Clearing one kind must leave the other alone: both commands on `web` are still there.
  await app.history.clear('connection')
  expect(await times(web)).toEqual([3, 1])
  await app.history.clear('command', web)
  expect(await times()).toEqual([3, 2])
})
