/*
 * Runs the signing functions against a test account server, partly through a proxy whose answer to
 * a route a test can replace, to see what happens to a team's chain when devices race, a response
 * is lost or statements go missing. Each test gets its devices from `trustOf`, then checks the
 * returned statement, the code of the rejection or the codes that `read` lists. A handler set with
 * `proxy.on` answers until its `restore` is called, so the order of these calls decides which
 * requests reach the server.
 */
import { expect, test } from 'vitest'
import type { TeamStatement } from '#crypto/statements/codec'
import { signInAgain, signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'
import { createSignedTeam, fingerprintOf, join, newVault } from '../../../test/servers/signed-team.ts'
import { trustOf } from '../../../test/servers/trusting-device.ts'
import { noteCreated } from './notes.ts'
import { amend, currentStatement, ensureSigned, type StatementEdit } from './signing.ts'

const rename = (name: string) => (draft: TeamStatement) => void (draft.name = name)

test('if two devices of the owner sign at once, both end up with the same chain and both changes', async () => {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId } = await createSignedTeam(ada)
  await join(ada, teamId, ben)
  const first = await trustOf(server.url, ada)
  const second = await trustOf(server.url, await signInAgain(server, ada))
  let drafts = 0
  // Opened by the second run of an edit, so both devices have drafted from the same head before
  // either can post. Without it, one could finish first and the retry would not be tested. A third
  // run finds it open already.
  const bothDrafted = Promise.withResolvers<void>()
  const atOnce = (edit: StatementEdit) => async (draft: TeamStatement) => {
    if (++drafts === 2) bothDrafted.resolve()
    await bothDrafted.promise
    await edit(draft)
  }
  const promote: StatementEdit = ({ members }) =>
    void Object.assign(
      members.find(({ userId }) => userId === ben.userId)!,
      { role: 'admin' },
    )
  await Promise.all([
    amend(first.get(), teamId, atOnce(rename('Operations'))),
    amend(second.get(), teamId, atOnce(promote)),
  ])
  // Two first drafts and one repeat: the device whose post is refused reads the winner's statement
  // and runs its edit again on a fresh draft, within the two attempts that `amend` allows.
  expect(drafts).toBe(3)
  // Reads the server again for both, because the device that won the race has not seen the other's
  // statement yet.
  const [one, other] = await Promise.all([first, second].map(({ get }) => currentStatement(get(), teamId)))
  expect(one).toEqual(other)
  expect(one).toMatchObject({ name: 'Operations' })
  expect(one!.members).toContainEqual(expect.objectContaining({ userId: ben.userId, role: 'admin' }))
})

test("the owner's device signs the first statement of a new team, even if the response is lost", async () => {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const ada = await signUp(server, 'ada')
  const device = await trustOf(proxy.url, ada)
  await device.engine.syncNow()
  const { vault, body } = await newVault(ada, 'Servers')
  await device.session.putVaultKey(vault.id, 1, vault.keys[0]!)
  const { id: teamId } = await ada.api['teams.create']({ body: { name: 'Ops', vault: body } })
  await noteCreated(device.get(), teamId)
  // The server takes the statement, but the handler returns no response, which the device sees as
  // a network failure.
  const restore = proxy.on('teams.statements.post', async (_, forward) => {
    await forward()
  })
  await expect(ensureSigned(device.get(), teamId)).rejects.toMatchObject({ code: 'NETWORK' })
  restore()

  // Reads the chain before it signs, so it can find the statement that the server did take. Epoch
  // 1 shows that no second one was put on top.
  const signed = await ensureSigned(device.get(), teamId)
  expect(signed).toMatchObject({
    v: 2,
    epoch: 1,
    name: 'Ops',
    members: [{ userId: ada.userId, role: 'owner', fp: fingerprintOf(ada) }],
    vaults: [{ vaultId: vault.id, keyVersion: 1, access: [], logging: true }],
  })
})

test('a server without statements may be an older version only for a team from before, never for a new one', async () => {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const ada = await signUp(server, 'ada')
  const device = await trustOf(proxy.url, ada)
  const { body } = await newVault(ada, 'Servers')
  const { id: teamId } = await ada.api['teams.create']({ body: { name: 'Ops', vault: body } })
  const missing = async () => ({ status: 404, body: { code: 'NOT_FOUND', message: 'No such route' } })
  const restore = proxy.on('teams.statements.list', missing)
  // Nothing on this device contradicts an older server yet, so the 404 makes the team a legacy one
  // and gives null instead of an error.
  expect(await ensureSigned(device.get(), teamId)).toBeNull()
  // For a legacy team nothing is drafted: the edit would throw if it were ever run.
  await amend(device.get(), teamId, () => expect.unreachable())
  expect(await device.read()).toEqual([])

  const withheld = { code: 'TEAM_STATEMENTS_WITHHELD' }
  // From here on the device knows that the team was created with signing, so the same 404 counts
  // as withholding.
  await noteCreated(device.get(), teamId)
  await expect(ensureSigned(device.get(), teamId)).rejects.toMatchObject(withheld)
  restore()
  expect(await ensureSigned(device.get(), teamId)).toMatchObject({ epoch: 1 })
  // Now the device also holds a verified statement of the team, which alone rules out an older
  // server.
  proxy.on('teams.statements.list', missing)
  await expect(amend(device.get(), teamId, rename('Operations'))).rejects.toMatchObject(withheld)
})

test('a server that shows each device of the owner a different chain is detected', async () => {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const ada = await signUp(server, 'ada')
  const { teamId } = await createSignedTeam(ada)
  const first = await trustOf(proxy.url, ada)
  const second = await trustOf(server.url, await signInAgain(server, ada))
  for (const { engine } of [first, second]) await engine.syncNow()

  // Reports success without forwarding, so the first device believes in a rename that the server
  // never got. The second device then signs its own successor to the same statement, and the chain
  // forks.
  const restore = proxy.on('teams.statements.post', async () => ({ status: 200, body: {} }))
  await amend(first.get(), teamId, rename('Operations'))
  restore()
  await amend(second.get(), teamId, rename('Administration'))
  // The devices share what they have seen through the personal vault.
  for (const { engine } of [first, second]) await engine.syncNow()
  // The head that the first device recorded is not in the chain that the server shows to the
  // second.
  expect(await second.read()).toEqual(['TEAM_STATEMENTS_WITHHELD'])
  const withheld = { code: 'TEAM_STATEMENTS_WITHHELD' }
  await expect(amend(second.get(), teamId, rename('Ops'))).rejects.toMatchObject(withheld)
})
