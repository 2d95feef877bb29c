/*
 * Checks `copyItems` on a profile that is opened anew for each test and closed afterwards. The
 * records are chosen so that each kind of link has to be rewritten: host to group, log to host,
 * personal login to host, and the secret whose name contains the group's id.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openProfile, type Profile } from '../../../test/profile/profile.ts'
import { credentialFor, groupIn, hostIn } from '../../../test/profile/records.ts'
import { logIn } from '../../../test/window/recordings.ts'
import { copyItems } from './vault-copy.ts'

let profile: Profile
// `void` drops the assigned profile, so the hook resolves to undefined; Vitest would treat a
// returned function as a cleanup step.
beforeEach(async () => void (profile = await openProfile()))
afterEach(() => profile.app.close())

test('copied records refer to each other, and include the data that is stored separately', async () => {
  const { store, personal, team } = profile
  const target = await profile.addVault()
  const group = groupIn(team, { cloudSync: { provider: 'aws-ec2', enabled: true } })
  const host = hostIn(team, { parentGroupId: group.id, config: { password: 'secret' } })
  const [whole, withoutContent] = ['here', 'on the server'].map((label) => logIn(team, label, { hostId: host.id }))
  const records = [group, host, whole!, withoutContent!, credentialFor(host, personal, { password: 'mine' })]
  await store.putItems(records.map((entity) => ({ entity })))
  // Only the first log gets its content on this device. The other has no chunk here, so its copy
  // must be skipped.
  await store.logChunks.put(whole!.id, 0, new Uint8Array([1, 2, 3]))
  await store.secrets.set(`cloud:aws:${group.id}:accessKeyId`, 'AKIA')

  await copyItems(store, await store.listItems({ vaultId: team.id }), target.id)
  const [newGroup] = await store.listItems({ type: 'group', vaultId: target.id })
  const [newHost] = await store.listItems({ type: 'host', vaultId: target.id })
  const logs = await store.listItems({ type: 'session_log', vaultId: target.id })
  expect(newHost).toMatchObject({ parentGroupId: newGroup!.id, config: { password: 'secret' } })
  // Matching against an array also checks its length, so this proves that the log without content
  // was left out.
  expect(logs).toMatchObject([{ hostLabel: 'here', hostId: newHost!.id }])
  expect(await store.logChunks.get(logs[0]!.id, 0)).toEqual(new Uint8Array([1, 2, 3]))
  expect(await store.secrets.get(`cloud:aws:${newGroup!.id}:accessKeyId`)).toBe('AKIA')
  // The original login remains beside its copy, hence a search in the list instead of an exact
  // match.
  expect((await store.listItems({ type: 'personal_credential' })).map(({ targetHostId }) => targetHostId)).toContain(
    newHost!.id,
  )
  // The source vault is untouched: one group, one host and two logs make four. The login is not
  // counted, since it lies in the personal vault.
  expect(await store.listItems({ vaultId: team.id })).toHaveLength(4)
})
