/*
 * Runs `shareVault` against a test account server, from a device with its own trust state. One
 * test follows the expiry time of an access through changes of the permission, the other follows a
 * member whose keys were replaced after removal. Both put the vault key into the device's session
 * by hand, because they call `shareVault` without `readKeys` and it would otherwise find nothing
 * to seal.
 */
import { expect, test } from 'vitest'
import { ACCESS_END_MAX, HOUR_MS } from '#core-model/expiry'
import { signUp, startAccountServer, withNewKeys } from '../../../test/servers/account-server.ts'
import { amend, createSignedTeam, fingerprintOf, join, keysFor } from '../../../test/servers/signed-team.ts'
import { trustOf } from '../../../test/servers/trusting-device.ts'
import { acceptMemberKey } from '../team-trust/decisions.ts'
import { draftRemoveMembers } from '../team-trust/drafts.ts'
import { viewTeams } from '../team-trust/views.ts'
import { withSignedEnds } from './changes.ts'
import { shareVault } from './sharing.ts'

test("changing a permission keeps the access's expiry time, and never renews an expired access", async () => {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben)
  // Added to the device's clock only, so the test can let an access expire without waiting.
  let ahead = 0
  const device = await trustOf(server.url, ada, () => Date.now() + ahead)
  await device.session.putVaultKey(vault.id, 1, vault.keys[0]!)
  const share = (permission: 'edit' | 'view', expiresAt: number | 'keep') =>
    shareVault(device.get(), vault.id, { userId: ben.userId, permission, expiresAt })
  const onServer = () => ada.api['vaults.members.list']({ params: { id: vault.id } })

  const expiresAt = Date.now() + HOUR_MS
  // Both ends of the range: an end that equals the present moment is already too early, and one
  // millisecond above the maximum is too late.
  await expect(share('view', Date.now())).rejects.toMatchObject({ code: 'VALIDATION' })
  await expect(share('view', ACCESS_END_MAX + 1)).rejects.toMatchObject({ code: 'VALIDATION' })
  await share('view', expiresAt)
  // The permission changes while "keep" has to carry over the end set one call earlier.
  await share('edit', 'keep')
  expect(await onServer()).toMatchObject([{ permission: 'edit', expiresAt }])
  // Simulates a server list that has lost the expiry times. `withSignedEnds` must put them back
  // from what was signed.
  const told = (await onServer()).map((member) => ({ ...member, expiresAt: null }))
  expect(await withSignedEnds(device.get(), vault.id, told)).toMatchObject([{ expiresAt }])

  // The device is now an hour ahead, so its clock has reached `expiresAt`, which was set to an
  // hour after an earlier moment.
  ahead = HOUR_MS
  await expect(share('view', 'keep')).rejects.toThrow('has ended')
  // The rejected call never reached the grant, so the server still lists the previous permission
  // and end.
  expect(await onServer()).toMatchObject([{ permission: 'edit', expiresAt }])
})

test('a returning member needs their previous key, or one that the owner has compared', async () => {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben)
  await amend(ada, teamId, (draft) => draftRemoveMembers(draft, [ben.userId]))
  // A device that has never seen Ben's key accepts the signed one.
  const { get, session, read } = await trustOf(server.url, ada)
  await read()
  await session.putVaultKey(vault.id, 1, vault.keys[0]!)
  // The same account now has other keys than those that the device has accepted, so sharing must
  // stop before anything is sealed for them.
  const anew = withNewKeys(server, ben)
  const give = () => shareVault(get(), vault.id, { userId: ben.userId, permission: 'view', expiresAt: null })
  await expect(give()).rejects.toMatchObject({ code: 'MEMBER_KEY_CHANGED' })
  const [view] = await viewTeams(get())
  const fingerprint = fingerprintOf(anew)
  expect(view!.members[1]).toMatchObject({ userId: ben.userId, confirmed: false, keyChanged: { fingerprint } })
  // Acceptance names the fingerprint that was compared, which ties the decision to this one key.
  // The same call that failed above then succeeds.
  await acceptMemberKey(get(), teamId, ben.userId, fingerprint)
  await give()
  // Opening the envelopes with the new keys shows that they were sealed for those, not for the
  // previous ones.
  expect(await keysFor(anew, vault.id, ada)).toEqual(vault.keys)
})
