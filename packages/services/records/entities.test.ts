/*
 * Exercises the entity service on a fresh profile per test: saving, refusing, deleting,
 * duplicating and keeping records on the device. States that the service itself would refuse, such
 * as cycles or records in a view-only vault, are planted directly in the store. Expectations are
 * then read through the service, or from the store where the service hides a record.
 */
import { expect, test } from 'vitest'
import type { Entity } from '#core-model/records/entities'
import { newId } from '#core-model/ids'
import { openProfile } from '../../../test/profile/profile.ts'
import {
  certificateFor,
  credentialFor,
  groupIn,
  hostIn,
  identityIn,
  keyIn,
  packageIn,
  ruleFor,
  snippetIn,
  tagIn,
} from '../../../test/profile/records.ts'

test('a saved record keeps its creation time, and its modification time always increases', async () => {
  const { entities, personal, state } = await openProfile()
  const first = await entities.save(hostIn(personal, { createdAt: 5 }))
  expect(first).toMatchObject({ createdAt: 5, updatedAt: state.now, dirty: true })
  // The clock runs backwards here. The next save therefore takes the previous modification time
  // plus one instead of the clock, and ignores the new creation time of 6 in favour of the stored
  // 5.
  state.now -= 1000
  const second = await entities.save({ ...first, createdAt: 6, label: 'mail' })
  expect(second).toMatchObject({ createdAt: 5, updatedAt: first.updatedAt + 1, label: 'mail' })
  // From a teammate's device. A later time would be invalid, and other devices would refuse the edit.
  const latest = { ...second, updatedAt: Number.MAX_SAFE_INTEGER }
  await entities.save(latest, { verbatim: true })
  // The time cannot grow by one beyond the largest safe integer, so it stays where it is and the
  // save still succeeds.
  expect(await entities.save(latest)).toMatchObject({ updatedAt: Number.MAX_SAFE_INTEGER })
  // Verbatim takes both times as given, even though 4 is far below the stored one. The undo of a
  // deletion relies on this mode as well.
  const restored = await entities.save({ ...second, createdAt: 3, updatedAt: 4 }, { verbatim: true })
  expect(restored).toMatchObject({ createdAt: 3, updatedAt: 4 })
})

test('changes that would make the library inconsistent are refused, and nothing is written', async () => {
  const { entities, personal, team, store, addVault } = await openProfile()
  const [host, foreign] = [hostIn(personal), hostIn(team)]
  const [outer, tag] = [groupIn(personal), tagIn(personal, 'Prod')]
  const inner = groupIn(personal, { parentGroupId: outer.id })
  for (const record of [host, foreign, outer, inner, tag]) await entities.save(record)
  const viewed = await addVault({ permission: 'view' })
  const held = await addVault({ held: 'pending' })
  const hidden = hostIn(held)
  // Written to the store directly, since saving into a held vault is refused, as a case below
  // shows.
  await store.putItem(hidden)
  const before = await store.listItems()

  // Each record breaks one rule against the library saved above. The outer group under the inner
  // one closes a loop, ' prod ' equals 'Prod' once case and outer spaces are ignored, and the rule
  // points to a host that was not saved. The login for the hidden host fails because its target
  // lies in a held vault, and the last one because a team vault is no place for personal logins.
  const refused: [code: string, record: Entity][] = [
    ['VALIDATION', { ...host, label: '' }],
    ['VAULT_NOT_FOUND', hostIn({ id: newId() })],
    ['VAULT_NOT_FOUND', hostIn(held)],
    ['PERMISSION_DENIED', hostIn(viewed)],
    ['VALIDATION', { ...identityIn(personal), id: host.id }],
    ['VALIDATION', { ...host, vaultId: team.id }],
    ['VALIDATION', credentialFor(hidden, personal)],
    ['CROSS_VAULT_REF', hostIn(team, { parentGroupId: outer.id })],
    ['VALIDATION', hostIn(personal, { parentGroupId: host.id })],
    ['GROUP_CYCLE', { ...outer, parentGroupId: inner.id }],
    ['CHAIN_CYCLE', { ...host, config: { hostChain: [host.id] } }],
    ['CHAIN_MISSING', { ...host, config: { hostChain: [newId()] } }],
    ['TAG_DUPLICATE', tagIn(personal, ' prod ')],
    ['VALIDATION', ruleFor(hostIn(personal))],
    ['VALIDATION', credentialFor(host, team)],
  ]
  // The code is also passed as the message, so a failure names the case that was not refused as
  // expected.
  for (const [code, record] of refused) await expect(entities.save(record), code).rejects.toMatchObject({ code })
  expect(await store.listItems()).toEqual(before)
  // Tag names have to be unique within a vault, not across vaults.
  await entities.save(tagIn(team, 'prod'))
})

test('an existing inconsistency does not block other changes of the record', async () => {
  const { entities, personal, store, addVault } = await openProfile()
  const [jump, tag] = [hostIn(personal), tagIn(personal, 'prod')]
  const host = hostIn(personal, { config: { hostChain: [jump.id] } })
  const [one, other] = [groupIn(personal), groupIn(personal)]
  for (const record of [jump, host, one, other, tag]) await entities.save(record)
  await entities.delete([jump.id])
  // The chain still names the deleted jump host. It equals the stored chain, so it is not
  // validated again, and the missing id counts as known.
  await entities.save({ ...host, label: 'renamed' })

  // The result of sync after conflicting changes by two devices.
  await store.putItems([
    { entity: { ...one, parentGroupId: other.id } },
    { entity: { ...other, parentGroupId: one.id } },
    { entity: tagIn(personal, 'PROD') },
  ])
  // The two groups now contain each other. The parent is the same as in the stored record, so the
  // check for cycles does not run; with a changed parent it would.
  await entities.save({ ...one, parentGroupId: other.id, name: 'renamed' })
  // Uniqueness is checked on a new name only, so the planted 'PROD' does not stop a change of
  // colour.
  await entities.save({ ...tag, color: '#ff0000' })

  const vault = await addVault()
  const shared = await entities.save(hostIn(vault))
  const credential = await entities.save(credentialFor(shared, personal))
  // Held only after the login was saved. The id of its host is already in the stored login, which
  // exempts it from the check for held vaults.
  await store.upsertVault({ ...vault, held: 'deleted' })
  await entities.save({ ...credential, username: 'admin' })
})

test('records of a hidden vault are neither listed, found nor deleted', async () => {
  const { entities, team, store } = await openProfile()
  const host = await entities.save(hostIn(team))
  await store.upsertVault({ ...team, held: 'deleted' })
  expect([await entities.listAll('host'), await entities.get(host.id)]).toEqual([[], undefined])
  await expect(entities.require(host.id)).rejects.toMatchObject({ code: 'NOT_FOUND' })
  // Neither the hidden id nor the unknown one makes the deletion fail; both are passed over.
  await entities.delete([host.id, newId()])
  // Read from the store, because the service would report the host as missing whether or not it
  // had been deleted.
  expect(await store.getItem(host.id)).toBeDefined()
})

test('dependants of a deleted record are deleted too, and the content of a group moves up', async () => {
  const { entities, personal, team, store } = await openProfile()
  const top = groupIn(personal)
  const middle = groupIn(personal, { parentGroupId: top.id })
  const low = groupIn(personal, { parentGroupId: middle.id })
  const tag = tagIn(personal, 'prod')
  const host = hostIn(personal, { parentGroupId: low.id, tagIds: [tag.id] })
  const [tools, key] = [packageIn(personal), keyIn(personal)]
  const snippet = snippetIn(personal, { packageId: tools.id })
  const certificate = certificateFor(key)
  const shared = hostIn(team)
  const [rule, credential] = [ruleFor(shared), credentialFor(shared, personal)]
  // Owners come before the records that refer to them. These are saved one at a time, and a
  // reference to something not yet stored would be refused.
  const all = [top, middle, low, tag, host, tools, key, snippet, certificate, shared, rule, credential]
  for (const record of all) await entities.save(record)

  await entities.delete([low.id, middle.id, tag.id, tools.id, key.id, shared.id])
  // Of twelve records, six are named and three follow: the certificate with its key, and the rule
  // and the login with the shared host. The login goes although it lives in another vault than its
  // host.
  expect((await store.listItems()).map(({ id }) => id).toSorted()).toEqual([top.id, host.id, snippet.id].toSorted())
  // Both the low and the middle group are deleted, so the search for a parent climbs past them to
  // the top one.
  expect(await entities.get(host.id)).toMatchObject({ parentGroupId: top.id, tagIds: [] })
  expect(await entities.get(snippet.id)).toMatchObject({ packageId: null })

  // With cascade the content is deleted along with the group instead of moving up, so the host
  // goes too.
  await entities.delete([top.id], { cascade: true })
  expect(await entities.listAll('host')).toEqual([])
})

test('a group whose jump host was deleted can be deleted, and its hosts still connect nowhere without it', async () => {
  const { entities, personal, save, app } = await openProfile()
  const gate = hostIn(personal)
  const group = groupIn(personal, { config: { hostChain: [gate.id] } })
  const host = hostIn(personal, { parentGroupId: group.id })
  await save(gate, group, host)
  await entities.delete([gate.id])
  await entities.delete([group.id])
  // The chain was set on the group alone. The error shows that the host still needs the missing
  // jump host after its group is gone, rather than connecting directly.
  await expect(app.hosts.buildConnectContext(host.id)).rejects.toMatchObject({ code: 'CHAIN_MISSING' })
})

test('a deletion neither changes records of another vault that refer to the deleted ones, nor fails on them', async () => {
  const { entities, personal, team, addVault, store, save } = await openProfile()
  const [group, tag] = [groupIn(personal), tagIn(personal, 'prod')]
  const host = hostIn(personal, { parentGroupId: group.id, tagIds: [tag.id] })
  const shared = hostIn(team)
  await save(group, tag, host, shared, ruleFor(host), credentialFor(shared, personal))
  const viewed = await addVault({ permission: 'view' })
  // A rule and a host that point across vaults to records about to be deleted. By id alone they
  // would look like a dependant and a record to move up, but both lookups also compare the vault.
  const planted = [ruleFor(host, { vaultId: viewed.id }), { ...host, id: newId(), vaultId: viewed.id }]
  for (const record of planted) await store.putItem(record)
  const before = await store.listItems({ vaultId: viewed.id })
  await entities.delete([tag.id, group.id, host.id, shared.id])
  // All six saved records are gone, so the whole store equals the planted pair, unchanged.
  expect(await store.listItems()).toEqual(before)
})

test('the duplicate of a host has the personal login of the original', async () => {
  const { entities, save, team, personal } = await openProfile()
  const host = hostIn(team, { config: { credentialsFromPersonal: true } })
  await save(host, ruleFor(host), credentialFor(host, personal, { username: 'ada', password: 'mine' }))
  // The login is a record of its own that points to its host by id, so the new host needs a second
  // one with its own target.
  const { id } = await entities.duplicate(host.id)
  const logins = await entities.list('personal_credential', personal.id)
  expect(new Map(logins.map(({ targetHostId, password }) => [targetHostId, password]))).toEqual(
    new Map([host.id, id].map((hostId) => [hostId, 'mine'])),
  )
})

test('a deletion that fails half-way deletes nothing', async () => {
  const { entities, personal, addVault, store } = await openProfile()
  const [host, viewed] = [await entities.save(hostIn(personal)), await addVault({ permission: 'view' })]
  const other = hostIn(viewed)
  await store.putItem(other)
  // The permitted host comes first in the list. The refusal of the second must therefore also undo
  // whatever was done to the first.
  await expect(entities.delete([host.id, other.id])).rejects.toMatchObject({ code: 'PERMISSION_DENIED' })
  expect(await entities.get(host.id)).toBeDefined()
})

test('dependants of a local record stay on the device, like issued certificates and hardware keys', async () => {
  const { entities, personal } = await openProfile()
  const group = await entities.save(groupIn(personal), { localOnly: true })
  // Not marked as local here: the host takes that from its group, and the rule below takes it from
  // the host.
  const host = await entities.save(hostIn(personal, { parentGroupId: group.id }))
  const rule = await entities.save(ruleFor(host))
  // Leaving the local group does not make the host eligible for sync; the mark stays once it is
  // set.
  const moved = await entities.save({ ...host, parentGroupId: null })
  const key = await entities.save(keyIn(personal, { keyType: 'hardware' }))
  const other = await entities.save(hostIn(personal))
  expect([host, rule, moved, key, other].map(({ localOnly }) => localOnly)).toEqual([true, true, true, true, false])
})

test('a copy gets its own name, within the length limit, and does not listen on the same port', async () => {
  const { entities, personal } = await openProfile()
  const tag = await entities.save(tagIn(personal, 'x'.repeat(64)))
  // The suffix has 7 characters, so the name is cut from 64 to 57 to stay at 64 in total.
  expect(await entities.duplicate(tag.id)).toMatchObject({ name: `${'x'.repeat(57)} (copy)` })
  const host = await entities.save(hostIn(personal, { config: { password: 'horse' } }))
  expect(await entities.duplicate(host.id)).toMatchObject({ label: 'web (copy)', config: { password: 'horse' } })
  // The copy keeps the host, and with it the port, so it must not start by itself beside the
  // original.
  const rule = await entities.save(ruleFor(host, { autoStart: 'on-app-start' }))
  expect(await entities.duplicate(rule.id)).toMatchObject({ hostId: host.id, autoStart: 'none' })
})
