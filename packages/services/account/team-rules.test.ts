/*
 * Checks the two team rules that run before items are moved and before a record is saved. Each
 * test opens a profile with one team whose policies come from a fake account, then tries records
 * inside and outside that team. Policies in the mode "default" are enough for a refusal here.
 */
import { expect, onTestFinished, test } from 'vitest'
import { SECRET_PLACEHOLDER } from '#core-model/records/entity-secrets'
import { newId } from '#core-model/ids'
import type { DevicePolicies } from '#core-model/policy/policy-catalogue'
import { fakeAccount } from '../../../test/profile/account.ts'
import { openProfile } from '../../../test/profile/profile.ts'
import { credentialFor, hostIn, identityIn } from '../../../test/profile/records.ts'
import { checkCopyOut, checkKeysOnly } from './team-rules.ts'

/** A team whose policies are only suggestions. */
async function strictTeam() {
  // The fake account returns this same object on every call, so later changes to it take effect.
  // It starts empty because the team's id is known only once the profile is open.
  const policies: DevicePolicies = { teams: [], personalOptIn: [] }
  const account = fakeAccount({
    status: async () => ({ mode: 'local', locked: false }),
    devicePolicies: async () => policies,
  })
  const profile = await openProfile(':memory:', {
    sync: () => ({ account, start() {}, stop() {}, on: () => () => {} }),
  })
  onTestFinished(() => profile.app.close())
  const items = [
    { key: 'items.copyOut', value: 'sameTeamOnly', mode: 'default' },
    { key: 'hosts.keysOnly', value: true, mode: 'default' },
  ] satisfies DevicePolicies['teams'][number]['items']
  policies.teams.push({ teamId: profile.team.teamId!, teamName: 'Ops', items })
  return { ...profile, policies }
}

test("a team's items can be moved only between its own vaults", async () => {
  const { app, team, personal, addVault, entities, policies } = await strictTeam()
  const [inside, own] = [await entities.save(hostIn(team)), await entities.save(hostIn(personal))]
  // The team's item stays in its team and the other belongs to none, so this passes before
  // policies are read.
  await checkCopyOut(app, [inside.id, own.id], (await addVault({ teamId: team.teamId })).id)
  // The unknown id is skipped, and the personal item does not hide the team's item after it.
  await expect(checkCopyOut(app, [newId(), own.id, inside.id], personal.id)).rejects.toMatchObject({
    code: 'POLICY_LOCKED',
    message: 'Ops keeps its items in the team',
    details: { key: 'items.copyOut', teamId: team.teamId },
  })
  // The policy items are still there, but the refusal now has another code.
  policies.unavailable = [team.teamId!]
  await expect(checkCopyOut(app, [inside.id], personal.id)).rejects.toMatchObject({ code: 'POLICY_UNAVAILABLE' })
})

test('a team that requires keys accepts no typed password', async () => {
  const { app, team, personal } = await strictTeam()
  for (const typed of [hostIn(team, { config: { password: 'typed' } }), identityIn(team, { password: 'typed' })])
    await expect(checkKeysOnly(app, typed)).rejects.toThrow('Ops logs in to its hosts with keys only')
  // The placeholder does not count as typed.
  await checkKeysOnly(app, hostIn(team, { config: { password: SECRET_PLACEHOLDER } }))
  await checkKeysOnly(app, hostIn(personal, { config: { password: 'typed' } }))
  await checkKeysOnly(app, credentialFor(hostIn(team), team, { password: 'typed' }))
})
