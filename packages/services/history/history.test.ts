/*
 * Drives the history service through `app.history` and checks what is merged, limited, shared and
 * removed. Records made with `addCommand` and `addConnection` pass through the service's own
 * rules, whereas `putItem` and `putItems` store them as given, with `fromSync` for those that came
 * from elsewhere. Times, order and the count of uses depend on the clock in `state.now`, which
 * some tests move by hand. The outbox then tells what would be sent, and the tombstones what was
 * deleted.
 */
import { expect, test } from 'vitest'
import { newId } from '#core-model/ids'
import type { Vault } from '#core-model/records/entities'
import { openProfile } from '../../../test/profile/profile.ts'
import { base, hostIn } from '../../../test/profile/records.ts'
import { remap } from '../copy/remap.ts'

test("a host's history is that of its own vault", async () => {
  const { app, save, store, personal, team } = await openProfile()
  const host = hostIn(personal)
  await save(host)
  // The team's record names a host that the personal vault holds, so it must not be listed as that
  // host's history.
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
  // The runs share one time, so their order is left open by comparing sets.
  expect(new Set(await left())).toEqual(
    new Set([
      [db, 'login secret'],
      [web, 'ls'],
    ]),
  )
  await run(web, 'login secret', viewed)
  await expect(app.history.removeCommand(web, 'login secret')).rejects.toThrow()
  // The two from before and the one in the view-only vault: a failed removal takes nothing away.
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

  await app.history.clear('connection')
  expect(await times(web)).toEqual([3, 1])
  await app.history.clear('command', web)
  // Only the run at 1 is gone: the one at 2 is on another host, and the one at 3 is in the
  // view-only vault.
  expect(await times()).toEqual([3, 2])
})

const DAY_MS = 86_400_000
/**
 * Stands for a teammate: an id other than that of the person whose profile is open.
 */
const ben = newId()

test('a command has one record on each host, which counts its runs, and the limit is kept without deletions', async () => {
  const { app, state, store, personal } = await openProfile()
  const [web, db] = [newId(), newId()]
  const run = (command: string, hostId: string | null = web) => {
    // Each run gets a time of its own, so that newest first is unambiguous.
    state.now++
    return app.history.addCommand({ vaultId: personal.id, hostId, command })
  }
  for (const hostId of [web, db, null, web]) await run('uptime', hostId)
  // Four runs make three records. The second run on `web` renews the time of its record, which
  // moves it ahead of the other two.
  expect(await app.history.list('command')).toMatchObject([{ hostId: web }, { hostId: null }, { hostId: db }])
  // The first run counts slightly less than one by the time of the second, so the sum is only
  // close to 2.
  expect((await app.history.commandsOf(personal.id, web))[0]?.uses).toBeCloseTo(2)

  // With `uptime`, the list is full at 500 after `echo 498`. Each further command then takes the
  // place of one of the 50 oldest, picked at random. `echo 400` never gets among those, as just
  // 199 commands are newer than it at the end.
  for (let count = 0; count < 600; count++) await run(`echo ${count}`)
  const kept = (await app.history.commandsOf(personal.id, web)).map(({ command }) => command)
  expect([kept.length, kept[0], kept.includes('echo 400')]).toEqual([500, 'echo 599', true])
  // A replaced command gives its id to the new one, so nothing is deleted on the way.
  expect(await store.listTombstones('command_history')).toEqual([])
})

test("commands on a team's hosts stay on this device, also in place of those that were shared before", async () => {
  const { app, store, team } = await openProfile()
  const hostId = newId()
  const shared = { ...base(team), type: 'command_history', hostId, command: 'ls', executedAt: 1 } as const
  await store.putItem(shared, { fromSync: { revision: 1 } })
  // The shared `ls` must not take up the new one, or that run would be shared too. It gets a
  // second record that stays local, which makes three with `mysql`.
  for (const command of ['ls', 'mysql -psecret']) await app.history.addCommand({ vaultId: team.id, hostId, command })
  expect(await app.history.commandsOf(team.id, hostId)).toHaveLength(3)
  expect(await store.outbox.peek(1)).toEqual([])
})

test('each person has their connections to a host, and sees when their own last one was', async () => {
  const { app, state, store, team } = await openProfile()
  const hostId = newId()
  const made = { vaultId: team.id, hostId, protocol: 'ssh', label: 'web' } as const
  // Ben's time is ahead of the clock, so his record heads the host's list, yet must not show up in
  // `lastConnected`.
  const ofBen = { ...base(team), ...made, type: 'connection_history', connectedAt: 9_000_000, updatedBy: ben } as const
  await store.putItem(ofBen, { fromSync: { revision: 1 } })
  for (let count = 0; count < 7; count++) {
    state.now++
    await app.history.addConnection(made)
  }
  const list = await app.history.list('connection', hostId)
  // Connections are not merged as commands are: seven of the person's own and the one of Ben.
  expect(list).toHaveLength(8)
  expect([list[0]?.updatedBy, list[1]?.connectedAt]).toEqual([ben, state.now])
  expect(await app.history.lastConnected()).toEqual({ [hostId]: state.now })
  // Without a host, only the person's own are listed, so Ben's at the top drops out.
  expect(await app.history.list('connection')).toEqual(list.slice(1))
  await app.history.clear('connection')
  expect(await app.history.list('connection', hostId)).toMatchObject([{ id: ofBen.id }])
})

test('what was done on hosts of a view-only vault is remembered on this device, until the person clears it', async () => {
  const { app, store, addVault } = await openProfile()
  const viewed = await addVault({ permission: 'view' })
  const made = { vaultId: viewed.id, hostId: newId(), protocol: 'ssh', label: 'web' } as const
  const ofBen = { ...base(viewed), ...made, type: 'connection_history', connectedAt: 1, updatedBy: ben } as const
  await store.putItem(ofBen, { fromSync: { revision: 1 } })
  for (let count = 0; count < 7; count++) await app.history.addConnection(made)
  await app.history.addCommand({ vaultId: viewed.id, hostId: made.hostId, command: 'uptime' })
  expect(Object.keys(await app.history.lastConnected())).toEqual([made.hostId])
  expect(await app.history.list('command', made.hostId)).toMatchObject([{ command: 'uptime' }])
  expect(await store.outbox.peek(1)).toEqual([])
  // This works in spite of the view-only vault, because the record was never shared.
  await app.history.removeCommand(made.hostId, 'uptime')
  expect(await app.history.list('command', made.hostId)).toEqual([])
  await app.history.clear('connection')
  expect(await app.history.list('connection')).toEqual([])
  // Ben's connection was missing above only because a list without a host leaves out teammates.
  // Asking for the host shows that clearing has kept it.
  expect(await app.history.list('connection', made.hostId)).toMatchObject([{ id: ofBen.id }])
})

test('teammates do not learn when somebody has connected who does not show them what they do', async () => {
  const { app, store, personal, team } = await openProfile()
  const connect = async ({ id: vaultId }: Vault) => {
    await app.history.addConnection({ vaultId, hostId: newId(), protocol: 'ssh', label: 'web' })
    // Counts what has gathered in the outbox so far, not what this call has added.
    return (await store.outbox.peek(9)).filter(({ type }) => type === 'connection_history').length
  }
  expect(await connect(team)).toBe(1)
  await app.settings.set({ 'team.sharePresence': false })
  // The calls run in this order: the count stays at 1 for the team's vault, and rises to 2 for the
  // personal one, where the setting does not matter.
  expect([await connect(team), await connect(personal)]).toEqual([1, 2])
  expect(await app.history.list('connection')).toHaveLength(3)
})

test('what older versions have left is thinned in portions, but not what teammates may still thin', async () => {
  const { app, context, state, store, save, personal, team, addVault } = await openProfile()
  // The clock has been right for a day.
  for (const day of [99, 100]) {
    state.now = day * DAY_MS
    await context.settledTime()
  }
  const viewed = await addVault({ permission: 'view' })
  const [own, shared] = [hostIn(personal), hostIn(team)]
  await save(own, shared)
  const run = (vault: typeof personal, hostId: string, daysAgo: number, fields = {}) => {
    const executedAt = state.now - daysAgo * DAY_MS
    return { ...base(vault), type: 'command_history', hostId, command: 'ls', executedAt, ...fields } as const
  }
  const kept = run(personal, own.id, 0)
  // The four runs of `ls` share one place, so the newest stays and three are due. A run counts
  // half after a week and a quarter after two, hence 1 + 0.5 + 0.5 + 0.25 = 2.25 uses.
  const records = [kept, ...[7, 7, 14].map((daysAgo) => run(personal, own.id, daysAgo))]
  // Two of Ben's are above the limit, but only the one from 40 days ago is past the 30 days after
  // which anybody may remove it.
  for (const daysAgo of [0, 1, 40]) records.push(run(team, shared.id, daysAgo, { updatedBy: ben }))
  // Here too one is above the limit, but the vault may only be viewed, so both must stay.
  for (const daysAgo of [0, 40]) records.push(run(viewed, newId(), daysAgo, { hostId: null }))
  const made = { protocol: 'ssh', label: '', type: 'connection_history', hostId: own.id } as const
  // Two more than the 500 kept, so those connected at 0 and 1 are due.
  const connections = Array.from({ length: 502 }, (_, connectedAt) => ({ ...base(personal), ...made, connectedAt }))
  await store.putItems(
    [...records, ...connections].map((entity) => ({ entity, options: { fromSync: { revision: 1 } } })),
  )

  // Three commands of the person's own, one of Ben's and two connections make six, or three
  // portions of two. The last one returns false, as nothing is left after it. Which records a
  // portion takes is random, but the sum of uses does not depend on it.
  let portions = 1
  while (await app.history.thin(2)) portions++
  expect(portions).toBe(3)
  // One run now, two a week ago and one two weeks ago.
  expect(await app.history.commandsOf(personal.id, own.id)).toMatchObject([{ id: kept.id, uses: 2.25 }])
  // Saving Ben's newest record with the uses of the removed one would make it this person's and
  // mark it as changed, so both remaining ones must be as they came.
  const unchanged = { updatedBy: ben, dirty: false }
  expect(await app.history.commandsOf(team.id, shared.id)).toMatchObject([unchanged, unchanged])
  expect(await store.listItems({ type: 'command_history', vaultId: viewed.id })).toHaveLength(2)
  expect((await app.history.list('connection')).map(({ connectedAt }) => connectedAt).slice(-2)).toEqual([3, 2])
})

test("a host's commands are not among those of the person's own shells, also if the host is missing in a backup", async () => {
  const { app, personal } = await openProfile()
  const run = { ...base(personal), type: 'command_history', executedAt: 1 } as const
  await app.history.addCommand({ vaultId: personal.id, hostId: newId(), command: 'planted' })
  await app.history.addCommand({ vaultId: personal.id, hostId: null, command: 'own' })
  // The map is empty, so the host of this command is unknown to the copy. If that turned its
  // `hostId` into null, the command would pass for one from the person's own shell.
  const restored = remap({ ...run, hostId: newId(), command: 'of another host' }, new Map(), null)
  await app.entities.save(restored)
  expect((await app.history.list('command', null)).map(({ command }) => command)).toEqual(['own'])
  // The other two are not lost: without a host, the list has them as well.
  expect(await app.history.list('command')).toHaveLength(3)
})
