/*
 * Checks undoDeletion against a real profile: records are saved and deleted through the entity
 * service, and the returned deletion is then handed to the undo. The first test compares the whole
 * library before and after. The others change the library between the two calls, with records
 * restored, moved or removed, a host missing, or rights reduced. The profile is opened anew for
 * each test and shared with the helper below through one variable.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Profile, openProfile } from '../../../test/profile/profile.ts'
import { credentialFor, groupIn, hostIn, identityIn, ruleFor, tagIn } from '../../../test/profile/records.ts'
import { cloudCredentialSecretNames } from '../credentials/cloud-secrets.ts'
import { undoDeletion } from './deletion.ts'
import { originOf, deviceMeta } from '../approvals/approvals.ts'

let profile: Profile
beforeEach(async () => void (profile = await openProfile()))
afterEach(() => profile.app.close())

/**
 * Leaves out the modification time, because the undo stamps a record that it brings back with the
 * current clock. All other listed fields have to match.
 */
const library = async () =>
  new Map((await profile.store.listItems()).map(({ updatedAt: _updatedAt, ...record }) => [record.id, record]))

test('a deletion can be undone exactly, with all that it took or changed', async () => {
  const { personal, store, save, app } = profile
  const entities = profile.entities.by('person')
  const tag = tagIn(personal, 'prod')
  const gate = hostIn(personal, { label: 'gate' })
  // The jump host stays, but the group itself is deleted, so the undo has to bring back this
  // configuration too.
  const group = groupIn(personal, { config: { sshPort: 2222, hostChain: [gate.id] } })
  const inner = groupIn(personal, { parentGroupId: group.id })
  const identity = identityIn(personal, { password: 'hunter2' })
  const doomed = hostIn(personal, { tagIds: [tag.id], parentGroupId: inner.id, config: { identityId: identity.id } })
  const left = hostIn(personal, { tagIds: [tag.id], parentGroupId: group.id, config: { password: 'hunter2' } })
  await app.settings.set({ 'sync.syncCredentials': false })
  await save(tag, gate, group, inner, identity, doomed, left, ruleFor(doomed), credentialFor(doomed, personal))
  // This secret is stored beside the record under a name derived from the group's id. Saving the
  // group again would not bring it back, so the deletion has to carry it.
  const secretName = cloudCredentialSecretNames(group.id)[0]!
  await store.secrets.set(secretName, 'cloud')
  // As a newer version has written it.
  await store.rewriteItems([doomed.id], (entity) => Object.assign({}, entity, { later: 'kept' }))
  const before = await library()
  const origin = await originOf(deviceMeta(store), (await entities.require(doomed.id))!)

  const deletion = await entities.delete([doomed.id, group.id, tag.id, identity.id])
  // Six are gone: the four named ones, plus the rule and the login that depend on the doomed host.
  // The inner group and the other host remain, but lose their deleted parent and tag.
  expect((await entities.require(left.id)).type === 'host' && (await library()).size).toBe(before.size - 6)
  await undoDeletion(entities, deletion)

  expect(await library()).toEqual(before)
  // This host was changed rather than deleted, so it comes back through the merge, which must not
  // lose its password.
  expect(await entities.get(left.id)).toMatchObject({ config: { password: 'hunter2' } })
  expect(await store.secrets.get(secretName)).toBe('cloud')
  expect((await store.getWhole(doomed.id))?.entity).toMatchObject({ later: 'kept' })
  expect(await originOf(deviceMeta(store), (await entities.require(doomed.id))!)).toBe(origin)
})

test('the undo of a deletion keeps what was restored, edited or created since', async () => {
  const { entities, personal, save } = profile
  const tag = tagIn(personal, 'prod')
  const [group, other] = [groupIn(personal), groupIn(personal)]
  // One host per case: deleted and then restored by someone, edited after the deletion changed it,
  // and deleted separately later.
  const [back, moved, gone] = [hostIn(personal), hostIn(personal), hostIn(personal)].map((host) => {
    return { ...host, tagIds: [tag.id], parentGroupId: group.id }
  }) as [ReturnType<typeof hostIn>, ReturnType<typeof hostIn>, ReturnType<typeof hostIn>]
  await save(tag, group, other, back, moved, gone)

  const deletion = await entities.delete([tag.id, group.id, back.id])
  // Differs from the deleted tag only in case, so the undo takes it for the same tag and points
  // the old references to it.
  const newTag = tagIn(personal, 'PROD')
  await save(newTag, { ...back, tagIds: [], parentGroupId: null, notes: 'theirs' })
  await save({ ...moved, tagIds: [], parentGroupId: other.id, notes: 'theirs' })
  await entities.delete([gone.id])
  await undoDeletion(entities, deletion)

  expect(await entities.get(back.id)).toMatchObject({ notes: 'theirs', parentGroupId: null })
  // A merge of three versions: the deletion left no parent and no tags, the undo wants the old
  // group and tag, and the record now has another parent. The newer parent wins, and the untouched
  // tag list gets its tag back.
  expect(await entities.get(moved.id)).toMatchObject({
    notes: 'theirs',
    parentGroupId: other.id,
    tagIds: [newTag.id],
  })
  // The host fell to a second deletion, which this undo does not reverse. The old tag stays away
  // because the new one replaces it.
  expect([await entities.get(gone.id), await entities.get(tag.id)]).toEqual([undefined, undefined])
  expect(await entities.get(group.id)).toMatchObject({ parentGroupId: null })
})

test('a rule whose host is gone keeps no other from coming back, and can follow its host', async () => {
  const { entities, personal, save } = profile
  const hosts = [hostIn(personal), hostIn(personal)] as const
  const [first, second] = [ruleFor(hosts[0]), ruleFor(hosts[1])]
  await save(...hosts, first, second)
  // The rules go first, so the deletion of the host does not contain its rule. Only the undo of
  // the first deletion can bring that rule back.
  const [both, hostDeletion] = [await entities.delete([first.id, second.id]), await entities.delete([hosts[0].id])]
  await undoDeletion(entities, both)
  expect(await entities.listAll('port_forward_rule')).toMatchObject([{ id: second.id }])

  // Takes the second rule along again. Now neither rule has a host, so the next undo finds nothing
  // to restore and fails.
  await entities.delete([hosts[1].id])
  await expect(undoDeletion(entities, both)).rejects.toMatchObject({ code: 'CONFLICT' })
  await undoDeletion(entities, hostDeletion)
  await undoDeletion(entities, both)
  expect(await entities.listAll('port_forward_rule')).toMatchObject([{ id: first.id }])
})

test('the undo of a deletion respects the rights that the person has by then', async () => {
  const { entities, team, store, save } = profile
  const host = hostIn(team)
  await save(host)
  const deletion = await entities.delete([host.id])
  // The deletion was allowed, but the undo saves through the same service and meets the rights
  // that apply now.
  await store.upsertVault({ ...team, permission: 'view' })
  await expect(undoDeletion(entities, deletion)).rejects.toMatchObject({ code: 'PERMISSION_DENIED' })
  expect(await entities.get(host.id)).toBeUndefined()
})
