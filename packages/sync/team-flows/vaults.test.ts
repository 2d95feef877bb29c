/*
 * Creates and restores team vaults over a test server, often through a proxy that can drop or
 * alter single answers. A handler that forwards a request and then returns undefined lets the
 * server do the work while the device sees a broken connection. With that, the tests check that a
 * repeated call continues the earlier attempt and does not start another. Others cover a forged
 * team id and two simultaneous calls.
 */
import { expect, test } from 'vitest'
import { hostIn } from '../../../test/profile/records.ts'
import { signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'
import { amend, createSignedTeam, join, share, stepUp } from '../../../test/servers/signed-team.ts'
import { accept, deviceOf, sync } from '../../../test/servers/synced-device.ts'
import { watchLog } from '../../../test/system/log.ts'
import { acceptVault } from '../team-trust/decisions.ts'
import { draftDeleteVault } from '../team-trust/drafts.ts'
import { createTeam, createTeamVault, restoreDeletedVault } from './vaults.ts'

test('a restored vault has the newer items of this device, but none that others deleted, and an interrupted restore can be repeated', async () => {
  watchLog()
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben, 'admin')
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  const owner = await deviceOf(proxy.url, ada)
  const admin = await deviceOf(server.url, ben)
  await sync(owner)
  await owner.engine.decide((trust) => acceptVault(trust, vault.id))
  const [web, old] = [hostIn(vault, { label: 'web' }), hostIn(vault, { label: 'old' })]
  await owner.store.putItems([{ entity: web }, { entity: old }])
  await sync(owner)
  await accept(admin.engine, teamId)

  // The deletion reaches the server while the owner's device has not yet synced it, so the restore
  // has to tell this item from one that was merely lost.
  await admin.store.deleteItem(old.id)
  await sync(admin)
  // A later `updatedAt` makes the owner's version count as newer when the sequence numbers are
  // equal. The item "new" is the other case: the server has never had it.
  const edited = { ...web, label: 'web 2', updatedAt: web.updatedAt + 1 }
  await owner.store.putItems([{ entity: edited }, { entity: hostIn(vault, { label: 'new' }) }])
  await stepUp(ben)
  await amend(ben, teamId, (statement) => draftDeleteVault(statement, vault.id))
  // The list of vaults has to be marked as stale first, so that the sync reads it again and
  // notices the deletion.
  owner.engine.markVaultsStale()
  await owner.engine.syncNow()
  expect(await owner.store.listVaults()).toContainEqual(expect.objectContaining({ id: vault.id, held: 'deleted' }))

  const restore = () => restoreDeletedVault(owner.engine, teamId, vault.id)
  // The signed statement arrives at the server, but its answer is lost, so the first restore fails
  // halfway with the work partly done.
  const answerAgain = proxy.on('teams.statements.post', async (_, forward) => {
    await forward()
    return undefined
  })
  await expect(restore()).rejects.toMatchObject({ code: 'NETWORK' })
  // Removes the handler, so the second attempt gets its answers.
  answerAgain()
  await restore()
  const labels = async ({ store }: typeof owner) =>
    (await store.listItems({ type: 'host', vaultId: vault.id })).map(({ label }) => label).toSorted()
  expect(await labels(owner)).toEqual(['new', 'web 2'])
  // A restored vault is open to its owner only, so Ben needs a new grant before his device can
  // read it.
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  admin.engine.markVaultsStale()
  await sync(admin)
  // The admin's device gets these items through the server, which shows that the restore uploaded
  // them and did not just keep them locally.
  expect(await labels(admin)).toEqual(['new', 'web 2'])
})

test("a server cannot present somebody else's team as the new one", async () => {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const [ada, eve] = await Promise.all([signUp(server, 'ada'), signUp(server, 'eve')])
  const { teamId } = await createSignedTeam(eve)
  // Ada is a member of Eve's team, so the forged answer names a team that her account really can
  // see.
  await join(eve, teamId, ada)
  const { engine } = await deviceOf(proxy.url, ada)
  await engine.syncNow()
  // The server does create Ada's team; only the id in the answer is swapped for that of Eve's
  // team.
  proxy.on('teams.create', async (_, forward) => {
    const { status, body } = await forward()
    return { status, body: { ...body, id: teamId } }
  })
  await expect(createTeam(engine, 'Mine')).rejects.toMatchObject({ code: 'SYNC_ERROR' })
  const others = (await engine.teamTrust()).find((team) => team.teamId === teamId)
  // `createTeam` compares the owner before it notes the team as created, so the failed call must
  // not have accepted Eve's team.
  expect(others).toMatchObject({ state: 'pending' })
})

test.each(['teams.create', 'vaults.create', 'teams.statements.post', 'teams.list'] as const)(
  'if the connection ends with %s, trying again makes no second team or vault',
  async (route) => {
    const server = await startAccountServer()
    const proxy = await startHostileProxy(server.url)
    const { engine, api } = await deviceOf(proxy.url, await signUp(server, 'ada'))
    await engine.syncNow()
    // Runs `create` once with the chosen route cut off, then restores the connection. If the first
    // run succeeded regardless, its result is used; otherwise the same call is repeated.
    const again = async <Result>(create: () => Promise<Result>) => {
      const reconnect = proxy.on(route, async (_, forward) => {
        await forward()
        return undefined
      })
      const first = await create().catch(() => undefined)
      reconnect()
      return first ?? create()
    }
    const { team } = await again(() => createTeam(engine, 'Ops', 'Servers'))
    const { id: teamId } = team
    await again(() => createTeamVault(engine, teamId, 'Printers'))
    // What was completed is no longer what a person asks for.
    await createTeamVault(engine, teamId, 'Printers')
    expect(await api['teams.list']()).toHaveLength(1)
    expect(await engine.teamTrust()).toMatchObject([{ teamId, state: 'trusted' }])
    // One vault came with the team, one from the interrupted call and one from the last call,
    // which makes three. A duplicate left by a retry would make four.
    expect((await api['vaults.list']()).filter((vault) => vault.teamId === teamId)).toHaveLength(3)
  },
)

test('two windows that create the same team at once get one, with the key that the server has', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const [first, second] = [await deviceOf(server.url, ada), await deviceOf(server.url, ada)]
  await first.engine.syncNow()
  // Both calls run on the same engine and share its entry for unfinished vaults. Whichever gets
  // there first stores the id and key, and the other picks them up, so both return the same vault
  // id.
  const [{ vaultId }, same] = await Promise.all([createTeam(first.engine, 'Ops'), createTeam(first.engine, 'Ops')])
  expect(same).toMatchObject({ vaultId })
  await second.engine.syncNow()
  // The second device has its own session and gets the key from the server, so equal rings show
  // that the first device kept the very key that was uploaded.
  expect(await second.session.ring(vaultId)).toEqual(await first.session.ring(vaultId))
})
