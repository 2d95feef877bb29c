/*
 * Checks team presence from both ends of the connection. The first test puts a fake realtime port
 * under a container and compares exactly what is sent, received and cleared by a lock. The second
 * uses an account server and two people: Ada speaks over a bare live socket, Ben through a whole
 * container, and each must learn of the other. Sessions run against a real SSH server.
 */
import { expect, test } from 'vitest'
import { newId } from '#core-model/ids'
import { NO_POLICIES } from '#core-model/policy/policy-catalogue'
import { decodeUserKeys, readAccount } from '#sync/account/record'
import { createApiClient } from '#sync/client/api-client'
import { acceptVault } from '#sync/team-trust/decisions'
import { computer, credentials } from '../../../test/main/accounts.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { connectLive, signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { createSignedTeam, fingerprintOf, join, share } from '../../../test/servers/signed-team.ts'
import { deviceOf, sync } from '../../../test/servers/synced-device.ts'
import { fakeAccount } from '../../../test/profile/account.ts'
import { containerForTest } from '../../../test/main/container.ts'
import { FakeRealtime } from '../../../test/profile/realtime.ts'
import { eventually, hostRecords, openRequest } from '../../../test/core/sessions.ts'
import { startSshServer } from '../../../test/servers/sshd.ts'

test('presence is sent for sessions on hosts of a team, and not while locked', async ({ onTestFinished }) => {
  const server = await startSshServer()
  onTestFinished(() => server.stop())
  const realtime = new FakeRealtime()
  const account = fakeAccount({
    status: async () => ({ mode: 'account', locked: false }),
    devicePolicies: async () => NO_POLICIES,
    'teams.list': async () => [],
  })
  const main = await containerForTest({
    // Only `account` and `realtime` matter here. The rest does nothing, and `on` returns an
    // unsubscriber that does nothing either.
    createSync: () => ({ account, realtime, start() {}, stop() {}, on: () => () => {} }),
  })
  const { entities, vaults, store, lock } = main.container.app
  const personal = await vaults.personal()
  // Copied from the personal vault and written straight to the store, since no server is there to
  // create a team vault.
  const team = { ...personal, id: newId(), kind: 'team', teamId: newId() } as const
  await store.upsertVault(team)
  const open = async (vault: { id: string }) => {
    const { key, host } = hostRecords(server, vault)
    await entities.save(key)
    const { id: hostId } = await entities.save(host)
    return { hostId, ...(await main.invoke('session.open', openRequest({ hostId }))) }
  }

  // This session stays open to the end. If it were reported, the exact comparison below would
  // fail.
  await open(personal)
  const { hostId, sessionId } = await open(team)
  // The first message must be out before the session is closed, or the host might never be
  // reported as active.
  await eventually(() => realtime.sent.length)
  await main.invoke('session.close', { sessionId })
  await eventually(() => realtime.sent.length > 1)
  expect(realtime.sent).toEqual([
    [team.id, [hostId]],
    [team.id, []],
  ])

  // The fake account lists no teams, so no member matches `mate` and the name is empty.
  realtime.presence.emit({ vaultId: team.id, users: [{ userId: 'mate', entityIds: [hostId] }] })
  const state = { [hostId]: [{ userId: 'mate', name: '' }] }
  expect([main.heard('presence.state'), await main.invoke('presence.get')]).toEqual([[state], state])
  await lock.setPin('246810')
  lock.lockNow()
  await lock.unlock('246810')
  // While locked there is no realtime port, so the last state that the window heard is empty, and
  // nothing of the old one returns with the unlock.
  expect(main.heard('presence.state').at(-1)).toEqual({})
})

test('teammates see who is connected to their hosts, unless that person has turned it off', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const { teamId, vault } = await createSignedTeam(ada)
  const owner = await deviceOf(server.url, ada)
  await sync(owner)
  // The owner's device accepts the vault before it stores a host there, and the sync that follows
  // brings the host to the server.
  await owner.engine.decide((trust) => acceptVault(trust, vault.id))
  const host = hostIn(vault, { label: 'web', address: '127.0.0.1' })
  const hostId = host.id
  await owner.store.putItem(host)
  await sync(owner)

  const main = await computer('laptop').start()
  await main.invoke('account.signup', { ...credentials(server.url, 'ben'), name: 'Ben' })
  const account = (await readAccount(main.container.app.store))!
  // Acts with the token of Ben's container, so that the helpers below can join and share in his
  // name.
  const api = createApiClient({ baseUrl: server.url, getToken: () => account.token, client: 'velmarch-desktop/1.0.0' })
  // Starts as a copy of Ada's record; everything that identifies Ben is replaced.
  const ben = { ...ada, userId: account.userId, email: account.email, userKeys: decodeUserKeys(account.userKeys), api }
  await join(ada, teamId, ben)
  await share(ada, teamId, vault, { person: ben, permission: 'view' })
  await main.invoke('sync.now')
  // The first sync tells Ben's container of the team, which he then accepts by the owner's
  // fingerprint. The host is polled for, as it may arrive later.
  await main.invoke('teams.acceptTeam', { teamId, shown: { ownerId: ada.userId, fingerprint: fingerprintOf(ada) } })
  await expect.poll(() => main.container.app.entities.get(hostId)).toBeDefined()

  const socket = await connectLive(server, ada)
  socket.say({ type: 'presence', vaultId: vault.id, entityIds: [hostId] })
  const present = { [hostId]: [{ userId: ada.userId, name: 'ada' }] }
  await expect.poll(() => main.invoke('presence.get')).toEqual(present)
  const { lock } = main.container.app
  await lock.setPin('246810')
  lock.lockNow()
  await lock.unlock('246810')
  // The socket says nothing more after the lock, so the state must come back without a new message
  // from Ada.
  await expect.poll(() => main.invoke('presence.get')).toEqual(present)
  const seen = () => socket.heard.findLast(({ type }) => type === 'presence')?.['users']
  // `toEqual` also compares the order, and the ids differ with each run, so the expected list is
  // sorted by user id.
  const both = [ada.userId, ben.userId].toSorted().map((userId) => ({ userId, entityIds: [hostId] }))
  await main.invoke('session.open', openRequest({ hostId }))
  await expect.poll(seen).toEqual(both)
  await main.invoke('settings.set', { patch: { 'team.sharePresence': false } })
  // Ben's session is still open. Only the setting removes him, and Ada stays listed.
  await expect.poll(seen).toEqual(both.filter(({ userId }) => userId === ada.userId))
})
