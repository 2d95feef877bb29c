/*
 * Tests what becomes of teams when the account server loses data, by going back to a backup or by
 * losing its whole database. People sign up on computers of their own, build a team and save
 * hosts; then the server is set back, and their computers have to bring it up to date by syncing.
 * An account that the server no longer knows shows up as ACCOUNT_UNKNOWN, and needs an unlock with
 * the password first. Who is online at which moment decides who can bring back what, so the order
 * of quits, restarts and syncs matters in these tests.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { computer, credentials, hosts, PASSWORD } from '../../../test/main/accounts.ts'
import type { TestContainer } from '../../../test/main/container.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { startAccountServer, type TestServer } from '../../../test/servers/account-server.ts'

/**
 * The laptop is returned beside the running app, so that a test can quit it and start it again.
 * The owner ada passes no token, even where the server is started with signup 'invited'.
 */
async function personAt(server: TestServer, name: string, inviteToken?: string) {
  const laptop = computer(`laptop of ${name}`)
  const main = await laptop.start()
  const { user } = await main.invoke('account.signup', { ...credentials(server.url, name), name, inviteToken })
  return { ...main, laptop, userId: user!.id }
}
type Person = Awaited<ReturnType<typeof personAt>>

/**
 * This calls no sync itself, so tests sync or poll before they expect the host on another
 * computer. The function hosts shows such a host as 'Ops: old, undefined' for the label 'old' in
 * the vault Ops.
 */
const save = ({ container }: TestContainer, vaultId: string, label: string) =>
  container.app.entities.save(hostIn({ id: vaultId }, { label }))

/** Somebody signs up with an invitation, and gets access to a vault. */
async function addMember(
  server: TestServer,
  owner: Person,
  vaultId: string,
  name: string,
  permission: 'edit' | 'view',
) {
  // The first team in the list is taken, so the owner should be in one team only.
  const { id: teamId } = (await owner.invoke('teams.list'))[0]!
  const { token } = await owner.invoke('teams.invite', { teamId, email: `${name}@example.com` })
  const person = await personAt(server, name, token)
  // The sync in trustOf comes first, because the owner's device has to hear who has signed up. The
  // fingerprint found there goes back into verifyMember; without that step, a later promotion to
  // admin is refused with MEMBER_NOT_VERIFIED.
  const { fingerprint } = (await trustOf(owner)).members.find(({ userId }) => userId === person.userId)!
  await owner.invoke('teams.verifyMember', { userId: person.userId, fingerprint: fingerprint! })
  await owner.invoke('teams.confirmMember', { teamId, userId: person.userId })
  await owner.invoke('teams.setVaultMember', { vaultId, userId: person.userId, permission })
  // The new person's device has to hear of the team and the vault before it can accept the team.
  await person.invoke('sync.now')
  await person.invoke('teams.acceptTeam', { teamId })
  return person
}

/**
 * Syncs before it reads, so that the view includes what others have changed just before. It
 * returns the first team, and undefined for somebody without one, since the exclamation mark
 * checks nothing at run time.
 */
async function trustOf(person: TestContainer) {
  await person.invoke('sync.now')
  return (await person.invoke('teams.trust'))[0]!
}

const vaultNamed = async (person: TestContainer, wanted: string) =>
  (await person.invoke('vaults.list')).find(({ name }) => name === wanted)!.id

/**
 * Recovery can take several rounds of syncs by several people, for which the default of
 * expect.poll, one second, may be too short.
 */
const PATIENT = { timeout: 20_000 }

test('after a server is set back to the morning, a team has all that it had in the evening', async () => {
  const server = await startAccountServer({ signup: 'invited' })
  const ada = await personAt(server, 'ada')
  const { id: teamId } = await ada.invoke('teams.create', { name: 'Ops' })
  const ops = await vaultNamed(ada, 'Ops')
  const ben = await addMember(server, ada, ops, 'ben', 'edit')
  const eve = await addMember(server, ada, ops, 'eve', 'edit')
  // With authz 2, admins sign changes too. Ben needs this for the policy that he sets as an admin
  // further down.
  await ada.invoke('teams.upgrade', { teamId, authz: 2, closeLost: false, policy: [] })
  await save(ada, ops, 'old')
  // All that follows up to the call of restore is missing from the backup: the policy, dan, the
  // removal of eve, the new owner and the vault 'Made today'.
  const restore = server.backUp()

  for (const person of [ada, ben]) await person.invoke('account.stepUp', { password: PASSWORD })
  // Ben alone signs the next changes, and then owns the team.
  await ada.invoke('teams.setRole', { teamId, userId: ben.userId, role: 'admin' })
  await ben.invoke('sync.now')
  await ben.invoke('teams.policy.set', { teamId, key: 'lock.maxMinutes', value: 10 })
  const dan = await addMember(server, ada, ops, 'dan', 'view')
  // The backup still has eve as a member, so this removal is one of the changes that must not be
  // undone by the restore.
  await ada.invoke('teams.removeMember', { teamId, userId: eve.userId, mode: 'convert', rotatesKeys: true })
  // A transfer has two halves: the owner offers the team, and it changes hands when the other
  // person accepts.
  await ada.invoke('teams.transfer', { teamId, toUserId: ben.userId })
  await ben.invoke('teams.transfer.accept', { teamId })
  const { id: made } = await ben.invoke('teams.createVault', { teamId, name: 'Made today' })
  await ben.invoke('teams.setVaultMember', { vaultId: made, userId: ada.userId, permission: 'edit' })
  await save(ben, made, 'new')
  await save(ben, ops, 'new')
  const all = ['Made today: new, undefined', 'Ops: new, undefined', 'Ops: old, undefined']
  await ada.invoke('sync.now')
  // Ada did not make this vault, so she accepts it by itself, in addition to the team that she has
  // long had.
  await ada.invoke('teams.acceptVault', { vaultId: made })
  // Collects the errors of each sync along with the hosts, so a comparison passes only if nobody's
  // sync reports a problem. Eve is left out, as she has been removed.
  const everybody = async () => {
    const errors = []
    for (const person of [ben, ada, dan]) errors.push(...(await person.invoke('sync.now')).errors)
    return [errors, await hosts(ben), await hosts(ada), await hosts(dan)]
  }
  // Dan was let into Ops alone. His list is the full one without its first entry, which leaves
  // 'Ops: new' and 'Ops: old'.
  const evening = [[], all, all, all.slice(1)]
  await expect.poll(everybody, PATIENT).toEqual(evening)
  // Taken before the restore, to compare the whole list of members with what ben sees afterwards.
  const { members } = await trustOf(ben)

  await restore()
  for (const person of [ada, ben]) await person.invoke('sync.now')
  // His account is newer than the backup.
  await dan.until('sync.state', ({ error }) => error === 'ACCOUNT_UNKNOWN')
  // After the unlock, the server has his account again, which the login from his desk below relies
  // on.
  await dan.invoke('account.unlock', { password: PASSWORD })
  await expect.poll(everybody, PATIENT).toEqual(evening)
  expect(await trustOf(ben)).toMatchObject({ ownerId: ben.userId, members })
  // Her device last knew her as a member or as removed, and the backup says member; she must still
  // end up without the team.
  expect(await eve.invoke('teams.list')).toEqual([])
  // All is on the server again, and the team goes on.
  const desk = await computer('desk of dan').start()
  await desk.invoke('account.login', credentials(server.url, 'dan'))
  await desk.invoke('teams.acceptTeam', { teamId })
  expect(await hosts(desk)).toEqual(all.slice(1))
  // Dan gets a second vault only now, to show that new changes work on the recovered team. After
  // he accepts it, his desk has all three hosts instead of two.
  await ben.invoke('teams.setVaultMember', { vaultId: made, userId: dan.userId, permission: 'view' })
  await desk.invoke('sync.now')
  await desk.invoke('teams.acceptVault', { vaultId: made })
  expect(await hosts(desk)).toEqual(all)
})

test('a team that the server does not know at all comes back with its members and hosts, but never a deleted one', async () => {
  const server = await startAccountServer()
  const ada = await personAt(server, 'ada')
  // Taken before the team exists and before ben signs up, so the restored server knows ada's
  // account and nothing else of this test.
  const restore = server.backUp()
  const { id: teamId } = await ada.invoke('teams.create', { name: 'Ops' })
  const ops = await vaultNamed(ada, 'Ops')
  const ben = await addMember(server, ada, ops, 'ben', 'edit')
  await save(ada, ops, 'web')
  const everybody = async () => {
    const errors = []
    for (const person of [ada, ben]) errors.push(...(await person.invoke('sync.now')).errors)
    return [errors, await hosts(ada), await hosts(ben)]
  }
  const all = ['Ops: web, undefined']
  await expect.poll(everybody, PATIENT).toEqual([[], all, all])
  // With ada's laptop off, ben's computer meets the restored server alone, and the test can see
  // what a member does without the owner.
  await ada.laptop.quit()
  await restore()
  await ben.until('sync.state', ({ error }) => error === 'ACCOUNT_UNKNOWN')
  await ben.invoke('account.unlock', { password: PASSWORD })
  // Only the owner can bring back the team.
  const waiting = { errors: ['TEAM_VAULT_WITHHELD'] }
  await expect.poll(() => ben.invoke('sync.now'), PATIENT).toMatchObject(waiting)
  // Ben has no team in his list while he waits, but his copy of the hosts stays. A team that the
  // server does not know must not be treated like one that was deleted.
  expect([await ben.invoke('teams.list'), await hosts(ben)]).toEqual([[], all])
  // The restarted app is copied into the same object, because everybody refers to ada itself and
  // would otherwise go on calling the app that has quit.
  Object.assign(ada, await ada.laptop.start())
  await expect.poll(everybody, PATIENT).toEqual([[], all, all])
  // A new computer has no copy of its own, so the hosts it shows must have come from the server.
  const desk = await computer('desk of ben').start()
  await desk.invoke('account.login', credentials(server.url, 'ben'))
  await desk.invoke('teams.acceptTeam', { teamId })
  expect(await hosts(desk)).toEqual(all)

  await ada.invoke('account.stepUp', { password: PASSWORD })
  await ada.invoke('teams.delete', { teamId, name: 'Ops' })
  // Here the owner has deleted the team, and one sync is enough to clear both the list and the
  // hosts. This is the opposite of the wait above, where the hosts were kept.
  for (const person of [ben, desk]) {
    await person.invoke('sync.now')
    expect([await person.invoke('teams.list'), await hosts(person)]).toEqual([[], []])
  }
})

test.each(['away', 'back first'])(
  'an emptied server gets a team back from its owner; until then, members keep its hosts, and nobody hears of a removal (the former owner is %s)',
  async (former) => {
    const server = await startAccountServer()
    const ada = await personAt(server, 'ada')
    const { id: teamId } = await ada.invoke('teams.create', { name: 'Ops' })
    const ops = await vaultNamed(ada, 'Ops')
    const ben = await addMember(server, ada, ops, 'ben', 'edit')
    const eve = await addMember(server, ada, ops, 'eve', 'edit')
    const dan = await addMember(server, ada, ops, 'dan', 'edit')
    await save(ada, ops, 'web')
    const all = ['Ops: web, undefined']
    const everybody = async () => {
      // Dan comes first, as he is the owner for most of this test. Ada is not in the list, since
      // her laptop is off in one of the two cases.
      for (const person of [dan, ben, eve]) await person.invoke('sync.now')
      return [await hosts(dan), await hosts(ben), await hosts(eve)]
    }
    await expect.poll(everybody, PATIENT).toEqual([all, all, all])
    // Returns the notifications about teams that ben has, after a forced check. The test calls it
    // before the loss, during it and after the recovery, and expects an empty list each time.
    const told = async () => {
      // Otherwise, a check this soon after the last one does nothing.
      ben.container.notifications.hub.accessEnded()
      await ben.container.notifications.hub.checkAccount()
      const { items } = await ben.invoke('notifications.list')
      return items.filter(({ kind }) => kind.startsWith('team.'))
    }
    expect(await told()).toEqual([])
    await ada.invoke('account.stepUp', { password: PASSWORD })
    await ada.invoke('teams.removeMember', { teamId, userId: eve.userId, mode: 'convert' })
    // The new owner needs nobody who has owned the team before.
    await ada.invoke('teams.transfer', { teamId, toUserId: dan.userId })
    await dan.invoke('teams.transfer.accept', { teamId })
    await expect.poll(everybody, PATIENT).toEqual([all, all, []])
    // In the case 'away', the former owner can't help, so the team has to come back from dan
    // alone.
    if (former === 'away') await ada.laptop.quit()

    // The database file is removed as part of the restart, so the server comes up without a single
    // account, and each person has to go through comeBack.
    await server.restart(() => rmSync(join(server.data, 'velmarch.db')))
    // Waits until the device has noticed that its account is unknown, since the unlock is the
    // answer to that state, and then syncs once.
    const comeBack = async (person: Person) => {
      await person.until('sync.state', ({ error }) => error === 'ACCOUNT_UNKNOWN')
      await person.invoke('account.unlock', { password: PASSWORD })
      await person.invoke('sync.now')
    }
    // Dan is left out on purpose: the expectations that follow describe the time in which the
    // owner has not come back yet. In the case 'back first', ada returns before the others, and
    // that must make no difference.
    for (const person of former === 'away' ? [eve, ben] : [ada, eve, ben]) await comeBack(person)
    expect([await hosts(ben), await hosts(eve)]).toEqual([all, []])
    // Ben's device reports the team as gone and lost, and offers the vault Ops for saving, because
    // he still has a copy of it.
    expect(await ben.invoke('teams.trust')).toMatchObject([{ gone: true, lost: true, savableVaults: [ops] }])
    expect(await told()).toEqual([])
    await comeBack(dan)
    await expect.poll(everybody, PATIENT).toEqual([all, all, []])
    expect(await ben.invoke('teams.list')).toMatchObject([{ id: teamId, ownerId: dan.userId }])
    // Eve was removed without rotatesKeys, so Ops still needed a new key when the database was
    // lost. That need has to survive along with the team.
    expect(await dan.invoke('vaults.list')).toContainEqual(expect.objectContaining({ id: ops, rotationRequired: true }))
    expect(await told()).toEqual([])
  },
)

test('a vault that an admin has made since the backup returns, even if the owner never saw it', async () => {
  const server = await startAccountServer()
  const ada = await personAt(server, 'ada')
  const { id: teamId } = await ada.invoke('teams.create', { name: 'Ops' })
  const ops = await vaultNamed(ada, 'Ops')
  const ben = await addMember(server, ada, ops, 'ben', 'edit')
  await ada.invoke('teams.upgrade', { teamId, authz: 2, closeLost: false, policy: [] })
  await ada.invoke('account.stepUp', { password: PASSWORD })
  await ada.invoke('teams.setRole', { teamId, userId: ben.userId, role: 'admin' })
  await ben.invoke('sync.now')
  // Ben is already an admin in the backup, but the vault Labs does not exist there yet.
  const restore = server.backUp()
  // Ada is offline while ben creates Labs, and returns only after the restore. Neither she nor the
  // server can know of the vault then, so it has to come from ben.
  await ada.laptop.quit()
  await ben.invoke('account.stepUp', { password: PASSWORD })
  const { id: labs } = await ben.invoke('teams.createVault', { teamId, name: 'Labs' })
  await save(ben, labs, 'web')
  await ben.invoke('sync.now')

  await restore()
  Object.assign(ada, await ada.laptop.start())
  await ada.invoke('sync.now')
  // Polls until ben's sync has no errors, by which time his computer has given Labs back to the
  // server. Only then does ada's next sync find it.
  await expect.poll(() => ben.invoke('sync.now'), PATIENT).toMatchObject({ errors: [] })
  await ada.invoke('sync.now')
  await ada.invoke('teams.acceptVault', { vaultId: labs })
  // Nothing was saved in Ops in this test, so the host in Labs is the only one.
  await expect.poll(() => hosts(ada), PATIENT).toEqual(['Labs: web, undefined'])
})

test('who has joined since the backup stays in, whoever is invited meanwhile, and gets back the team that they own', async () => {
  const server = await startAccountServer()
  const ada = await personAt(server, 'ada')
  const { id: teamId } = await ada.invoke('teams.create', { name: 'Ops' })
  const ops = await vaultNamed(ada, 'Ops')
  const ben = await addMember(server, ada, ops, 'ben', 'edit')
  await ada.invoke('teams.upgrade', { teamId, authz: 2, closeLost: false, policy: [] })
  await ada.invoke('account.stepUp', { password: PASSWORD })
  await ada.invoke('teams.setRole', { teamId, userId: ben.userId, role: 'admin' })
  await ben.invoke('sync.now')
  const restore = server.backUp()
  // Ben is off while dan joins, which is why he can later act on a view of the team that lacks
  // dan.
  await ben.laptop.quit()
  const dan = await addMember(server, ada, ops, 'dan', 'edit')
  await save(ada, ops, 'web')
  await expect.poll(() => hosts(dan), PATIENT).toEqual(['Ops: web, undefined'])

  await restore()
  // Ada syncs before ben starts. She has seen dan join, so it is her computer that can tell the
  // server of him.
  await ada.invoke('sync.now')
  Object.assign(ben, await ben.laptop.start())
  await ben.invoke('sync.now')
  // Ben has never heard of Dan.
  await ben.invoke('teams.invite', { teamId, email: 'eve@example.com' })
  // Used after each of the two restores, as dan's account is newer than the backup both times.
  const comeBack = async () => {
    await expect.poll(() => dan.invoke('sync.now'), PATIENT).toMatchObject({ errors: ['ACCOUNT_UNKNOWN'] })
    await dan.invoke('account.unlock', { password: PASSWORD })
  }
  await comeBack()
  const everybody = async () => {
    const errors = []
    for (const person of [ada, ben, dan]) errors.push(...(await person.invoke('sync.now')).errors)
    return [errors, (await trustOf(ben)).ownerId, await hosts(dan)]
  }
  // Ben's invitation to eve must not have pushed dan out: there are no errors, ada is still the
  // owner, and dan has his host.
  await expect.poll(everybody, PATIENT).toEqual([[], ada.userId, ['Ops: web, undefined']])

  await ada.invoke('account.stepUp', { password: PASSWORD })
  await ada.invoke('teams.transfer', { teamId, toUserId: dan.userId })
  await dan.invoke('teams.transfer.accept', { teamId })
  const handedOver = [[], dan.userId, ['Ops: web, undefined']]
  await expect.poll(everybody, PATIENT).toEqual(handedOver)
  // The same backup is put back a second time. Now the account that it lacks is the one of the
  // team's owner, so the team has to wait for dan's unlock to get its owner back.
  await restore()
  for (const person of [ada, ben]) await person.invoke('sync.now')
  await comeBack()
  await expect.poll(everybody, PATIENT).toEqual(handedOver)
})
