/*
 * Checks against a running account server which policies shut a member out of a vault, and what
 * lets them in again. Access is measured by saving an item and looking at the resulting code. The
 * first test goes through several policies with an owner, an admin and a plain member; the others
 * start from a team that demands a second factor. The steps within a test build on each other,
 * since they change the policy, the clock and the sessions.
 */
import { join as joinPath } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import type { PolicyKey, PolicyValue } from '#core-model/policy/policy-catalogue'
import { DAY_MS } from '#core-model/expiry'
import { type Person, signInAgain, signUp, startAccountServer } from '../../test/servers/account-server.ts'
import { turnOnTwoFactor } from '../../test/servers/two-factor.ts'
import { amend, codeOf, createSignedTeam, join, read, save, share, stepUp } from '../../test/servers/signed-team.ts'
import { carryOut } from '../commands.ts'

test('a vault is closed to members who do not meet a policy, after a day if the owner did not set it', async () => {
  const server = await startAccountServer()
  const [ada, ben, eve] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben'), signUp(server, 'eve')])
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben, 'admin')
  await join(ada, teamId, eve)
  for (const person of [ben, eve]) await share(ada, teamId, vault, { person, permission: 'edit' })
  await save(ada, vault, 'b2xk', 'group')
  await Promise.all([ada, ben].map(stepUp))
  // Replaces the whole list of policies, so each case is tested alone and not on top of the
  // previous one.
  const demand = (person: Person, key: PolicyKey, value: PolicyValue) =>
    amend(person, teamId, ({ policy }) => {
      policy.items = [{ key, value, mode: 'locked' }]
    })
  // The last column names those who are shut out. A passkey for signers concerns Ben as an admin
  // but not Eve, while the rule about hosts stops Eve and not Ben.
  const cases: [PolicyKey, PolicyValue, string, Person[]][] = [
    ['auth.require2fa', true, 'TEAM_2FA_REQUIRED', [ben, eve]],
    ['auth.requirePasskey', 'signers', 'TEAM_PASSKEY_REQUIRED', [ben]],
    ['apps.minVersion', '1.0.1', 'APP_TOO_OLD', [ben, eve]],
    ['hosts.membersMayAdd', false, 'TEAM_POLICY_HOSTS', [eve]],
  ]
  for (const [key, value, code, closedTo] of cases) {
    await demand(ada, key, value)
    // Ada takes part in each round, to show that the owner who sets a policy is not shut out by
    // it.
    for (const person of [ada, ben, eve]) {
      const isClosed = closedTo.includes(person)
      expect(await codeOf(save(person, vault, 'bmV3')), `${key} ${person.email}`).toBe(isClosed ? code : 'ok')
      // The rule about hosts only stops saving: Eve can still read the vault and finds it in her
      // list. The other policies hide it altogether.
      const isHidden = isClosed && code !== 'TEAM_POLICY_HOSTS'
      expect((await read(person, vault)).length === 0, `${key} ${person.email}`).toBe(isHidden)
      const listed = await person.api['vaults.list']()
      expect(listed.some(({ id }) => id === vault.id)).toBe(!isHidden)
      // Has to succeed for everybody, as a rejected call would fail the test. Members can open the
      // team's page even while its vault is closed to them.
      await person.api['teams.get']({ params: { id: teamId } })
    }
  }

  // This time an admin sets the policy. Eve sees the demand at once and can still save, but after
  // a day the same save is refused.
  await demand(ben, 'auth.require2fa', true)
  expect(await eve.api['teams.get']({ params: { id: teamId } })).toMatchObject({ require2fa: true })
  await save(eve, vault, 'bmV3')
  server.advance(DAY_MS)
  expect(await codeOf(save(eve, vault, 'bmV3'))).toBe('TEAM_2FA_REQUIRED')
})

/** Ben may edit its vault, but has no second factor yet. */
async function teamWithSecondFactor() {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben)
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  await amend(ada, teamId, ({ policy }) => {
    policy.items = [{ key: 'auth.require2fa', value: true, mode: 'locked' }]
  })
  return { server, ben, teamId, vault }
}

test('a second factor counts on the devices where it was asked for', async () => {
  const { server, ben, teamId, vault } = await teamWithSecondFactor()
  // The phone signs in before the second factor exists, so nobody has asked for a code on it.
  const phone = await signInAgain(server, ben)
  const { nextCode } = await turnOnTwoFactor(server, ben)
  // A function, because every look at the states has to save again.
  const states = () => Promise.all([ben, phone].map((device) => codeOf(save(device, vault, 'bmV3'))))
  expect(await states()).toEqual(['ok', 'TEAM_2FA_REQUIRED'])
  expect(await phone.api['teams.get']({ params: { id: teamId } })).toMatchObject({ closedBy: 'TEAM_2FA_REQUIRED' })
  // Confirming with a code on the phone opens the vault for that session as well.
  await phone.api['auth.stepUp']({ body: { authKey: ben.authKey, totp: nextCode() } })
  expect(await states()).toEqual(['ok', 'ok'])
  // Turning the second factor off on one device closes the vault on both.
  await ben.api['account.twoFactor.disable']({ body: { code: nextCode() } })
  expect(await states()).toEqual(['TEAM_2FA_REQUIRED', 'TEAM_2FA_REQUIRED'])
})

test('the password alone does not replace the passkey that opens a team', async () => {
  const { server, ben, vault } = await teamWithSecondFactor()
  // Writes the passkey straight into the server's database, since no real authenticator takes
  // part. It belongs to Ben and to his first device.
  const database = new DatabaseSync(joinPath(server.data, 'velmarch.db'))
  database
    .prepare(
      `INSERT INTO passkeys (id, user_id, name, public_key, counter, synced, backed_up, device_id, created_at)
       VALUES ('key', ?, 'Phone', x'', 0, 0, 0, ?, 0)`,
    )
    .run(ben.userId, ben.device.id)
  database.close()

  // A new device that knows only the password may neither set up another second factor nor delete
  // the passkey.
  const { api, authKey } = await signInAgain(server, ben)
  expect(await codeOf(api['account.twoFactor.setup']({ body: {} }))).toBe('TEAM_PASSKEY_REQUIRED')
  const removal = api['account.passkeys.delete']({ params: { id: 'key' }, body: { authKey } })
  expect(await codeOf(removal)).toBe('TEAM_PASSKEY_REQUIRED')
  // The command takes the passkeys away on the server's side. After that Ben can set up a second
  // factor, and the vault opens again.
  carryOut(server.config, ['passkeys-off', ben.email])
  await turnOnTwoFactor(server, ben)
  expect(await codeOf(save(ben, vault, 'bmV3'))).toBe('ok')
})
