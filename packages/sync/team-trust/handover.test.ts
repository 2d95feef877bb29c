/*
 * Plays whole ownership transfers against a local account server, with one device each for the old
 * owner, the new owner and an ordinary member. A shared setup signs the offer and hands back
 * `accept` and `restore`, so each test picks the moment of acceptance or data loss. The order of
 * the `read` calls matters, because a device signs its next statement or picks up another's during
 * a read. Only Ben's device goes through the proxy, so a test can disturb his traffic alone.
 */
import { expect, test } from 'vitest'
import { signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'
import { createSignedTeam, fingerprintOf, join, share } from '../../../test/servers/signed-team.ts'
import { trustOf } from '../../../test/servers/trusting-device.ts'
import { signTransfer } from '../team-flows/ownership.ts'
import { acceptTeam, verifyMember } from './decisions.ts'
import { checkTakeOver, noteTakeOverAccepted } from './handover.ts'
import { currentStatement } from './signing.ts'

/** Ada's team, which she offers to Ben. */
async function offeredTeam(isLeaving: boolean) {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const [ada, ben, eve] = await Promise.all(['ada', 'ben', 'eve'].map((name) => signUp(server, name)))
  const { teamId, vault } = await createSignedTeam(ada!)
  // Taken before Ben and Eve join, so restoring it loses their membership, the offer and any
  // handover at the server, while the devices keep what they stored.
  const restore = server.backUp()
  for (const person of [ben!, eve!]) await join(ada!, teamId, person)
  await share(ada!, teamId, vault, { person: ben!, permission: 'view' })
  const owner = await trustOf(server.url, ada!)
  const next = await trustOf(proxy.url, ben!)
  const member = await trustOf(server.url, eve!)
  for (const device of [owner, next, member]) await device.read()
  for (const device of [next, member]) await acceptTeam(device.get(), teamId)
  await verifyMember(owner.get(), ben!.userId, fingerprintOf(ben!))
  const offer = () => signTransfer(owner.get(), teamId, ben!.userId, isLeaving)
  await offer()
  /** What the application does when the person accepts the offer. */
  const accept = async () => {
    // Ben's device has to read the offer before it can check it. Acceptance is then noted on the
    // device as well as reported to the server, since the server's word alone does not make it
    // sign.
    await next.read()
    await checkTakeOver(next.get(), teamId)
    await noteTakeOverAccepted(next.get(), teamId)
    await ben!.api['teams.transfer.accept']({ params: { id: teamId } })
  }
  return { proxy, teamId, vault, people: { ada: ada!, ben: ben! }, owner, next, member, offer, accept, restore }
}

test.each([false, true])('a team is transferred; its old owner leaves: %s', async (isLeaving) => {
  const { proxy, teamId, vault, people, owner, next, member, accept } = await offeredTeam(isLeaving)
  const { ada, ben } = people
  await accept()
  // The server stores the statement that makes Ben the owner, but the response is lost.
  const restore = proxy.on('teams.statements.post', async (_, forward) => {
    await forward()
  })
  await expect(next.read()).rejects.toMatchObject({ code: 'NETWORK' })
  restore()
  // The retry meets its own statement, already stored by the server, and has to settle without an
  // error.
  expect(await next.read()).toEqual([])

  const statement = await currentStatement(next.get(), teamId)
  expect(statement).toMatchObject({ ownerId: ben.userId, transferTo: null })
  const former = { userId: ada.userId, fp: fingerprintOf(ada), upTo: [{ vaultId: vault.id, keyVersion: 1 }] }
  expect(statement!.formerOwners).toEqual([former])
  const roles = statement!.members.map(({ userId, role }) => [userId, role])
  expect(roles).toContainEqual([ben.userId, 'owner'])
  expect(roles.find(([userId]) => userId === ada.userId)).toEqual(isLeaving ? undefined : [ada.userId, 'member'])
  // Ben's `view` row from the setup is gone now that he is the owner. Ada gets an `edit` row if
  // she stays, and if she leaves the list is empty.
  expect(statement!.vaults[0]!.access).toEqual(isLeaving ? [] : [{ userId: ada.userId, permission: 'edit' }])
  for (const device of isLeaving ? [member] : [owner, member]) {
    expect(await device.read()).toEqual([])
    expect(device.get().heads.get(teamId)?.statement).toEqual(statement)
  }
})

test('only the offer that was accepted is signed, and one that was declined is withdrawn', async () => {
  const { teamId, people, owner, next } = await offeredTeam(false)
  await next.read()
  await noteTakeOverAccepted(next.get(), teamId)
  await people.ben.api['teams.transfer.decline']({ params: { id: teamId } })
  // Ada's device learns of the refusal in this read and signs a statement without the offer.
  expect(await owner.read()).toEqual([])
  expect(owner.get().heads.get(teamId)?.statement.transferTo).toBeNull()

  // This second offer differs from the one noted on Ben's device: Ada now leaves, where before she
  // stayed.
  await signTransfer(owner.get(), teamId, people.ben.userId, true)
  // The server alone claims that this offer was accepted; the person on this device has accepted another one.
  await people.ben.api['teams.transfer.accept']({ params: { id: teamId } })
  expect(await next.read()).toEqual([])
  expect(next.get().heads.get(teamId)?.statement.ownerId).toBe(people.ada.userId)
})

test('a handover holds if the former owner has missed it, and is the first at a server that has lost the next one', async () => {
  const { teamId, people, owner, next, accept, restore } = await offeredTeam(false)
  await accept()
  await next.read()
  await restore()
  // Ada's device goes first, still unaware of the handover, and reads again after Ben's two turns
  // to pick it up.
  for (const device of [owner, next, next, owner]) await device.read()
  // The server's own record of the owner has to follow too, beyond the statements that the devices
  // hold.
  expect(await people.ada.api['teams.get']({ params: { id: teamId } })).toMatchObject({ ownerId: people.ben.userId })
  for (const { get } of [owner, next]) expect(get().heads.get(teamId)?.statement.ownerId).toBe(people.ben.userId)
})
