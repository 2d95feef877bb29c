import { expect, onTestFinished, test } from 'vitest'
import { HOUR_MS } from '#core-model/expiry'
import { hostIn } from '../../../test/profile/records.ts'
import { type Person, signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'
import { createSignedTeam, join, share } from '../../../test/servers/signed-team.ts'
import { type DeviceOptions, openDevice, sync } from '../../../test/servers/synced-device.ts'

async function deviceOf(url: string, person: Person, options?: DeviceOptions) {
  const device = await openDevice(url, person, options)
  onTestFinished(() => device.close())
  return device
}

test('a member accepts a team, its hosts come, and at the end of the access they go, offline too', async () => {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben)
  const expiresAt = Date.now() + HOUR_MS
  await share(ada, teamId, vault, { person: ben, permission: 'view', expiresAt })
  const owner = await deviceOf(server.url, ada)
  await sync(owner)
  // This device has not seen who made the vault.
  expect(await owner.engine.teamTrust()).toMatchObject([{ state: 'trusted', pendingVaults: [{ name: 'Servers' }] }])
  await owner.engine.acceptVault(vault.id)
  await owner.store.putItem(hostIn(vault, { label: 'web' }))
  await sync(owner)

  let ahead = 0
  const member = await deviceOf(proxy.url, ben, { clock: () => Date.now() + ahead })
  expect(await member.engine.syncNow()).toMatchObject({ errors: [] })
  expect(await member.store.listItems({ type: 'host' })).toEqual([])
  expect(await member.engine.teamTrust()).toMatchObject([{ teamId, state: 'pending', name: 'Ops', secured: true }])
  await member.engine.acceptTeam(teamId)
  expect((await member.store.listItems({ type: 'host' })).map(({ label }) => label)).toEqual(['web'])
  expect(await member.store.listVaults()).toContainEqual(
    expect.objectContaining({ id: vault.id, permission: 'view', name: 'Servers' }),
  )
  expect(await member.engine.teamTrust()).toMatchObject([{ state: 'trusted', pendingVaults: [] }])

  expect(member.engine.trust.nextEnd()).toBe(expiresAt)
  proxy.on('vaults.list', async () => undefined)
  ahead = HOUR_MS
  member.engine.markVaultsStale()
  expect(await member.engine.syncNow()).toMatchObject({ errors: ['NETWORK'] })
  expect(member.engine.trust.closeEnded()).toEqual([vault.id])
  expect(member.engine.trust.gate(vault.id)).toEqual({ kind: 'closed', code: 'TEAM_VAULT_NOT_SIGNED' })
})
