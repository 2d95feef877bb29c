/*
 * Tests the changes that a team goes through: members, access to vaults, key rotation, policies,
 * transfers and deleted vaults. Each person runs an app of their own against an account server
 * started for the test. A change is made through invoke on one device, and others learn of it when
 * they sync, so the order of syncs and accepts is part of what a test says. upgradedTeam prepares
 * the state that many of the tests begin with, and puts a proxy between ada and the server through
 * which some of them lose a single request or answer.
 */
import { expect, test } from 'vitest'
import { newId } from '#core-model/ids'
import { eventually } from '../../../test/core/sessions.ts'
import { computer, credentials, hosts, PASSWORD, personOn } from '../../../test/main/accounts.ts'
import type { TestContainer } from '../../../test/main/container.ts'
import { groupIn, hostIn } from '../../../test/profile/records.ts'
import { startAccountServer, type TestServer } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'

/** A person at their own computer, with a new account. */
async function personAt(server: Pick<TestServer, 'url'>, name: string) {
  const main = await computer(`laptop of ${name}`).start()
  const { user } = await main.invoke('account.signup', { ...credentials(server.url, name), name })
  return { ...main, userId: user!.id, email: `${name}@example.com` }
}
type Person = Awaited<ReturnType<typeof personAt>>

/**
 * The person is in the team after this, but not confirmed yet. The owner confirms them with
 * teams.confirmMember, or by giving them access to a vault.
 */
async function joinTeam(owner: Person, teamId: string, person: Person) {
  const { token } = await owner.invoke('teams.invite', { teamId, email: person.email })
  await person.invoke('teams.accept', { token })
}

/**
 * Returns the saved host, so that a test can later save an edited version of the same one.
 */
const save = ({ container }: TestContainer, vaultId: string, label: string) =>
  container.app.entities.save(hostIn({ id: vaultId }, { label }))

test('a team is created, shared and rotated; a removed member cannot read anything new', async () => {
  const server = await startAccountServer()
  const [ada, ben, eve] = await Promise.all([personAt(server, 'ada'), personAt(server, 'ben'), personAt(server, 'eve')])
  const { id: teamId } = await ada.invoke('teams.create', { name: 'Ops' })
  const vault = (await ada.invoke('vaults.list')).find(({ name }) => name === 'Ops')!
  await save(ada, vault.id, 'web')
  for (const person of [ben, eve]) {
    await joinTeam(ada, teamId, person)
    await ada.invoke('teams.setVaultMember', { vaultId: vault.id, userId: person.userId, permission: 'edit' })
  }
  // Ada syncs first, so that the host and the access of both members are on the server before they
  // look for them.
  await ada.invoke('sync.now')
  for (const person of [ben, eve]) {
    await person.invoke('sync.now')
    await person.invoke('teams.acceptTeam', { teamId })
    expect(await hosts(person)).toEqual(['Ops: web, undefined'])
  }

  await ada.invoke('teams.removeMember', { teamId, userId: eve.userId, mode: 'convert' })
  expect(await ada.invoke('vaults.list')).toContainEqual(expect.objectContaining({ rotationRequired: true }))
  // A removal without rotatesKeys only marks the vault as in need of a new key, so the rotation is
  // a step of its own. The host 'new' is saved after it, and thus under a key that eve has never
  // had.
  await ada.invoke('teams.rotate', { vaultId: vault.id })
  await save(ada, vault.id, 'new')
  for (const person of [ada, ben, eve]) await person.invoke('sync.now')
  expect(await hosts(ben)).toEqual(['Ops: new, undefined', 'Ops: web, undefined'])
  // Whether her device still has the old hosts depends on what it heard first: the team's change, or her removal by the
  // server.
  expect(await hosts(eve)).not.toContain('Ops: new, undefined')
  // A vault starts with key version 1, so one rotation makes it 2 and clears the mark.
  expect(await ada.invoke('vaults.list')).toContainEqual(
    expect.objectContaining({ id: vault.id, keyVersion: 2, rotationRequired: false }),
  )
})

test('the vaults that a removed member could read get new keys, and what they go on knowing is listed', async () => {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([personAt(server, 'ada'), personAt(server, 'ben')])
  const { id: teamId } = await ada.invoke('teams.create', { name: 'Ops' })
  const spare = await ada.invoke('teams.createVault', { teamId, name: 'Spare' })
  const vaultId = (await ada.invoke('vaults.list')).find(({ name }) => name === 'Ops')!.id
  const addHost = (id: string, label: string, password?: string) =>
    ada.container.app.entities.save(hostIn({ id }, { label, config: { password } }))
  // Three hosts, of which one should count: 'open' has no password, and 'spare' is in a vault that
  // ben never gets.
  await Promise.all([addHost(vaultId, 'web', 'secret'), addHost(vaultId, 'open'), addHost(spare.id, 'spare', 'secret')])
  await joinTeam(ada, teamId, ben)
  await ada.invoke('teams.setVaultMember', { vaultId, userId: ben.userId, permission: 'edit' })

  // Asked before the removal, while ben still has his access. Only a secret that he could read is
  // listed, which leaves 'web'.
  const known = await ada.invoke('teams.knownCredentials', { teamId, userId: ben.userId })
  expect(known).toEqual([{ vault: 'Ops', name: 'web', isKey: false }])
  // With rotatesKeys, the removal rotates the keys in the same call. Ben could read one vault,
  // hence 'rotated: 1'.
  const removal = { teamId, userId: ben.userId, mode: 'convert', rotatesKeys: true } as const
  expect(await ada.invoke('teams.removeMember', removal)).toEqual({ rotated: 1, errors: [] })
  const vaults = (await ada.invoke('vaults.list')).filter((vault) => vault.teamId === teamId)
  // Spare keeps version 1, because a new key for a vault that he could not read would be of no
  // use.
  expect(vaults.map(({ name, keyVersion, rotationRequired }) => [name, keyVersion, rotationRequired])).toEqual([
    ['Ops', 2, false],
    ['Spare', 1, false],
  ])
})

test('the owner is told of whoever waits to be confirmed, or left by themselves and keeps their access', async () => {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([personAt(server, 'ada'), personAt(server, 'ben')])
  const { id: teamId } = await ada.invoke('teams.create', { name: 'Ops' })
  const vaultId = (await ada.invoke('vaults.list')).find(({ name }) => name === 'Ops')!.id
  // Syncs first, since ben's joining and leaving happen on his device. An undefined teamsAttention
  // means that nobody waits for the owner.
  const isAttentionDue = async () => {
    await ada.invoke('sync.now')
    return (await ada.invoke('sync.status')).teamsAttention !== undefined
  }
  await joinTeam(ada, teamId, ben)
  expect(await isAttentionDue()).toBe(true)
  // Giving ben a vault confirms him as well, so the owner has nothing left to do.
  await ada.invoke('teams.setVaultMember', { vaultId, userId: ben.userId, permission: 'edit' })
  expect(await isAttentionDue()).toBe(false)
  // Ben leaves by himself. His access is still in what the owner has signed, so she has to act
  // again.
  await ben.invoke('teams.removeMember', { teamId, userId: ben.userId, mode: 'convert' })
  expect(await isAttentionDue()).toBe(true)

  await joinTeam(ada, teamId, ben)
  expect(await isAttentionDue()).toBe(true)
  const [team] = await ada.invoke('teams.trust')
  expect(team!.members).toContainEqual(expect.objectContaining({ userId: ben.userId, confirmed: false }))
  // Joining again must not bring back the access from before he left: he is an unconfirmed member
  // without the vault.
  expect(await ada.invoke('teams.vaultMembers', { vaultId })).not.toContainEqual(
    expect.objectContaining({ userId: ben.userId }),
  )
})

/** Ben is an admin of ada's team, and has its vault. */
async function upgradedTeam(authz: 1 | 2 = 2) {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  // Ada goes through the proxy and ben straight to the server, so a test can disturb her requests
  // while his go on working.
  const [ada, ben] = await Promise.all([personAt(proxy, 'ada'), personAt(server, 'ben')])
  const { id: teamId } = await ada.invoke('teams.create', { name: 'Ops' })
  const vault = (await ada.invoke('vaults.list')).find(({ name }) => name === 'Ops')!
  await joinTeam(ada, teamId, ben)
  await ada.invoke('teams.setVaultMember', { vaultId: vault.id, userId: ben.userId, permission: 'edit' })
  // With authz 2, admins sign changes themselves; with 1, only the owner signs, and admins can
  // make proposals.
  await ada.invoke('teams.upgrade', { teamId, authz, closeLost: false, policy: [] })
  const view = async () => (await ada.invoke('teams.trust'))[0]!

  const promote = () => ada.invoke('teams.setRole', { teamId, userId: ben.userId, role: 'admin' })
  // Checks in passing that nobody becomes an admin unverified. The promotion works after ben's
  // fingerprint has been confirmed.
  await expect(promote()).rejects.toMatchObject({ code: 'MEMBER_NOT_VERIFIED' })
  const { fingerprint } = (await view()).members.find(({ userId }) => userId === ben.userId)!
  await ada.invoke('teams.verifyMember', { userId: ben.userId, fingerprint: fingerprint! })
  await promote()
  // Ben syncs after the promotion, so his device already has the role when he accepts the team.
  await ben.invoke('sync.now')
  await ben.invoke('teams.acceptTeam', { teamId })
  // Both confirm their password now, so that the tests can go straight on to changes that ask for
  // it.
  await Promise.all([ada, ben].map((person) => person.invoke('account.stepUp', { password: PASSWORD })))
  return { server, proxy, ada, ben, teamId, vault, view }
}

test.each([
  { authz: 2, signers: 'admins sign, an admin who invites somebody that had left does not give back the access' },
  { authz: 1, signers: 'only the owner signs, an admin cannot invite them before the owner has removed the access' },
] as const)('where $signers', async ({ authz }) => {
  const { server, ada, ben, teamId, vault, view } = await upgradedTeam(authz)
  const eve = await personAt(server, 'eve')
  await joinTeam(ada, teamId, eve)
  await ada.invoke('teams.setVaultMember', { vaultId: vault.id, userId: eve.userId, permission: 'edit' })
  // Ben's device learns of eve's access while she still has it. The rest of the test depends on
  // what he does with that knowledge once she has left.
  await ben.invoke('sync.now')
  await ada.container.app.entities.save(hostIn(vault, { label: 'web', config: { password: 'secret' } }))
  await eve.invoke('teams.removeMember', { teamId, userId: eve.userId, mode: 'convert' })
  // Eve has already left, and the list still names the password of 'web', because it goes by the
  // access that she had.
  const known = await ada.invoke('teams.knownCredentials', { teamId, userId: eve.userId })
  expect(known).toEqual([{ vault: 'Ops', name: 'web', isKey: false }])

  // Not awaited yet, as the outcome depends on authz: with 1 the invitation is refused, and with 2
  // eve joins again, but unconfirmed.
  const invited = joinTeam(ben, teamId, eve)
  if (authz === 1) await expect(invited).rejects.toThrow('still gives them access')
  else {
    await invited
    await ada.invoke('sync.now')
    expect((await view()).members).toContainEqual(expect.objectContaining({ userId: eve.userId, confirmed: false }))
  }
  // Holds in both cases: whether or not she is back in the team, eve is not among the members of
  // the vault.
  expect(await ada.invoke('teams.vaultMembers', { vaultId: vault.id })).not.toContainEqual(
    expect.objectContaining({ userId: eve.userId }),
  )
})

/**
 * With deleteApproval off, an admin deletes a vault at once; with it on, the deletion becomes a
 * proposal. With relaxApproval off, an admin can loosen a policy without asking.
 */
const GOVERNANCE = { adminsMayDeleteVaults: true, deleteApproval: false, relaxApproval: false, relaxDelayMinutes: 15 }

test('an admin creates a vault, but gives no endless access, and relaxes a policy, which the owner reverts', async () => {
  const { server, ada, ben, teamId, view } = await upgradedTeam()
  const labs = await ben.invoke('teams.createVault', { teamId, name: 'Labs' })
  await save(ben, labs.id, 'bench')
  for (const person of [ben, ada]) await person.invoke('sync.now')
  await ada.invoke('teams.acceptVault', { vaultId: labs.id })
  expect(await hosts(ada)).toEqual(['Labs: bench, undefined'])
  const eve = await personAt(server, 'eve')
  await joinTeam(ada, teamId, eve)
  // An expiresAt of null gives access without an end, which the owner may do.
  const endless = { vaultId: labs.id, userId: eve.userId, permission: 'view', expiresAt: null } as const
  await ada.invoke('teams.setVaultMember', endless)
  // 'keep' leaves the end as it is, and here there is none. Ben would thus sign endless access
  // with more rights than before, so an admin is refused.
  const widened = ben.invoke('teams.setVaultMember', { ...endless, permission: 'edit', expiresAt: 'keep' })
  await expect(widened).rejects.toThrow('Only the owner can give more or longer access')

  const set = (person: Person, key: string, value: boolean | number | null) =>
    person.invoke('teams.policy.set', { teamId, key, value })
  await set(ada, 'recording.required', true)
  // A value of null takes the policy away again, so the lists expected below contain
  // lock.maxMinutes alone.
  await set(ada, 'recording.required', null)
  await ada.invoke('teams.governance.set', { teamId, governance: GOVERNANCE })
  await set(ada, 'lock.maxMinutes', 5)
  // Raising the limit from 5 to 60 minutes loosens it. The change applies, but the owner's value
  // stays beside it as prior until she decides.
  await set(ben, 'lock.maxMinutes', 60)
  await ada.invoke('sync.now')
  const prior = { value: 5, mode: 'locked' }
  expect(await view()).toMatchObject({ policy: [{ key: 'lock.maxMinutes', value: 60, prior }] })
  // Reverting puts the prior value back, so the policy is at 5 again, and prior itself is gone.
  await ada.invoke('teams.policy.revert', { teamId, key: 'lock.maxMinutes' })
  const { policy = [] } = await view()
  expect(policy).toMatchObject([{ key: 'lock.maxMinutes', ...prior }])
  expect(policy[0]).not.toHaveProperty('prior')
})

test("the owner's settings are signed, and the server enforces them", async () => {
  const { ada, ben, teamId, vault, view } = await upgradedTeam()
  const change = { teamId, name: 'Operations', require2fa: true }
  // One call changes two things: the name of the team, and the demand for a second factor, which
  // the signed view holds as the policy auth.require2fa.
  expect(await ada.invoke('teams.update', change)).toMatchObject({ name: 'Operations', require2fa: true })
  expect(await view()).toMatchObject({ name: 'Operations', policy: [{ key: 'auth.require2fa', value: true }] })
  await ada.invoke('logs.setVaultLogging', { vaultId: vault.id, enabled: false })
  expect(await view()).toMatchObject({ vaults: [{ logging: false }] })

  const roleOfBen = async () => (await view()).members.find(({ userId }) => userId === ben.userId)
  const roleId = newId()
  await ada.invoke('teams.roles.set', { teamId, roles: [{ roleId, name: 'Sharers', perms: ['vaults.share'] }] })
  // The custom role goes with the role 'member', so ben stops being an admin here.
  await ada.invoke('teams.setRole', { teamId, userId: ben.userId, role: 'member', roleId })
  expect(await roleOfBen()).toMatchObject({ role: 'member', roleId })
  // Taking the role out of the list also takes it from whoever has it, so that nobody is left with
  // a roleId that means nothing.
  await ada.invoke('teams.roles.set', { teamId, roles: [] })
  expect(await roleOfBen()).not.toHaveProperty('roleId')
})

test('where only the owner signs, an admin asks them to confirm a member, and to remove them with new keys', async () => {
  const { server, ada, ben, teamId, vault, view } = await upgradedTeam(1)
  const eve = await personAt(server, 'eve')
  await joinTeam(ada, teamId, eve)
  // As only the owner signs here, ben's confirmation changes nothing yet. It reaches ada as a
  // proposal.
  await ben.invoke('teams.confirmMember', { teamId, userId: eve.userId })
  const [proposal] = await ada.invoke('teams.proposals', { teamId })
  // Read on eve's own device. The proposal has to carry the same number, so that the owner can
  // compare it with what eve sees.
  const { safetyNumber } = await eve.invoke('account.safetyNumber')
  expect(proposal).toMatchObject({ kind: 'members.invite', proposer: ben.userId, safetyNumber, problem: null })
  await ada.invoke('teams.proposals.resolve', { teamId, proposalId: proposal!.proposalId, accept: true })
  expect((await view()).members).toContainEqual(expect.objectContaining({ userId: eve.userId, confirmed: true }))

  await ada.invoke('teams.setVaultMember', { vaultId: vault.id, userId: eve.userId, permission: 'view' })
  // Ben proposes the removal himself this time. When ada accepts it, the keys are rotated too,
  // which the version 2 below shows, with no call of teams.rotate.
  const removal = { kind: 'members.remove', op: { userId: eve.userId } } as const
  const { proposalId } = await ben.invoke('teams.proposals.propose', { teamId, op: removal })
  await ada.invoke('teams.proposals.resolve', { teamId, proposalId, accept: true })
  expect(await ada.invoke('vaults.list')).toContainEqual(expect.objectContaining({ id: vault.id, keyVersion: 2 }))
})

test('the next run completes an interrupted key rotation', async () => {
  const { proxy, ada, ben, vault } = await upgradedTeam()
  // The handler never calls forward, so the server does not hear of the rotation, and ada's app
  // gets no answer.
  const restore = proxy.on('vaults.rotate', async () => undefined)
  await expect(ada.invoke('teams.rotate', { vaultId: vault.id })).rejects.toMatchObject({ code: 'NETWORK' })
  // This removes the handler from the proxy; it has nothing to do with a backup.
  restore()
  // Nobody asks for the rotation again: the sync finds it unfinished and completes it. The version
  // is 2 in the end and not 3, so it has happened once.
  await ada.invoke('sync.now')
  await save(ada, vault.id, 'new')
  for (const person of [ada, ben]) await person.invoke('sync.now')
  expect(await hosts(ben)).toEqual(['Ops: new, undefined'])
  expect(await ben.invoke('vaults.list')).toContainEqual(expect.objectContaining({ id: vault.id, keyVersion: 2 }))
})

test('a server that was restored from a backup learns of a removal and the following key rotation', async () => {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([personAt(server, 'ada'), personAt(server, 'ben')])
  const { id: teamId } = await ada.invoke('teams.create', { name: 'Ops' })
  const vault = (await ada.invoke('vaults.list')).find(({ name }) => name === 'Ops')!
  await joinTeam(ada, teamId, ben)
  await ada.invoke('teams.setVaultMember', { vaultId: vault.id, userId: ben.userId, permission: 'edit' })
  // At this point ben still has his access, and the vault its first key. The server must not stay
  // in this state after the restore.
  const restore = server.backUp()
  await ada.invoke('teams.removeMember', { teamId, userId: ben.userId, mode: 'convert' })
  await ada.invoke('teams.rotate', { vaultId: vault.id })
  await save(ada, vault.id, 'web')
  await ada.invoke('sync.now')
  await restore()
  // Once the application has reached the server again.
  await eventually(async () => (await ada.invoke('sync.now')).errors.length === 0)

  // Asks the server directly, past the app, because ada's device would show its own copy even if
  // the server had not caught up.
  const { api } = await personOn(ada, server.url)
  expect(await api['vaults.list']()).toContainEqual(expect.objectContaining({ id: vault.id, keyVersion: 2 }))
  // Cursor 0 asks for the vault from its beginning, and the one item is the host 'web', which was
  // saved after the backup.
  expect((await api['sync.pull']({ body: { cursors: { [vault.id]: '0' } } })).items).toHaveLength(1)
  // Ben had his personal vault and Ops. One vault left means that the server has learned of his
  // removal.
  expect(await (await personOn(ben, server.url)).api['vaults.list']()).toHaveLength(1)
})

test('a host that the server has lost does not block the edits of a member who cannot add hosts', async () => {
  const { server, ada, ben, teamId, vault } = await upgradedTeam()
  // Ben is an ordinary member from here on. He may still edit the vault, but the policy set next
  // keeps him from adding hosts.
  await ada.invoke('teams.setRole', { teamId, userId: ben.userId, role: 'member' })
  await ada.invoke('teams.policy.set', { teamId, key: 'hosts.membersMayAdd', value: false })
  const web = await save(ada, vault.id, 'web')
  await ada.invoke('sync.now')
  const restore = server.backUp()
  // Both devices get this host, but the backup does not have it.
  await save(ada, vault.id, 'lost')
  for (const person of [ada, ben]) await person.invoke('sync.now')
  // Ada could give the host back to the server, so her app is closed. Ben has it too, but may not
  // add it.
  await ada.container.close()
  await restore()
  await ben.container.app.entities.save({ ...web, label: 'edited' })
  // Waits only for the connection to return. Other errors may remain here; whether the edit got
  // through is checked next, by the count of pending changes.
  await eventually(async () => !(await ben.invoke('sync.now')).errors.includes('NETWORK'))
  // Restoring the connection starts another sync.
  await expect.poll(() => ben.container.app.accountLink.syncState).toMatchObject({ status: 'idle', pending: 0 })
  // The host that the server has lost stays in ben's copy.
  expect(await hosts(ben)).toEqual(['Ops: edited, undefined', 'Ops: lost, undefined'])
})

test("a deleted vault is restored as it was, or a new one is filled from the owner's copy", async () => {
  const { ada, ben, teamId, vault, view } = await upgradedTeam()
  // The host is put into a group, to see later whether that link survives in a copy of the vault.
  const group = await ada.container.app.entities.save(groupIn(vault, { name: 'racks' }))
  await ada.container.app.entities.save(hostIn(vault, { label: 'web', parentGroupId: group.id }))
  await ada.invoke('sync.now')
  const remove = (person: Person) => person.invoke('teams.vaults.delete', { vaultId: vault.id })
  expect(await remove(ada)).toEqual({ proposed: false })
  expect(await hosts(ada)).toEqual([])
  expect(await ada.invoke('teams.vaults.deleted', { teamId })).toMatchObject([{ vaultId: vault.id }])
  // The vault comes back under the same id, so ada has its hosts again without accepting anything.
  await ada.invoke('teams.vaults.restore', { teamId, vaultId: vault.id })
  expect(await hosts(ada)).toEqual(['Ops: web, undefined'])

  await ada.invoke('teams.setVaultMember', { vaultId: vault.id, userId: ben.userId, permission: 'edit' })
  await ben.invoke('sync.now')
  expect(await hosts(ben)).toEqual(['Ops: web, undefined'])
  // The same deletion by ben is tried with approval and without it. The first attempt only
  // proposes, and the vault goes with the second.
  await ada.invoke('teams.governance.set', { teamId, governance: { ...GOVERNANCE, deleteApproval: true } })
  expect(await remove(ben)).toEqual({ proposed: true })
  await ada.invoke('teams.governance.set', { teamId, governance: GOVERNANCE })
  expect(await remove(ben)).toEqual({ proposed: false })
  await ada.invoke('sync.now')
  expect([await hosts(ada), await hosts(ben)]).toEqual([[], []])
  // Ada's device has kept a copy of the vault that ben deleted, along with who did it. The new
  // vault below is filled from this copy.
  expect(await view()).toMatchObject({ deletedCopies: [{ vaultId: vault.id, deletedBy: ben.userId }] })
  expect(ada.container.app.accountLink.syncState.closedVaults).toBeUndefined()
  const copyId = await ada.invoke('teams.vaults.restoreFromCopy', { teamId, vaultId: vault.id, name: 'Ops again' })
  expect(await hosts(ada)).toEqual(['Ops again: web, undefined'])
  const [copy] = await ada.container.app.entities.list('host', copyId)
  // The new vault has an id of its own, so the host must point to a group in it and not to the one
  // in the deleted vault.
  expect(await ada.container.app.entities.get(copy!.parentGroupId!)).toMatchObject({ name: 'racks', vaultId: copyId })
})

test('after a transfer, the new owner upgrades the team, and resolves what others have signed', async () => {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([personAt(server, 'ada'), personAt(server, 'ben')])
  const { id: teamId } = await ada.invoke('teams.create', { name: 'Ops' })
  await joinTeam(ada, teamId, ben)
  await ada.invoke('teams.confirmMember', { teamId, userId: ben.userId })
  await ben.invoke('sync.now')
  await ben.invoke('teams.acceptTeam', { teamId })
  const view = async (person: Person) => {
    await person.invoke('sync.now')
    return (await person.invoke('teams.trust'))[0]!
  }
  // Verifies one person on the device of another, in whichever direction is needed: ada checks ben
  // before the transfer, and ben checks ada before he makes her an admin.
  const compare = async (person: Person, { userId }: Person) => {
    const { fingerprint } = (await view(person)).members.find((member) => member.userId === userId)!
    await person.invoke('teams.verifyMember', { userId, fingerprint: fingerprint! })
  }
  // There is nothing to accept before ada has made her offer, so the same call that works below is
  // refused here.
  const early = ben.invoke('teams.transfer.accept', { teamId })
  await expect(early).rejects.toMatchObject({ code: 'TEAM_STATEMENT_INVALID' })
  await compare(ada, ben)
  await ada.invoke('teams.transfer', { teamId, toUserId: ben.userId })
  expect(await ben.invoke('teams.transfer.accept', { teamId })).toMatchObject({ ownerId: ben.userId })
  for (const person of [ben, ada]) expect(await view(person)).toMatchObject({ state: 'trusted', ownerId: ben.userId })

  // Ada never upgraded this team, so the preflight shows that the new owner can do it, with no
  // lost versions to decide about.
  expect(await ben.invoke('teams.upgrade.preflight', { teamId })).toMatchObject({ withinCap: true, lostVersions: [] })
  await ben.invoke('teams.upgrade', { teamId, closeLost: false, policy: [] })
  await compare(ben, ada)
  await ben.invoke('teams.setRole', { teamId, userId: ada.userId, role: 'admin' })
  // False, as nobody but the owner has signed anything since the upgrade. Once ada has set a
  // policy as an admin, the same call returns true.
  expect(await ben.invoke('teams.checkpoint', { teamId })).toBe(false)
  await ada.invoke('teams.policy.set', { teamId, key: 'lock.maxMinutes', value: 10 })
  expect(await ben.invoke('teams.checkpoint', { teamId })).toBe(true)
  await ben.invoke('teams.supersede', { teamId })
  // Ada's device has to follow ben into the same epoch, and her policy has to be carried over into
  // it.
  const epoch = (await view(ben)).epoch
  expect(await view(ada)).toMatchObject({ epoch, policy: [{ key: 'lock.maxMinutes' }] })
})

test('an owner who offers the team and leaves no longer has it, even if the answer to the offer was lost', async () => {
  const { proxy, ada, ben, teamId } = await upgradedTeam()
  // Calls forward before it drops the answer. So the server has the offer, while ada's app sees a
  // network error and can't know whether it arrived.
  proxy.on('teams.transfer', async (_, forward) => {
    await forward()
    return undefined
  })
  const offer = ada.invoke('teams.transfer', { teamId, toUserId: ben.userId, leaveAfterTransfer: true })
  await expect(offer).rejects.toMatchObject({ code: 'NETWORK' })
  await ben.invoke('sync.now')
  await ben.invoke('teams.transfer.accept', { teamId })
  await ada.invoke('sync.now')
  // The wish to leave was part of the offer, and must be carried out once ben accepts, despite the
  // lost answer.
  expect(await ada.invoke('teams.trust')).toEqual([])
  expect((await ada.invoke('vaults.list')).filter(({ kind }) => kind === 'team')).toEqual([])
})

test('a new member of a vault gets its newest key, even from a device that does not know it yet', async () => {
  const { proxy, ada, ben, vault } = await upgradedTeam()
  // Without an answer to ws.ticket, ada's devices are not told of changes as they happen. Her desk
  // therefore still has the old key when it gives ben his access.
  proxy.on('ws.ticket', async () => undefined)
  const other = await computer('desk of ada').start()
  await other.invoke('account.login', credentials(proxy.url, 'ada'))
  await other.invoke('teams.acceptVault', { vaultId: vault.id })
  const give = (person: TestContainer, permission: 'edit' | null) =>
    person.invoke('teams.setVaultMember', { vaultId: vault.id, userId: ben.userId, permission })
  // A permission of null takes the access away. Ben is thus without the vault during the rotation
  // and does not get the new key from it.
  await give(ada, null)
  await ada.invoke('teams.rotate', { vaultId: vault.id })
  await save(ada, vault.id, 'new')
  await ada.invoke('sync.now')
  // The desk has not synced since the rotation. If it gave ben the key that it knows, he could not
  // read the host saved under the new one.
  await give(other, 'edit')
  await ben.invoke('sync.now')
  expect(await hosts(ben)).toEqual(['Ops: new, undefined'])
})
