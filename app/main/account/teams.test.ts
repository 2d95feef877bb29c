/*
 * Runs one team's story end to end against a real account server: an owner shares a vault with a
 * second person and locks two policies, and that person's computer then syncs. It pins down the
 * order in which access opens. Syncing alone leaves the team pending, accepting needs the owner's
 * true fingerprint, and hosts appear once the required PIN exists. After that, the policy also
 * guards the PIN itself.
 */
import { expect, test } from 'vitest'
import { acceptVault } from '#sync/team-trust/decisions'
import { computer, credentials, hosts, personOn } from '../../../test/main/accounts.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { amend, createSignedTeam, fingerprintOf, join, share } from '../../../test/servers/signed-team.ts'
import { deviceOf, sync } from '../../../test/servers/synced-device.ts'

test('after accepting a team, its hosts are available and its policy applies', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const { teamId, vault } = await createSignedTeam(ada)
  const owner = await deviceOf(server.url, ada)
  await sync(owner)
  // The owner's own device has to accept the vault before the host is put into it, and the second
  // sync then uploads that host for Ben to receive.
  await owner.engine.decide((trust) => acceptVault(trust, vault.id))
  await owner.store.putItem(hostIn(vault, { label: 'web', config: { password: 'secret' } }))
  await sync(owner)

  const main = await computer('laptop').start()
  await main.invoke('account.signup', { ...credentials(server.url, 'ben'), name: 'Ben' })
  const ben = await personOn(main, server.url)
  await join(ada, teamId, ben)
  await share(ada, teamId, vault, { person: ben, permission: 'view' })
  await amend(ada, teamId, ({ policy }) => {
    policy.items = [
      { key: 'export.plaintext', value: 'blocked', mode: 'locked' },
      { key: 'lock.required', value: true, mode: 'locked' },
    ]
  })

  await main.invoke('sync.now')
  expect(await main.invoke('teams.trust')).toMatchObject([{ teamId, state: 'pending', ownerId: ada.userId }])
  const shown = { ownerId: ada.userId, fingerprint: fingerprintOf(ada) }
  // The owner id is right and the fingerprint is not, so the refusal rests on the fingerprint
  // alone.
  const other = main.invoke('teams.acceptTeam', { teamId, shown: { ...shown, fingerprint: 'a'.repeat(64) } })
  await expect(other).rejects.toMatchObject({ code: 'TEAM_OWNER_CHANGED' })
  expect(await hosts(main)).toEqual([])

  await main.invoke('teams.acceptTeam', { teamId, shown })
  expect(await hosts(main)).toEqual([])
  const { lock } = main.container.app
  // Setting a PIN meets `lock.required`. The hosts then arrive without another `sync.now`, so the
  // test polls for them.
  await lock.setPin('123456')
  await expect.poll(() => hosts(main)).toEqual(['Servers: web, secret'])
  await expect(lock.setPin(null, '123456')).rejects.toMatchObject({ code: 'POLICY_LOCKED' })
  expect(await main.invoke('policy.device')).toEqual({
    teams: [
      {
        teamId,
        teamName: 'Ops',
        items: [
          { key: 'export.plaintext', value: 'blocked', mode: 'locked' },
          { key: 'lock.required', value: true, mode: 'locked' },
        ],
      },
    ],
    personalOptIn: [],
  })
})
