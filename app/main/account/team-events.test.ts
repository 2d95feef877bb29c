/*
 * Runs account and team events end to end against a test account server, with each device started
 * as an application container and its calls invoked by route name. A shared fixture builds one
 * team of an owner and a member with one host, and the tests then change an account, a role, a
 * policy or an access and compare what each device can read. Devices sign in through a proxy, so a
 * test can watch a request, or drop its answer, by route. Nothing reaches another device until it
 * syncs, so the order of the sync calls is part of each scenario, and polling is used where a
 * device reacts in its own time.
 */
import { URI } from 'otpauth'
import { expect, onTestFinished, test } from 'vitest'
import { newId } from '#core-model/ids'
import { KEPT_VAULTS } from '#sync/items/kept-vaults'
import { computer, credentials, hosts, PASSWORD, personOn } from '../../../test/main/accounts.ts'
import { eventually, hostRecords, openRequest } from '../../../test/core/sessions.ts'
import type { TestContainer } from '../../../test/main/container.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { startAccountServer } from '../../../test/servers/account-server.ts'
import { startEcho } from '../../../test/servers/echo.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'
import { amend } from '../../../test/servers/signed-team.ts'
import { startSshServer } from '../../../test/servers/sshd.ts'

// What happens to a person, a device or a membership has to reach four places: the signed list, the server's rows, the
// sealed keys, and the memory of each device. Each test is such an event, and looks at all that it changes.

const RESET = { confirm: 'DELETE' } as const

/** Ada's team with one host in its vault, which ben can edit. */
async function teamOfTwo({ isUpgraded = true } = {}) {
  // Devices get the address of the proxy, not of the server, so that a handler set with proxy.on
  // later in a test sees their requests. The server is returned as well, for calls that go around
  // the proxy.
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  // Starts a device and signs it in. The same name with a new device name gives a second device of
  // one person, which starts without any local data and so shows what can be rebuilt from the
  // server alone.
  const sit = async (device: string, name: string, route: 'account.signup' | 'account.login' = 'account.login') => {
    const main = await computer(device).start()
    const { user } = await main.invoke(route, { ...credentials(proxy.url, name), name })
    return { ...main, name, userId: user!.id }
  }
  // The elements of the array are awaited one after the other, so ada's account exists before
  // ben's sign-up begins.
  const [ada, ben] = [await sit('ada', 'ada', 'account.signup'), await sit('ben', 'ben', 'account.signup')]
  const { id: teamId } = await ada.invoke('teams.create', { name: 'Ops' })
  // Creating the team also leaves a vault with the team's name, which is why it can be looked up
  // as Ops right away.
  const vault = (await ada.invoke('vaults.list')).find(({ name }) => name === 'Ops')!
  const save = (person: TestContainer, label: string) =>
    person.container.app.entities.save(hostIn(vault, { label, config: { password: 'secret' } }))
  // The address is that of ben, but the token is accepted by whichever device is passed in. A test
  // whose first device can no longer be used passes another one of his.
  const invite = async (person: TestContainer = ben) => {
    const { token } = await ada.invoke('teams.invite', { teamId, email: 'ben@example.com' })
    await person.invoke('teams.accept', { token })
  }
  // Sets ben's permission on the one vault, and null takes it away. This changes only the vault,
  // while his membership of the team stays.
  const give = (permission: 'edit' | 'view' | null) =>
    ada.invoke('teams.setVaultMember', { vaultId: vault.id, userId: ben.userId, permission })
  // The host is saved before ben joins, so a test in which he reads it also shows that he was
  // given the key to earlier content.
  await save(ada, 'web')
  await invite()
  await give('edit')
  // Upgrading comes after the membership and the permission exist, so the tests cover a team that
  // is converted with people in it, not one that starts out upgraded.
  if (isUpgraded) await ada.invoke('teams.upgrade', { teamId, authz: 2, closeLost: false, policy: [] })
  // Both sync before ben accepts the team, and the errors are not checked here, because his device
  // has not accepted anything yet.
  for (const person of [ada, ben]) await person.invoke('sync.now')
  await ben.invoke('teams.acceptTeam', { teamId })
  // Gives the team as this one device sees it, or undefined if the device does not list it. Two
  // people can get different answers until both have synced.
  const view = async (person: TestContainer) =>
    (await person.invoke('teams.trust')).find((team) => team.teamId === teamId)
  /** What somebody reads who has compared the number that this team shows for a member. */
  const verify = async (userId: string) => {
    // The fingerprint is taken from ada's own view and handed straight back, so this confirms
    // whatever key her device shows at that moment. It has to be called before a step that relies
    // on a compared key, such as making ben an admin or offering him the team.
    const member = (await view(ada))!.members.find((row) => row.userId === userId)!
    await ada.invoke('teams.verifyMember', { userId, fingerprint: member.fingerprint! })
  }
  return { server, proxy, ada, ben, teamId, vault, sit, save, invite, give, view, verify }
}

/**
 * Syncs the devices strictly in the order given and fails on any reported error. The order carries
 * data: with (laptop, ada), what the laptop sends is there when ada fetches. A test that expects
 * an error, or does not care about one yet, calls sync.now itself instead.
 */
const syncAll = async (...people: TestContainer[]) => {
  for (const person of people) expect(await person.invoke('sync.now')).toMatchObject({ errors: [] })
}

// First the owner resets and then the member, and after each reset a host is added. The fresh
// device must read hosts from before and after the reset, which shows that the old content was
// carried over and that the new keys work.
test.each([true, false])(
  'a reset leaves the team as it was, for its owner and for members (upgraded: %s)',
  async (isUpgraded) => {
    const { ada, ben, teamId, vault, sit, save, view } = await teamOfTwo({ isUpgraded })
    await ada.invoke('account.reset', RESET)
    await save(ada, 'new')
    await syncAll(ada)
    // The device that did the reset could still hold everything in memory, so the check is made on
    // a second one that has only what the server returns.
    const other = await sit('desk of ada', 'ada')
    await other.invoke('teams.acceptVault', { vaultId: vault.id })
    await syncAll(other)
    expect(await hosts(other)).toEqual(['Ops: new, secret', 'Ops: web, secret'])

    // No check for errors here, because ben's device still has the owner's earlier key on record
    // and has to be told to accept the new one first.
    await ben.invoke('sync.now')
    const { keyChange } = (await view(ben))!
    await ben.invoke('teams.acceptOwnerKey', { teamId, fingerprint: keyChange!.fingerprint })
    await ben.invoke('account.reset', RESET)
    await save(ben, 'of ben')
    await syncAll(ben)
    const laptop = await sit('laptop of ben', 'ben')
    await laptop.invoke('sync.now')
    await laptop.invoke('teams.acceptTeam', { teamId })
    // The laptop goes first, then ada, so that by the end she has fetched the host that ben saved
    // after his own reset.
    await syncAll(laptop, ada)
    const all = ['Ops: new, secret', 'Ops: of ben, secret', 'Ops: web, secret']
    expect(await hosts(laptop)).toEqual(all)
    expect(await hosts(ada)).toEqual(all)
  },
)

test('a member who was away, and one whose account was reset meanwhile, follow what each other signed before', async () => {
  const { ada, ben, teamId, vault, verify, view, sit } = await teamOfTwo()
  // Ada confirms ben's key before she makes him an admin, since what he signs in that role is
  // followed by others later in the test.
  await verify(ben.userId)
  await ada.invoke('teams.setRole', { teamId, userId: ben.userId, role: 'admin' })
  await ben.invoke('sync.now')
  const away = await sit('laptop of ben', 'ben')
  await away.invoke('teams.acceptTeam', { teamId })
  await syncAll(away)
  // From here on ada's first device takes no part. Everything she does next happens on a device
  // that never saw ben's earlier key.
  await ada.container.close()

  // While the owner's application is closed, the admin signs something and resets the account.
  await ben.invoke('account.stepUp', { password: PASSWORD })
  await ben.invoke('teams.createVault', { teamId, name: 'Labs' })
  await ben.invoke('account.reset', RESET)
  const again = await sit('ada', 'ada')
  await again.invoke('teams.acceptVault', { vaultId: vault.id })
  const members = (await view(again))!.members
  const { keyChanged } = members.find(({ userId }) => userId === ben.userId)!
  // The new device is shown ben's key change as well, and accepting it names the exact
  // fingerprint. An acceptance is thus bound to one key and not to whatever key he may have next.
  await again.invoke('teams.acceptMemberKey', { teamId, userId: ben.userId, fingerprint: keyChanged!.fingerprint })
  await again.invoke('account.reset', RESET)
  // The rename is signed between two resets, with a key that is itself replaced by the next line.
  // Ben can see the name Operations only if his device follows the chain through that middle key.
  await again.invoke('teams.update', { teamId, name: 'Operations' })
  await again.invoke('account.reset', RESET)
  // However often the account was reset, a single number is compared: the one that its owner can read out.
  await ben.invoke('sync.now')
  // One key change is shown for two resets, and its safety number equals the one that ada's
  // account reports now. Ben therefore accepts once, and the problem and the key change are both
  // null afterwards.
  const { keyChange } = (await view(ben))!
  const { safetyNumber } = await again.invoke('account.safetyNumber')
  expect(keyChange).toMatchObject({ userId: ada.userId, safetyNumber })
  await ben.invoke('teams.acceptOwnerKey', { teamId, fingerprint: keyChange!.fingerprint })
  expect(await view(ben)).toMatchObject({ name: 'Operations', problem: null, keyChange: null })
})

test.each(['running', 'closed'])(
  'a stolen laptop, %s when the password is changed, loses the team once it is removed',
  async (state) => {
    const { ben, teamId } = await teamOfTwo()
    // The computer is kept apart from the running application, so that it can quit and start again
    // with the same stored data.
    const laptop = computer('stolen')
    const stolen = await laptop.start()
    await stolen.invoke('account.login', credentials((await ben.invoke('account.status')).serverUrl!, 'ben'))
    await stolen.invoke('teams.acceptTeam', { teamId })
    await syncAll(stolen)
    expect(await hosts(stolen)).toEqual(['Ops: web, secret'])
    await ben.invoke('account.changePassword', { oldPassword: PASSWORD, newPassword: 'battery staple' })
    // Waiting for this state makes sure that the laptop has noticed the new password before it is
    // closed or revoked. Without it, the two cases could run in a different order from one run to
    // the next.
    await stolen.until('sync.state', ({ error }) => error === 'PASSWORD_CHANGED')
    if (state === 'closed') await laptop.quit()
    const { id: deviceId } = (await ben.invoke('account.devices')).find(({ name }) => name === 'stolen')!
    await ben.invoke('account.revokeDevice', { deviceId })

    // A closed laptop learns of its removal only after it starts again, while the running one is
    // told in place. Both have to end in the same state.
    const again = state === 'closed' ? await laptop.start() : stolen
    // Whether the unlock itself succeeds is left open, since the revocation may arrive first. What
    // counts is that even the right new password does not bring the hosts back.
    if (state === 'running') await again.invoke('account.unlock', { password: 'battery staple' }).catch(() => {})
    await again.until('sync.state', ({ error }) => error === 'DEVICE_REVOKED')
    expect(await hosts(again)).toEqual([])
  },
)

// Both events must empty the hosts and rules of the member. They differ in what follows: a removal
// ends the test early, while a deleted team stays listed as gone until the person forgets it.
test.each(['removed', 'the team deleted'])(
  'when a member is %s, its hosts and rules end, and a copy can still be saved',
  async (event) => {
    const { ada, ben, teamId, vault } = await teamOfTwo()
    await ada.invoke('teams.policy.set', { teamId, key: 'localShell.allowed', value: false })
    await syncAll(ben)
    // Collects the rules of all teams into one list, so an empty list means that no team restricts
    // this device any more.
    const rules = async () => (await ben.invoke('policy.device')).teams.flatMap(({ items }) => items)
    expect(await rules()).toMatchObject([{ key: 'localShell.allowed' }])

    if (event === 'removed') await ada.invoke('teams.removeMember', { teamId, userId: ben.userId, mode: 'convert' })
    else await ada.invoke('teams.delete', { teamId, name: 'Ops' })
    await ben.invoke('sync.now')
    await expect.poll(async () => [await hosts(ben), await rules()]).toEqual([[], []])

    // Whoever reads the removal in the signed list has nothing left. Otherwise, the person decides about the copy.
    if (event === 'removed') return
    const [gone] = await ben.invoke('teams.trust')
    expect(gone).toMatchObject({ gone: true, savableVaults: [vault.id] })
    const { exporter } = ben.container.app
    // The backup is made before the team is forgotten, because the vault is still on the device at
    // this point. After teams.forget the file is the only source for the copy.
    const file = await exporter.backup(PASSWORD, { vaultIds: [vault.id] })
    await ben.invoke('teams.forget', { teamId })
    expect(await ben.invoke('teams.trust')).toEqual([])
    // The preview reports the vault as not here, with one host to add and nothing refused.
    // Restoring then places that host, with its password, in the personal vault, since the team it
    // came from is gone.
    const { previewId, vaults, refused } = await exporter.previewBackup(file, PASSWORD)
    expect([vaults, refused]).toMatchObject([[{ id: vault.id, isHere: false, add: { hosts: 1 } }], 0])
    await exporter.restore(previewId, { vaultIds: [vault.id], extras: [] })
    expect(await hosts(ben)).toEqual(['Personal: web, secret'])
  },
)

// Opens a terminal, a file session and a port forward to one host, then ends the access in two
// ways. Each of the three must be closed by the application itself, without ben doing anything.
test.each(['removed from the team', 'removed from the vault'])(
  'who is %s keeps no terminal, files or forward open on its hosts',
  async (event) => {
    const { ada, ben, teamId, vault, give } = await teamOfTwo()
    const [server, echo] = await Promise.all([startSshServer(), startEcho()])
    // Registered as soon as both servers run, so they are stopped even if a later check fails.
    onTestFinished(() => (echo.stop(), server.stop()))
    const { key, host } = hostRecords(server, vault)
    for (const record of [key, host]) await ada.container.app.entities.save(record)
    await syncAll(ada, ben)
    const rule = await echo.ruleVia(host, 'local')
    await ben.invoke('entities.save', { entity: rule })

    // Not awaited yet, because opening waits for an answer to the question about the unknown host
    // key. Awaiting here would block the test before it could give that answer.
    const opened = ben.invoke('session.open', openRequest({ hostId: host.id }))
    const { promptId } = await ben.until('prompt.request', ({ kind }) => kind === 'hostkey-new')
    await ben.send('prompt.respond', { promptId, kind: 'hostkey-new', response: { accept: true } })
    const { sessionId } = await opened
    await ben.until('session.state', ({ state }) => state === 'ready')
    const { sftpId } = await ben.invoke('sftp.open', { hostId: host.id })
    await ben.invoke('fwd.start', { ruleId: rule.id })
    await ben.until('fwd.state', ({ state }) => state === 'active')

    if (event === 'removed from the vault') await give(null)
    else await ada.invoke('teams.removeMember', { teamId, userId: ben.userId, mode: 'convert' })
    const end = await ben.until('session.state', ({ state }) => state === 'error')
    // The state must name the session that was opened and give ACCESS_ENDED as its reason, so that
    // the person does not take it for an ordinary broken connection.
    expect(end).toMatchObject({ sessionId, error: { kind: 'ACCESS_ENDED' } })
    const notice = expect.objectContaining({ kind: 'session.disconnected', actions: ['open-session'] })
    await expect.poll(async () => (await ben.invoke('notifications.list')).items).toContainEqual(notice)
    await ben.until('sftp.state', (lost) => lost.sftpId === sftpId)
    // The states above are what the application says about itself. This looks from the other side
    // and waits until the SSH server has no child process left for a connection.
    await eventually(() => server.children().length === 0)
    // Its connection may be gone before it is stopped, which it reports first.
    await expect.poll(() => ben.heard('fwd.state').at(-1)).toMatchObject({ state: 'stopped' })
    // Reconnecting must not be a way back in: the host can no longer be found for ben, although
    // the session id is one that he held.
    await expect(ben.invoke('session.reconnect', { sessionId })).rejects.toMatchObject({ code: 'NOT_FOUND' })
  },
)

test('leaving, joining and deleting a team succeed when they are repeated because the answer was lost', async () => {
  const { proxy, ada, ben, teamId } = await teamOfTwo()
  // Runs a request twice. The first time the server carries it out but the answer is dropped, so
  // the caller sees NETWORK. The second time nothing is disturbed, and the result of that run is
  // returned.
  const repeat = async <Result>(
    route: 'teams.members.remove' | 'invites.accept' | 'teams.delete',
    run: () => Promise<Result>,
  ) => {
    // Does nothing until the handler below has run, so calling it is harmless if the request never
    // got that far.
    let reconnect = () => {}
    const restore = proxy.on(route, async (_, forward) => {
      await forward()
      // The list of teams is cut off only after the request was forwarded. Otherwise the device
      // could learn from that list that the change had gone through, and would not report a
      // failure. Returning undefined is what drops an answer.
      reconnect = proxy.on('teams.list', async () => undefined)
      return undefined
    })
    await expect(run()).rejects.toMatchObject({ code: 'NETWORK' })
    // Both handlers are removed before the repetition, which has to meet a normal connection.
    restore()
    reconnect()
    return run()
  }
  const leave = { teamId, userId: ben.userId, mode: 'convert' } as const
  await repeat('teams.members.remove', () => ben.invoke('teams.removeMember', leave))
  const { token } = await ada.invoke('teams.invite', { teamId, email: 'ben@example.com' })
  // The repeated acceptance returns the team as if it were the first. Once it has succeeded, the
  // next use of the same token is refused, so tolerating a repetition does not keep the invitation
  // open.
  expect(await repeat('invites.accept', () => ben.invoke('teams.accept', { token }))).toMatchObject({ id: teamId })
  await expect(ben.invoke('teams.accept', { token })).rejects.toMatchObject({ code: 'NOT_FOUND' })
  await repeat('teams.delete', () => ada.invoke('teams.delete', { teamId, name: 'Ops' }))
  expect(await ada.invoke('teams.trust')).toEqual([])
})

test('a deleted team whose policy keeps its data within the team offers no copy', async () => {
  const { ada, ben, teamId } = await teamOfTwo()
  await ada.invoke('teams.policy.set', { teamId, key: 'items.copyOut', value: 'sameTeamOnly' })
  // Ben syncs while the team still exists, so that his device can learn the policy before the
  // deletion. Compare the test of a deleted team without this policy, where the same list names
  // the vault as savable.
  await syncAll(ben)
  await ada.invoke('teams.delete', { teamId, name: 'Ops' })
  await ben.invoke('sync.now')
  expect(await ben.invoke('teams.trust')).toMatchObject([{ gone: true, savableVaults: [] }])
})

test("a member's device notices that the team lists another key in their place", async () => {
  const { server, ada, ben, teamId, view } = await teamOfTwo()
  const owner = await personOn(ada, server.url)
  // Rewrites the team's list in the owner's name with another fingerprint for ben. The callback
  // changes the member in place, and void drops the value of Object.assign so that nothing is
  // returned.
  const list = (fp: string) =>
    amend(
      owner,
      teamId,
      ({ members }) =>
        void Object.assign(
          members.find(({ userId }) => userId === ben.userId)!,
          { fp },
        ),
    )
  // Read before the change, because it is needed to put the true value back later.
  const { fingerprint } = (await view(ada))!.members.find(({ userId }) => userId === ben.userId)!
  // A string of 64 equal characters stands in for a key that ben does not have. His device
  // compares the list with its own key, so it blocks the team although the list is signed by the
  // owner.
  await list('a'.repeat(64))
  expect(await ben.invoke('sync.now')).toMatchObject({ errors: ['TEAM_OWN_KEY_REPLACED'] })
  expect(await view(ben)).toMatchObject({ state: 'blocked', problem: { code: 'TEAM_OWN_KEY_REPLACED' } })
  await list(fingerprint!)
  // The block lasts only as long as the list is wrong. With the true fingerprint back, a sync is
  // enough, and ben does not have to accept the team again.
  await syncAll(ben)
  expect(await view(ben)).toMatchObject({ state: 'trusted', problem: null })
})

test('a member who left gets no new key, and returns without the earlier access', async () => {
  const { proxy, ada, ben, teamId, vault, save, invite, give } = await teamOfTwo()
  await ben.invoke('teams.removeMember', { teamId, userId: ben.userId, mode: 'convert' })
  expect(await hosts(ben)).toEqual([])
  // Records for whom new keys are sealed, as seen in the request itself. That is stronger than the
  // list of recipients, which only tells what the application intends. The request is still
  // forwarded, so the rotation really happens.
  const sealedFor: string[] = []
  proxy.on('vaults.rotate', (asked, forward) => {
    sealedFor.push(...asked.body.keys.map(({ userId }) => userId))
    return forward()
  })
  const recipients = await ada.invoke('teams.rotationRecipients', { vaultId: vault.id })
  expect(recipients.map(({ userId }) => userId)).toEqual([ada.userId])
  await ada.invoke('teams.rotate', { vaultId: vault.id })
  // Turned into a set because the request may name a person for more than one key.
  expect([...new Set(sealedFor)]).toEqual([ada.userId])

  await save(ada, 'new')
  await invite()
  await syncAll(ada)
  await ben.invoke('sync.now')
  await ben.invoke('teams.acceptTeam', { teamId })
  await syncAll(ben)
  // Being a member again opens nothing by itself. The hosts return only after a new permission, a
  // sync that brings it, and ben's acceptance of the vault.
  expect(await hosts(ben)).toEqual([])
  await give('edit')
  await syncAll(ben)
  await ben.invoke('teams.acceptVault', { vaultId: vault.id })
  await syncAll(ben)
  expect(await hosts(ben)).toEqual(['Ops: new, secret', 'Ops: web, secret'])
})

// The two settings are made in the older form, before the upgrade. The upgrade is given an empty
// policy, so the locked rules that appear afterwards can only come from those settings.
test('what the team required before its policies were turned on still holds, and its owner can end it', async () => {
  const { ada, ben, teamId, view } = await teamOfTwo({ isUpgraded: false })
  await ada.invoke('teams.update', { teamId, require2fa: true, recordSessions: true })
  expect(await ada.invoke('vaults.list')).toContainEqual(expect.objectContaining({ name: 'Ops', recordSessions: true }))
  expect(await ada.invoke('teams.upgrade.preflight', { teamId })).toMatchObject({ require2fa: true })
  await ada.invoke('teams.upgrade', { teamId, authz: 2, closeLost: false, policy: [] })
  // Ben has no second factor, so the requirement already stops his sync. That is why syncAll,
  // which allows no errors, is not used until the rules are removed.
  expect(await ben.invoke('sync.now')).toMatchObject({ errors: ['TEAM_2FA_REQUIRED'] })
  const keys = ['auth.require2fa', 'recording.required']
  // The expected list has one entry for each key, in this order. An array must match in length
  // too, so a third rule would fail the check.
  expect((await view(ada))!.policy).toMatchObject(keys.map((key) => ({ key, value: true, mode: 'locked' })))

  await ada.invoke('account.stepUp', { password: PASSWORD })
  // A null value removes a rule and does not set it to false, so the list of policies is empty
  // afterwards.
  for (const key of keys) await ada.invoke('teams.policy.set', { teamId, key, value: null })
  await syncAll(ben)
  expect((await view(ada))!.policy).toEqual([])
  expect(await ben.invoke('vaults.list')).toContainEqual(
    expect.objectContaining({ name: 'Ops', recordSessions: false }),
  )
})

test.each(['cancelled', 'declined', 'cancelled on another device'])(
  'an offer of ownership that is %s takes back the access that came with it, and no other',
  async (event) => {
    const { ada, ben, teamId, verify, sit } = await teamOfTwo()
    // Ben has no permission on this vault, and only the offer of ownership gives him access. Ops,
    // which he could edit before, is the control: it must still be readable after the offer ends.
    const labs = await ada.invoke('teams.createVault', { teamId, name: 'Labs' })
    await ada.container.app.entities.save(hostIn(labs, { label: 'bench', config: { password: 'secret' } }))
    await syncAll(ada)
    await verify(ben.userId)
    await ada.invoke('teams.transfer', { teamId, toUserId: ben.userId })
    await syncAll(ben)
    await ben.invoke('teams.acceptVault', { vaultId: labs.id })
    await syncAll(ben)
    expect(await hosts(ben)).toEqual(['Labs: bench, secret', 'Ops: web, secret'])

    if (event === 'cancelled') await ada.invoke('teams.transfer.cancel', { teamId })
    else if (event === 'declined') await ben.invoke('teams.transfer.decline', { teamId })
    else {
      // Ada's second device did not make the offer. It has to learn of it by syncing before it can
      // cancel it.
      const other = await sit('desk of ada', 'ada')
      await other.invoke('sync.now')
      await other.invoke('teams.transfer.cancel', { teamId })
    }
    // Ada syncs on both sides of ben: first so that her device acts on the end of the offer, and
    // again to pick up what follows from his sync.
    await syncAll(ada, ben, ada)
    await expect.poll(() => hosts(ben)).toEqual(['Ops: web, secret'])
    // He has read it with a key that he still knows.
    expect(await ada.invoke('vaults.list')).toContainEqual(
      expect.objectContaining({ id: labs.id, rotationRequired: true }),
    )
    expect(await ada.invoke('teams.vaultMembers', { vaultId: labs.id })).toEqual([])
  },
)

test('an account that was deleted and restored gets the keys again with its next access', async () => {
  const { server, ada, ben, teamId, vault, sit, invite, give } = await teamOfTwo()
  await ben.invoke('account.delete', { ...RESET, password: PASSWORD })
  // The check for errors matters here: a member whose account is gone must not disturb the sync of
  // the owner.
  await syncAll(ada)
  await ben.invoke('account.restore', credentials(server.url, 'ben'))
  const again = await sit('desk of ben', 'ben')
  // The restored account can sign in, but it has neither its membership nor its hosts back. Both
  // must be given again in the steps below.
  expect(await hosts(again)).toEqual([])
  await invite(again)
  expect(await ada.invoke('teams.vaultMembers', { vaultId: vault.id })).toEqual([])
  await give('edit')
  const [member] = await ada.invoke('teams.vaultMembers', { vaultId: vault.id })
  // The permission alone would not be enough to read anything. That lacksKey is absent shows that
  // the vault key was handed over along with it.
  expect(member).not.toHaveProperty('lacksKey')
  await again.invoke('sync.now')
  await again.invoke('teams.acceptTeam', { teamId })
  await syncAll(again)
  expect(await hosts(again)).toEqual(['Ops: web, secret'])
})

test('a recovered account keeps its teams, and nobody is asked about a new key', async () => {
  const { server, ada, ben, teamId, view } = await teamOfTwo()
  const { printable: recoveryKey } = await ben.invoke('recovery.create', { password: PASSWORD })
  const other = await computer('new laptop').start()
  // Only the address and the server are taken, not the password, because the recovery key has to
  // be sufficient on a device that has never been used.
  const { serverUrl, email } = credentials(server.url, 'ben')
  await other.invoke('recovery.recover', { serverUrl, email, recoveryKey, newPassword: 'battery staple' })
  await other.invoke('sync.now')
  await other.invoke('teams.acceptTeam', { teamId })
  await syncAll(other, ada)
  expect(await hosts(other)).toEqual(['Ops: web, secret'])
  // In contrast to a reset, recovery keeps the person's key, so the owner sees no member with a
  // changed one.
  expect((await view(ada))!.members.filter(({ keyChanged }) => keyChanged)).toEqual([])
})

test('the hosts disappear when an access ends, and a member who is no longer an admin signs nothing', async () => {
  const { ada, ben, teamId, vault, verify } = await teamOfTwo()
  await verify(ben.userId)
  await ada.invoke('teams.setRole', { teamId, userId: ben.userId, role: 'admin' })
  await ben.invoke('sync.now')
  await ben.invoke('account.stepUp', { password: PASSWORD })
  await ben.invoke('teams.createVault', { teamId, name: 'Labs' })
  await ada.invoke('teams.setRole', { teamId, userId: ben.userId, role: 'member' })
  // Ben has not synced since his role was lowered, so his own device may still take him for an
  // admin. The call must fail all the same.
  await expect(ben.invoke('teams.createVault', { teamId, name: 'More' })).rejects.toMatchObject({ code: 'FORBIDDEN' })

  // What is told is what has changed since the last check, and this one would come too soon.
  const { hub } = ben.container.notifications
  // These two calls use up the check that is due now and set the state that the next one compares
  // with. Without them the loss of access could go unreported.
  hub.accessEnded()
  await hub.checkAccount()
  // The permission is given again with an end one second away. Ben's device has to drop the hosts
  // by itself when the time is up, as the test does not sync it.
  const expiresAt = Date.now() + 1000
  await ada.invoke('teams.setVaultMember', { vaultId: vault.id, userId: ben.userId, permission: 'edit', expiresAt })
  await expect.poll(() => hosts(ben)).toEqual([])
  const told = async () => (await ben.invoke('notifications.list')).items.map(({ body }) => body)
  await expect.poll(told).toContain('You no longer have access to Ops.')
})

test('a vault that a requirement closes says which, on every device, and is back once it is met', async () => {
  const { ada, ben, teamId, sit } = await teamOfTwo()
  // Keeps only the fields that are compared. The list is undefined, not empty, when no vault is
  // closed, so the checks below use toBeUndefined for an open vault.
  const closed = ({ container }: TestContainer) =>
    container.app.accountLink.syncState.closedVaults?.map(({ name, code, isHidden }) => ({ name, code, isHidden }))
  await ada.invoke('teams.policy.set', { teamId, key: 'lock.required', value: true, mode: 'locked' })
  await ben.invoke('sync.now')
  // The owner is bound by the rule as well. Each person sets a PIN on their own device and gets
  // the hosts back there, without any effect on the other.
  for (const person of [ada, ben]) {
    await expect.poll(() => hosts(person)).toEqual([])
    await expect.poll(() => closed(person)).toEqual([{ name: 'Ops', code: 'TEAM_DEVICE_GATED', isHidden: true }])
    await person.invoke('lock.setPin', { pin: '123456' })
    await expect.poll(() => hosts(person)).toEqual(['Ops: web, secret'])
    await expect.poll(() => closed(person)).toBeUndefined()
  }

  await ada.invoke('account.stepUp', { password: PASSWORD })
  await ada.invoke('teams.policy.set', { teamId, key: 'lock.required', value: null })
  await ada.invoke('teams.policy.set', { teamId, key: 'auth.require2fa', value: true, mode: 'locked' })
  await ben.invoke('sync.now')
  // The same requirement closes the vault on both of ben's devices, but it is hidden only on the
  // new laptop. The device that had the hosts open before keeps them in view.
  expect(closed(ben)).toEqual([{ name: 'Ops', code: 'TEAM_2FA_REQUIRED', isHidden: false }])
  const laptop = await sit('laptop of ben', 'ben')
  await laptop.invoke('sync.now')
  await laptop.invoke('teams.acceptTeam', { teamId })
  expect(closed(laptop)).toEqual([{ name: 'Ops', code: 'TEAM_2FA_REQUIRED', isHidden: true }])

  // The laptop has signed in without a code.
  const { otpauthUrl } = await ben.invoke('account.2fa.setup')
  // The one-time code is computed from the setup link, as an authenticator app would do, so it is
  // valid only for a short time and is used at once.
  const code = URI.parse(otpauthUrl).generate()
  const { recoveryCodes } = await ben.invoke('account.2fa.enable', { password: PASSWORD, code })
  await expect.poll(() => closed(ben)).toBeUndefined()
  await laptop.invoke('sync.now')
  // The account now has a second factor, but this session was opened without one. The reason
  // changes from required to unconfirmed, and stepping up with a recovery code settles it.
  expect(closed(laptop)).toEqual([{ name: 'Ops', code: 'TEAM_2FA_UNCONFIRMED', isHidden: true }])
  await laptop.invoke('account.stepUp', { password: PASSWORD, recoveryCode: recoveryCodes[0] })
  await expect.poll(() => hosts(laptop)).toEqual(['Ops: web, secret'])
})

test('a host that the team does not let a member add is refused, and one from before holds nothing else back', async () => {
  const { ada, ben, teamId, vault, save } = await teamOfTwo()
  const [web] = await ben.container.app.entities.list('host', vault.id)
  await ada.invoke('teams.policy.set', { teamId, key: 'hosts.membersMayAdd', value: false, mode: 'locked' })
  await ben.invoke('sync.now')
  const refused = { code: 'TEAM_POLICY_HOSTS' }
  await expect(save(ben, 'new')).rejects.toMatchObject(refused)
  // Duplicating creates a new host too, so it must be refused with the same code as saving one.
  await expect(ben.invoke('entities.duplicate', { id: web!.id })).rejects.toMatchObject(refused)
  await save(ada, 'of the owner')

  // Written straight into the store, which goes around the check that has just refused a save.
  // This gives the state of a host that was added before the rule and not yet sent.
  await ben.container.app.store.putItem(hostIn(vault, { label: 'old' }))
  // Editing an existing host is still allowed. The edit must reach ada although the other host
  // waits: one change stays pending and is named as refused, while the sync is idle and not in
  // error.
  await ben.container.app.entities.save({ ...web!, label: 'edited' })
  await expect
    .poll(() => ben.container.app.accountLink.syncState)
    .toMatchObject({ status: 'idle', pending: 1, refused: [{ ...refused, names: ['old'], count: 1 }] })
  await syncAll(ada)
  expect(await hosts(ada)).toEqual(['Ops: edited, secret', 'Ops: of the owner, secret'])

  await ada.invoke('account.stepUp', { password: PASSWORD })
  await ada.invoke('teams.policy.set', { teamId, key: 'hosts.membersMayAdd', value: null })
  await syncAll(ben, ada)
  // Lifting the rule is enough for the waiting host to be sent, without ben saving it again. It
  // was made without a password, hence undefined.
  expect(await hosts(ada)).toContain('Ops: old, undefined')
  expect(ben.container.app.accountLink.syncState.refused).toBeUndefined()
})

test('two edits of one host are both kept where a member may not add hosts: the shared one there, the own one here', async () => {
  const { ada, ben, teamId, vault } = await teamOfTwo()
  const [web] = await ben.container.app.entities.list('host', vault.id)
  // The state in which ben began to edit. It is passed along with his save, so that his changes
  // can be told from those that ada made in the meantime.
  const opened = (await ben.invoke('entities.get', { id: web!.id }))!
  await ada.invoke('teams.policy.set', { teamId, key: 'hosts.membersMayAdd', value: false, mode: 'locked' })
  await ada.container.app.entities.save({ ...web!, notes: 'of ada' })
  await syncAll(ada, ben)
  // Ben changes the notes and the address, while ada changed only the notes. The address can be
  // merged, so the shared host becomes "of ada, new.example.com", and ben's notes survive in a
  // separate copy.
  const edited = Object.assign({}, opened, { notes: 'of ben', address: 'new.example.com' })
  expect(await ben.invoke('entities.save', { entity: edited, opened })).toMatchObject({ notes: 'of ada' })
  expect(ben.heard('entities.clashed')).toMatchObject([{ name: 'web', other: 'web (conflict)', isOwn: true }])

  const texts = async ({ container }: TestContainer) =>
    (await container.app.entities.list('host', vault.id)).map(({ notes, address }) => `${notes}, ${address}`)
  await ben.invoke('sync.now')
  await syncAll(ada)
  expect(await texts(ada)).toEqual(['of ada, new.example.com'])
  // Compared as sets because the order of the two hosts does not matter. The copy would be a new
  // host, which ben may not add, so it stays on his device and is named as refused.
  expect(new Set(await texts(ben))).toEqual(new Set(['of ada, new.example.com', 'of ben, new.example.com']))
  expect(ben.container.app.accountLink.syncState.refused).toMatchObject([{ names: ['web (conflict)'] }])
})

test('before a log-out, changes of team vaults are sent, or named if that is not possible', async () => {
  const { proxy, ada, ben, save } = await teamOfTwo()
  await save(ben, 'sent')
  expect(await ben.invoke('account.unsent')).toEqual([])
  await syncAll(ada)
  expect(await hosts(ada)).toContain('Ops: sent, secret')
  // From here on pushes get no answer, so the second change cannot be confirmed as sent and is
  // returned by its label. The first call returned an empty list because the change had been
  // delivered.
  proxy.on('sync.push', async () => undefined)
  await save(ben, 'unsent')
  expect(await ben.invoke('account.unsent')).toEqual(['unsent'])
})

// Three hosts of different origin are moved into the team while nothing can be sent, and then the
// conditions change. They must end in the team if it can still hold them on this device, or
// otherwise go back to where they came from.
test.each([
  ['reads only', 'Personal'],
  ['has no access', 'Personal'],
  ['has logged out', 'Personal'],
  ['may not add hosts', 'Ops'],
  ['needs a second factor', 'Ops'],
])('a host is not lost if its move to a team cannot be sent before its owner %s', async (event, place) => {
  const { server, proxy, ada, ben, teamId, vault, sit, give } = await teamOfTwo()
  const { entities, store, vaults } = ben.container.app
  const personal = await vaults.personal()
  const keptFrom = { userId: newId(), serverUrl: server.url, email: 'old@example.com' }
  const kept = { ...personal, id: newId(), kind: 'local' as const, name: 'Before (old@example.com)' }
  await store.upsertVault(kept)
  // Marks the local vault as kept from another account. Hosts from it belong there and not in the
  // current personal vault, which matters when a move is undone.
  await store.meta.set(KEPT_VAULTS, { [kept.id]: keptFrom })
  const moveAll = async (targetVaultId: string) => {
    // The labels of the three test hosts begin with m, so the fixture's host web is left where it
    // is.
    const all = (await entities.listAll('host')).filter(({ label }) => label.startsWith('m'))
    await ben.invoke('entities.move', { ids: all.map(({ id }) => id), targetVaultId })
  }
  // This host is saved in the team, synced, moved to the personal vault and synced again. The
  // server therefore has it in Personal before the connection is cut.
  await entities.save(hostIn(vault, { label: 'mine' }))
  await syncAll(ben)
  await moveAll(personal.id)
  await syncAll(ben)
  const reconnect = proxy.on('sync.push', async () => undefined)
  await entities.save(hostIn(personal, { label: 'my newest' }))
  await store.putItem(hostIn(kept, { label: 'my oldest' }), { fromSync: { revision: 7 } })
  // Back and forth, while nothing arrives.
  for (const targetVaultId of [vault.id, personal.id, vault.id]) {
    await moveAll(targetVaultId)
    await ben.invoke('sync.now')
  }
  if (event === 'reads only') await give('view')
  else if (event === 'has no access') await give(null)
  else if (event === 'has logged out') {
    await ben.invoke('account.logout')
    // As many hosts remain as were moved. They belong to ben and must outlast the log-out, even
    // though they were last placed in a team vault.
    expect(await hosts(ben)).toHaveLength(3)
  } else {
    await ada.invoke('account.stepUp', { password: PASSWORD })
    const key = event === 'may not add hosts' ? 'hosts.membersMayAdd' : 'auth.require2fa'
    // The comparison yields the value that each rule needs: true for auth.require2fa, which
    // demands a second factor, and false for hosts.membersMayAdd, which forbids adding.
    await ada.invoke('teams.policy.set', { teamId, key, value: key === 'auth.require2fa' })
  }
  reconnect()
  if (event === 'has logged out') await ben.invoke('account.login', credentials(proxy.url, 'ben'))
  await ben.invoke('sync.now')
  await ben.invoke('sync.now')
  const mine = (await hosts(ben)).filter((host) => host.includes(': m'))
  const placeOfOldest = place === 'Ops' ? place : kept.name
  expect(mine.toSorted()).toEqual(
    [
      `${place}: mine, undefined`,
      `${place}: my newest, undefined`,
      `${placeOfOldest}: my oldest, undefined`,
    ].toSorted(),
  )
  // Another device sees "mine" in Personal in all five cases, even where ben's own device shows it
  // in Ops, because the move to the team was not accepted by the server.
  const other = await sit('desk of ben', 'ben')
  await other.invoke('sync.now')
  expect(await hosts(other)).toContain('Personal: mine, undefined')
})
