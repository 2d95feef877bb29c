import { expect, test } from 'vitest'
import { newId } from '#core-model/ids'
import { NO_POLICIES } from '#core-model/policy/policy-catalogue'
import { fakeAccount } from '../../../test/profile/account.ts'
import { containerForTest } from '../../../test/main/container.ts'
import { FakeRealtime } from '../../../test/profile/realtime.ts'
import { eventually, hostRecords, openRequest } from '../../../test/core/sessions.ts'
import { startSshServer } from '../../../test/servers/sshd.ts'

test('presence follows the sessions on hosts of a team, and the lock', async ({ onTestFinished }) => {
  const server = await startSshServer()
  onTestFinished(() => server.stop())
  const realtime = new FakeRealtime()
  const account = fakeAccount({
    status: async () => ({ mode: 'account', locked: false }),
    devicePolicies: async () => NO_POLICIES,
    'teams.list': async () => [],
  })
  const main = await containerForTest({
    createSync: () => ({ account, realtime, start() {}, stop() {}, on: () => () => {} }),
  })
  const { entities, vaults, store, lock } = main.container.app
  const personal = await vaults.personal()
  const team = { ...personal, id: newId(), kind: 'team', teamId: newId() } as const
  await store.upsertVault(team)
  const open = async (vault: { id: string }) => {
    const { key, host } = hostRecords(server, vault)
    await entities.save(key)
    const { id: hostId } = await entities.save(host)
    return { hostId, ...(await main.invoke('session.open', openRequest({ hostId }))) }
  }

  await open(personal)
  const { hostId, sessionId } = await open(team)
  await eventually(() => realtime.sent.length)
  await main.invoke('session.close', { sessionId })
  await eventually(() => realtime.sent.length > 1)
  expect(realtime.sent).toEqual([
    [team.id, [hostId]],
    [team.id, []],
  ])

  realtime.presence.emit({ vaultId: team.id, users: [{ userId: 'mate', entityIds: [hostId] }] })
  const state = { [hostId]: [{ userId: 'mate', name: '' }] }
  expect([main.heard('presence.state'), await main.invoke('presence.get')]).toEqual([[state], state])
  await lock.setPin('246810')
  lock.lockNow()
  await lock.unlock('246810')
  expect(main.heard('presence.state').at(-1)).toEqual({})
})
