/*
 * Follows an owner's repair from a refused statement to a chain that the devices of both the owner
 * and an admin accept.
 */
import { expect, test } from 'vitest'
import { signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { amend, commitmentOf, createSignedTeam, join, newVault } from '../../../test/servers/signed-team.ts'
import { trustOf } from '../../../test/servers/trusting-device.ts'
import { draftVault } from './drafts.ts'
import { supersede } from './supersede.ts'

test('a vault that returns with other keys than before its deletion is deleted again by the repair', async () => {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId } = await createSignedTeam(ada)
  await join(ada, teamId, ben, 'admin')
  const device = await trustOf(server.url, ada)
  await device.read()
  const { vault, body } = await newVault(ben, 'Databases', [ada])
  // Shares only the id with the vault that ben creates. The commitment comes from another key, so
  // his vault looks like the deleted one returning with different keys.
  const before = { id: vault.id, keys: [new Uint8Array(32)] }
  // Only this device still knows about the deletion.
  const seen = { vaultId: vault.id, keyVersion: 1, legacyThrough: 0, keyCommits: [commitmentOf(before, 1)] }
  await device.get().update(teamId, () => ({ seenDeleted: [seen] }))
  await ben.api['vaults.create']({ body: { ...body, teamId } })
  // This `amend` is the helper of the test servers, not the one in `signing.ts`. It signs as ben,
  // without the deletion noted on ada's device.
  await amend(ben, teamId, (draft) => draftVault(draft, vault.id, new Map([[1, vault.keys[0]!]]), false))
  await device.read()
  // The refusal is kept in the record, where the test can see whose statement it was.
  const { refused } = device.get().record(teamId)
  expect(refused).toMatchObject({ signerId: ben.userId, code: 'TEAM_STATEMENT_INVALID' })

  await supersede(device.get(), teamId)
  const { vaults, deletedVaults } = device.get().headV3(teamId)!.statement
  expect(vaults).toHaveLength(1)
  expect(deletedVaults).toMatchObject([{ vaultId: vault.id, signedBy: ada.userId }])
  // Ada signed the deletion, but the kept copy names ben.
  expect(device.get().record(teamId).deletedCopies).toMatchObject([{ vaultId: vault.id, deletedBy: ben.userId }])
  const member = await trustOf(server.url, ben)
  expect(await member.read()).toEqual([])
  // Equal hashes show that ben's device took the repair itself as its head.
  expect(member.get().heads.get(teamId)?.hash).toBe(device.get().heads.get(teamId)?.hash)
})
