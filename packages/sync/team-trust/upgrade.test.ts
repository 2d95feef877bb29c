/*
 * Runs the move from unsigned teams to signed statements, and from version 2 to version 3, against
 * a test account server. `unsignedTeam` prepares a team of three whose owner's device talks to the
 * server through a proxy, so that a test can replace or lose single responses. The tests then
 * follow the chain of statements by its epochs: the first signature, later changes, the upgrade,
 * and what a second device of the same account reads. Two of them shift the device's clock to
 * check how statements are dated.
 */
import { expect, test } from 'vitest'
import { DAY_MS, HOUR_MS } from '#core-model/expiry'
import { createVaultKey } from '#crypto/keys'
import { crypto } from '../../../test/profile/profile.ts'
import { signInAgain, signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'
import { commitmentOf, fingerprintOf, newVault } from '../../../test/servers/signed-team.ts'
import { trustOf } from '../../../test/servers/trusting-device.ts'
import { restoreAccess, restoreCandidates } from '../team-flows/restoring.ts'
import { noteCreated } from './notes.ts'
import { amend, ensureSigned } from './signing.ts'
import { upgradePreflight, upgradeTeam } from './upgrade.ts'

/** A team that was used before it had statements. Ben has temporary access to its vault, Eve has none. */
async function unsignedTeam(clock = Date.now) {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const people = await Promise.all(['ada', 'ben', 'eve'].map((name) => signUp(server, name)))
  const [ada, ben, eve] = [people[0]!, people[1]!, people[2]!]
  const device = await trustOf(proxy.url, ada, clock)
  await device.engine.syncNow()
  const { vault, body } = await newVault(ada, 'Servers')
  const { id: teamId } = await ada.api['teams.create']({ body: { name: 'Ops', vault: body } })
  for (const person of [ben, eve]) {
    const { token } = await ada.api['teams.invites.create']({ params: { id: teamId }, body: { email: person.email } })
    await person.api['invites.accept']({ params: { token } })
  }
  // Taken from the real clock, not from `clock`, so Ben's access ends in an hour even where the
  // device's clock is ahead.
  const expiresAt = Date.now() + HOUR_MS
  // The response of an older server, which required no signature.
  const member = { userId: ben.userId, email: ben.email, name: 'Ben', permission: 'edit' as const, expiresAt }
  // The device gets this answer in place of the server's. It names Ben alone, which is why Eve
  // later turns up as a candidate without vaults.
  proxy.on('vaults.members.list', async () => ({ status: 200, body: [member] }))
  await device.session.putVaultKey(vault.id, 1, vault.keys[0]!)
  return { server, proxy, ada, ben, eve, teamId, vault, device, expiresAt }
}

test("an older team's members are left out of its first statement, and their access can be restored", async () => {
  const { ada, ben, eve, teamId, vault, device, expiresAt } = await unsignedTeam()
  // The refresh signs it automatically.
  expect(await device.read()).toEqual([])
  // Epoch 1 holds the owner as its only member, and the vault's access list is empty.
  const first = device.get().heads.get(teamId)!.statement
  expect(first).toMatchObject({ v: 2, epoch: 1, members: [{ userId: ada.userId }], vaults: [{ access: [] }] })

  const candidates = await restoreCandidates(device.get(), teamId)
  const unknown = { verified: 'no', confirmed: false }
  // Sorted by the number of vaults, Ben with one and Eve with none, so that the test does not
  // depend on the order in which candidates are returned.
  expect(candidates.toSorted((a, b) => b.vaults.length - a.vaults.length)).toMatchObject([
    { userId: ben.userId, ...unknown, vaults: [{ vaultId: vault.id, permission: 'edit', expiresAt }] },
    { userId: eve.userId, ...unknown, vaults: [] },
  ])
  // Gives no end of access. The restored entry is nevertheless expected to carry `expiresAt`, so
  // temporary access must not become permanent by being restored.
  const choice = (userId: string, fingerprint: string) => ({
    userId,
    fingerprint,
    vaults: userId === ben.userId ? [{ vaultId: vault.id, permission: 'edit' as const }] : [],
  })
  // Two refusals come first: Ben's id with Eve's fingerprint, which must not sign in a wrong key,
  // and the right fingerprint with no vault to restore. Neither may change the statement, so Ben
  // can still be restored afterwards.
  const forged = restoreAccess(device.get(), teamId, [choice(ben.userId, fingerprintOf(eve))])
  await expect(forged).rejects.toMatchObject({ code: 'MEMBER_KEY_CHANGED' })
  const none = restoreAccess(device.get(), teamId, [{ ...choice(ben.userId, fingerprintOf(ben)), vaults: [] }])
  await expect(none).rejects.toMatchObject({ code: 'VALIDATION' })

  await restoreAccess(device.get(), teamId, [choice(ben.userId, fingerprintOf(ben))])
  const { members, vaults } = device.get().heads.get(teamId)!.statement
  expect(members).toContainEqual({ userId: ben.userId, fp: fingerprintOf(ben), role: 'member' })
  expect(vaults[0]!.access).toEqual([{ userId: ben.userId, permission: 'edit', expiresAt }])
  expect((await restoreCandidates(device.get(), teamId)).map(({ userId }) => userId)).toEqual([eve.userId])
})

test('the owner upgrades a team once, even if the response is lost or another device does the same', async () => {
  const { server, proxy, ada, teamId, vault, device } = await unsignedTeam()
  await device.read()
  // The ring stands for versions 1, 2 and 3 at the indexes 0, 1 and 2. The device is given version
  // 3 besides the first one, but not version 2.
  const newer = { ...vault, keys: [...vault.keys, createVaultKey(crypto), createVaultKey(crypto)] }
  // The second version of the key is missing.
  await device.session.putVaultKey(vault.id, 3, newer.keys[2]!)
  // This is epoch 2. It raises the signed version to 3, so the preflight counts versions 1 to 3
  // and finds 2 missing.
  await amend(device.get(), teamId, ({ vaults }) => void (vaults[0]!.keyVersion = 3))
  expect(await upgradePreflight(device.get(), teamId)).toMatchObject({
    lostVersions: [{ vaultId: vault.id, k: 2 }],
    withinCap: true,
    server: { v3: true },
    authz: [1, 2],
    devicesNotReportingE1: [],
  })

  // The server receives and stores the statement, but the handler passes no response back, so the
  // device sees a network error for an upgrade that was done.
  const restore = proxy.on('teams.statements.post', async (_, forward) => {
    await forward()
  })
  const options = { closeLost: true, policy: [{ key: 'lock.maxMinutes', value: 10, mode: 'locked' as const }] }
  await expect(upgradeTeam(device.get(), teamId, options)).rejects.toMatchObject({ code: 'NETWORK' })
  restore()
  // The same call again has to succeed without signing anything: the epoch below is 3, the one
  // from the lost attempt, and not 4.
  await upgradeTeam(device.get(), teamId, options)
  const { statement } = device.get().headV3(teamId)!
  expect(statement).toMatchObject({
    epoch: 3,
    authz: 2,
    policy: { items: options.policy },
    closedVersions: [{ vaultId: vault.id, k: 2 }],
    vaults: [{ keyVersion: 3, legacyThrough: 3, keyCommits: [commitmentOf(newer, 1), commitmentOf(newer, 3)] }],
  })
  await expect(upgradePreflight(device.get(), teamId)).rejects.toMatchObject({ code: 'VALIDATION' })

  // Another device of the account, connected without the proxy, must take over the existing
  // statement instead of signing its own.
  const other = await trustOf(server.url, await signInAgain(server, ada))
  await other.read()
  expect(await ensureSigned(other.get(), teamId)).toEqual(statement)
})

test('a clock that is ahead dates no new team, and a team that it once dated can be upgraded', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  // The device's clock reads this variable at each call, so assigning to it later moves the clock
  // of the running device.
  let ahead = 365 * DAY_MS
  const device = await trustOf(server.url, ada, () => Date.now() + ahead)
  await device.engine.syncNow()
  const { vault, body } = await newVault(ada, 'Servers')
  await device.session.putVaultKey(vault.id, 1, vault.keys[0]!)
  const { id: teamId } = await ada.api['teams.create']({ body: { name: 'Ops', vault: body } })
  await noteCreated(device.get(), teamId)
  await expect(ensureSigned(device.get(), teamId)).rejects.toMatchObject({ code: 'CLOCK_AHEAD' })

  // With the server's time moved just as far, the first statement is accepted and bears a date a
  // year ahead. Both clocks then go back, which leaves a team whose base is dated far in the
  // future.
  server.advance(ahead)
  await ensureSigned(device.get(), teamId)
  server.advance(-ahead)
  ahead = 0
  await amend(device.get(), teamId, (draft) => void (draft.name = 'Operations'))
  await upgradeTeam(device.get(), teamId, { closeLost: false, policy: [] })
  await amend(device.get(), teamId, (draft) => void (draft.name = 'Ops'))
  const other = await trustOf(server.url, await signInAgain(server, ada))
  expect(await other.read()).toEqual([])
  // Four statements: the first one, the new name, the upgrade and the old name again. A fresh
  // device has to accept the whole chain.
  expect(other.get().headV3(teamId)!.statement).toMatchObject({ epoch: 4, name: 'Ops' })
})

test('the upgrade is dated no earlier than a team that a clock has dated a little ahead', async () => {
  let ahead = HOUR_MS
  const { device, teamId } = await unsignedTeam(() => Date.now() + ahead)
  const first = await ensureSigned(device.get(), teamId)
  ahead = 0
  await upgradeTeam(device.get(), teamId, { closeLost: false, policy: [] })
  // One hour is within what the upgrade tolerates as a clock difference, so it keeps the date of
  // its base instead of using the current, earlier time.
  expect(device.get().headV3(teamId)!.statement.issuedAt).toBe(first!.issuedAt)
})
