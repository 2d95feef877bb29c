/*
 * Checks how hosts resolve: their jump hosts, names, credentials and the records they refer to.
 * Tests save linked records, then ask `HostService` for a resolved host or a whole connection
 * context. Records that a normal save would refuse are written straight to the store. Missing or
 * foreign references must show up as errors or in `missingRefs`, and must not hand out anything.
 */
import { expect, test } from 'vitest'
import type { Host } from '#core-model/hosts/hosts'
import { openProfile } from '../../../test/profile/profile.ts'
import {
  certificateFor,
  credentialFor,
  groupIn,
  hostIn,
  identityIn,
  keyIn,
  snippetIn,
} from '../../../test/profile/records.ts'
import { HostService, loadResolveSnapshot } from './hosts.ts'

test('a jump host inside the group that it serves is reached through the jump hosts before it', async () => {
  const { entities, personal } = await openProfile()
  const group = groupIn(personal)
  const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((label) => hostIn(personal, { label, parentGroupId: group.id }))
  for (const record of [group, a!, b!, c!, d!]) await entities.save(record)
  // The hosts name the group as parent and the chain names the hosts, so the chain is added in a
  // second save.
  await entities.save({ ...group, config: { hostChain: [a!.id, b!.id, c!.id] } })
  const hosts = new HostService(entities)
  const hopsOf = async (id: string) => (await hosts.buildConnectContext(id)).hops.map(({ host }) => host.label)
  // A member of the chain uses what stands before it: `b` goes through `a`, and `a` connects
  // directly. Using the full chain would lead `b` through itself.
  expect([await hopsOf(d!.id), await hopsOf(b!.id), await hopsOf(a!.id)]).toEqual([['a', 'b', 'c'], ['a'], []])

  await entities.delete([b!.id])
  // A deleted jump host makes the connection fail; the chain is not shortened to `a` and `c`.
  await expect(hosts.buildConnectContext(d!.id)).rejects.toMatchObject({ code: 'CHAIN_MISSING' })
  await expect(hosts.resolve(b!.id)).rejects.toMatchObject({ code: 'NOT_FOUND', details: { id: b!.id } })
})

test('a host is called by its label alone until another one has the same', async () => {
  const { app, entities, personal } = await openProfile()
  const [north, south] = ['North', 'South'].map((name) => groupIn(personal, { name }))
  const [one, other] = [north!, south!].map(({ id }) => hostIn(personal, { label: 'web', parentGroupId: id }))
  // `other` exists as an object but is not stored yet, so the label `web` is still unique in the
  // next check.
  for (const record of [north!, south!, one!]) await entities.save(record)
  expect(await app.hostName(one!)).toBe('web')
  await entities.save(other!)
  expect(await app.hostName(one!)).toBe('North · web')
  // Renaming the group changes no host, yet the name must follow, so names held from the earlier
  // call can't be reused.
  await entities.save({ ...north!, name: 'Nord' })
  expect(await app.hostName(one!)).toBe('Nord · web')
})

test('a connection gets each key, certificate and login that it uses once', async () => {
  const { entities, personal, team, state } = await openProfile()
  const [key, other] = [keyIn(personal), keyIn(personal)]
  const certificate = certificateFor(key)
  const identity = identityIn(personal, { keyId: key.id })
  const jump = hostIn(personal, { config: { keyId: key.id } })
  const host = hostIn(personal, { config: { identityId: identity.id, hostChain: [jump.id] } })
  // `key` is used twice, by the jump host and through the identity, while `other` is used by
  // nothing. The expected `keys` array has one entry, so a duplicate or a stray key fails the
  // test.
  for (const record of [key, other, certificate, identity, jump, host]) await entities.save(record)
  const hosts = new HostService(entities)
  expect(await hosts.buildConnectContext(host.id)).toMatchObject({
    resolved: { effectiveUsername: { value: 'root' } },
    hops: [{ host: { id: jump.id }, resolved: { effectiveKeyId: { value: key.id } } }],
    keys: [{ id: key.id, privateKey: 'private half' }],
    certificates: [{ id: certificate.id }],
    personalCredential: null,
  })

  const shared = await entities.save(hostIn(team, { config: { credentialsFromPersonal: true } }))
  await entities.save(credentialFor(shared, personal, { username: 'old' }))
  // Moves the clock on so that the second credential is newer than the first.
  state.now++
  const newest = await entities.save(credentialFor(shared, personal, { username: 'new' }))
  // This one has the latest time of all but lies in the shared vault instead of a personal one. It
  // goes directly into the store and must not be picked.
  await entities.context.store.putItem(credentialFor(shared, team, { username: 'trap', updatedAt: state.now + 9 }))
  expect(await hosts.buildConnectContext(shared.id)).toMatchObject({
    resolved: { effectiveUsername: { value: 'new' } },
    personalCredential: { id: newest.id },
  })
})

test('resolving a single host gives the same result as resolving all', async () => {
  const { entities, personal, team } = await openProfile()
  const [key, snippet, jump] = [keyIn(personal), snippetIn(personal), hostIn(personal)]
  const identity = identityIn(personal, { keyId: key.id })
  // Identity, snippet and personal credentials are set on the outer group and the chain on the
  // inner one, so `own` has to collect values from two levels. It overrides
  // `credentialsFromPersonal` itself.
  const config = { identityId: identity.id, credentialsFromPersonal: true, startupSnippetId: snippet.id }
  const outer = groupIn(personal, { config })
  const inner = groupIn(personal, { parentGroupId: outer.id, config: { hostChain: [jump.id] } })
  const own = hostIn(personal, { parentGroupId: inner.id, config: { credentialsFromPersonal: false } })
  const shared = hostIn(team, { config: { credentialsFromPersonal: true } })
  const credential = credentialFor(shared, personal, { identityId: identity.id })
  for (const record of [key, snippet, jump, identity, outer, inner, own, shared, credential])
    await entities.save(record)
  const all = await loadResolveSnapshot(entities)
  for (const host of [own, shared]) {
    const alone = await new HostService(entities).resolve(host.id)
    // `resolve` for one host and the snapshot of everything must agree, including on values that
    // come from groups. The empty `missingRefs` below proves that the single path loaded each
    // record it needed.
    expect(alone).toEqual(all.resolve(host))
    expect(alone).toMatchObject({ effectiveKeyId: { value: key.id }, missingRefs: [] })
  }
})

test('a shared host that refers to personal records gets no access to them', async () => {
  const { entities, store, personal, team } = await openProfile()
  const key = keyIn(personal)
  const identity = identityIn(personal, { password: 'mine', keyId: key.id })
  const group = groupIn(personal, { config: { password: 'mine' } })
  const [snippet, jump] = [snippetIn(personal), hostIn(personal)]
  // The identity is shared but its key is personal, so the foreign reference is one step away from
  // the host.
  const sharedIdentity = identityIn(team, { keyId: key.id })
  // As if they arrived through sync: saving them here would be refused.
  for (const record of [key, identity, group, snippet, jump, sharedIdentity]) await store.putItem(record)
  const connect = async (fields: Parameters<typeof hostIn>[1]) => {
    const host = hostIn(team, fields)
    await store.putItem(host)
    return new HostService(entities).buildConnectContext(host.id)
  }
  // An empty chain of its own keeps the host from asking the unreachable group for jump hosts.
  // Without it the `parentGroupId` case would end in `CHAIN_MISSING`, as the last loop shows.
  const direct: Host['config'] = { hostChain: [] }
  for (const [field, fields] of [
    ['identityId', { config: { identityId: identity.id } }],
    ['keyId', { config: { keyId: key.id } }],
    ['identity.keyId', { config: { identityId: sharedIdentity.id } }],
    ['startupSnippetId', { config: { startupSnippetId: snippet.id } }],
    ['parentGroupId', { parentGroupId: group.id, config: direct }],
  ] as const) {
    const { keys, resolved } = await connect(fields)
    // Neither the key nor the password `mine` may reach the connection, whether the reference goes
    // through an identity or a group.
    expect([keys, resolved.effectivePassword.value, resolved.startupSnippetId.value]).toEqual([[], null, null])
    // The array must have exactly one entry, so the broken reference is reported once and under
    // the field that holds it.
    expect(resolved.missingRefs).toMatchObject([{ field }])
  }
  // The host may have had its jump hosts from the group.
  for (const fields of [{ config: { hostChain: [jump.id] } }, { parentGroupId: group.id }])
    await expect(connect(fields)).rejects.toMatchObject({ code: 'CHAIN_MISSING' })
})
