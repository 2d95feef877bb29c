/*
 * Copies and moves records between the vaults of a test profile, undoes moves, and checks what
 * each vault holds afterwards. Every test gets a new profile, which is closed after it, so no
 * records or settings carry over. The outcome is read as raw records of the store, through the
 * entity service, or as what a host resolves to and connects with. The last is needed because a
 * vault can hold the expected types of records while a host in it logs in differently or takes
 * another route.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Host } from '#core-model/hosts/hosts'
import { newId } from '#core-model/ids'
import type { Entity } from '#core-model/records/entities'
import type { ConnectionHistory } from '#core-model/records/history'
import { contentOf } from '#core-model/records/stamps'
import type { ChangeEvent } from '#store/types'
import { type Profile, openProfile } from '../../../test/profile/profile.ts'
import {
  base,
  certificateFor,
  credentialFor,
  groupIn,
  hostIn,
  identityIn,
  keyIn,
  ruleFor,
  tagIn,
} from '../../../test/profile/records.ts'
import { copyEntities, moveEntities, undoMove } from './copy.ts'
import { waitingMoves } from './unsent-moves.ts'

let profile: Profile
beforeEach(async () => void (profile = await openProfile()))
afterEach(() => profile.app.close())

/**
 * Repeats are kept, so three hosts give `host` three times. Two equal lists mean the same number
 * of records of each type, not the same content.
 */
const typesIn = async (vaultId: string) => (await profile.store.listItems({ vaultId })).map(({ type }) => type).sort()

/** A group whose jump host is one of its own hosts, with all kinds of records that a host can use. */
async function savedGroup() {
  const { personal, entities } = profile
  const key = keyIn(personal)
  const identity = identityIn(personal, { keyId: key.id, password: 'hunter2' })
  const tag = tagIn(personal, 'Prod')
  const group = groupIn(personal, { config: { identityId: identity.id } })
  // Has no config, so `web` gets its identity and its jump host from two levels up.
  const inner = groupIn(personal, { name: 'inner', parentGroupId: group.id })
  const bastion = hostIn(personal, { label: 'bastion', parentGroupId: group.id })
  // This password differs from that of the identity, so a search of the stored JSON can find
  // either of them.
  const proxy = { type: 'socks5', host: 'proxy', port: 1080, password: 'mine' } as const
  const web = hostIn(personal, { parentGroupId: inner.id, tagIds: [tag.id], config: { proxy } })
  await profile.save(key, certificateFor(key), identity, tag, group, inner, bastion, web, ruleFor(web))
  // The group and its jump host refer to each other. The group is therefore saved without the
  // chain first, and gets it once the bastion exists.
  await entities.save({ ...group, config: { ...group.config, hostChain: [bastion.id] } })
  return { key, identity, group, web }
}

test('a copied group connects like the original, without references to it', async () => {
  const { entities, team, personal, app } = profile
  const { group } = await savedGroup()
  // Differs from the tag `Prod` in case and in a leading space, and must still count as the same
  // tag. If it did not, the team vault would end up with two tags and the comparison of types
  // below would fail.
  const [namesake] = await profile.save(tagIn(team, ' prod'))
  const sourceIds = (await profile.store.listItems({ vaultId: personal.id })).map(({ id }) => id)

  const [copyId] = await copyEntities(entities, { ids: [group.id], targetVaultId: team.id })

  expect(await typesIn(team.id)).toEqual(await typesIn(personal.id))
  const copies = JSON.stringify(await profile.store.listItems({ vaultId: team.id }))
  // Searches the whole JSON, so an old id is found in whatever field it was left: a parent group,
  // a jump host, a key or the host of a forwarding rule.
  expect(sourceIds.filter((id) => copies.includes(id))).toEqual([])
  expect(await entities.get(copyId!)).toMatchObject({ name: 'servers', parentGroupId: null })
  const web = (await entities.list('host', team.id)).find(({ label }) => label === 'web')!
  expect(web.tagIds).toEqual([namesake!.id])
  // The jump host was set on the outer group only. That it appears here, in the team vault, shows
  // that the chain was remapped to the copied bastion and is still inherited through both copied
  // groups.
  expect(await app.hosts.buildConnectContext(web.id)).toMatchObject({
    hops: [{ host: { label: 'bastion', vaultId: team.id } }],
    keys: [{ vaultId: team.id }],
    certificates: [{ vaultId: team.id }],
  })
})

// The copies keep a chain that leads to a jump host their vault does not have. Connecting must
// then fail: without the chain, the host would be contacted directly, past the gate it was meant
// to be reached through.
test('a host that is copied without its jump hosts connects nowhere, also if it had them from its group', async () => {
  const { entities, team, personal, app, save } = profile
  const gate = hostIn(personal, { label: 'gate' })
  const proxy = { type: 'http', host: 'proxy', port: 3128, password: 'hunter2' } as const
  const group = groupIn(personal, { config: { hostChain: [gate.id], proxy } })
  const own = hostIn(personal, { config: { hostChain: [gate.id] } })
  const inside = hostIn(personal, { parentGroupId: group.id })
  const target = groupIn(team, { config: { hostChain: [], proxy: null } })
  await save(gate, group, own, inside, target)
  const copies = await copyEntities(entities, { ids: [own.id, inside.id], targetVaultId: team.id })
  for (const id of copies)
    await expect(app.hosts.buildConnectContext(id)).rejects.toMatchObject({ code: 'CHAIN_MISSING' })
  // The ids are returned in the order of the input, so the second is the copy of `inside`. The
  // proxy was set on its group, which was not copied, so `withRoute` has written it into the host
  // itself, without the password.
  expect(await entities.get(copies[1]!)).toMatchObject({ config: { proxy: { host: 'proxy' } } })
  expect(JSON.stringify(await profile.store.listItems({ vaultId: team.id }))).not.toContain('hunter2')
  // The new group has a route of its own.
  const input = { ids: [inside.id], targetVaultId: team.id, targetGroupId: target.id }
  // An empty chain and a null proxy are values, not gaps. They decide the route here, so nothing
  // is brought along from the old group and the copy connects directly.
  const [arrived] = await copyEntities(entities, input)
  expect(await app.hosts.buildConnectContext(arrived!)).toMatchObject({ hops: [] })
})

test('a copy can keep the login personal: no secret is shared, and it still logs in', async () => {
  const { entities, team, app } = profile
  const { group, key } = await savedGroup()
  // A move leaves just one host called `web`, which the lookup by label below relies on. After a
  // copy there would be two.
  await moveEntities(entities, { ids: [group.id], targetVaultId: team.id, linkMode: 'keep-personal' })

  // Covers the password of the identity, that of the host's proxy, and the content of the key.
  expect(JSON.stringify(await profile.store.listItems({ vaultId: team.id }))).not.toMatch(/hunter2|mine|private half/)
  const web = (await entities.listAll('host')).find(({ label }) => label === 'web')!
  // The login now comes from a personal credential that `savePersonalLogins` has stored for the
  // new host. It names the key by its old id, because the key has stayed in the personal vault.
  expect(await app.hosts.resolve(web.id)).toMatchObject({
    effectiveUsername: { value: 'root' },
    effectivePassword: { value: 'hunter2' },
    effectiveKeyId: { value: key.id },
  })
})

test('a host that leaves a shared vault still gives its server no keys that the setting of this device keeps', async () => {
  const { entities, team, personal, app, settings, save } = profile
  // `owned` turns forwarding off explicitly, `open` allows all keys. The three hosts below cover a
  // value of their own, one inherited from a group, and one that must not change in any case.
  const [owned, open] = [{ agentForwarding: 'off' }, { agentForwarding: 'all-keys' }] as const
  const group = groupIn(team, { config: open })
  const hosts = [
    hostIn(team, { config: open }),
    hostIn(team, { parentGroupId: group.id }),
    hostIn(team, { config: owned }),
  ]
  await save(group, ...hosts)
  const arrive = async (targetVaultId: string) => {
    // Each call makes new copies and leaves the hosts in the team vault, so the same three can be
    // sent to several targets.
    const copies = await copyEntities(entities, { ids: hosts.map(({ id }) => id), targetVaultId })
    return Promise.all(copies.map(async (id) => (await app.hosts.resolve(id)).agentForwarding.value))
  }
  // In a vault that is not shared, the setting of the device no longer limits what a host asks
  // for. The copy therefore drops a value that forwards more than the setting does, and the
  // setting applies instead.
  expect(await arrive(personal.id)).toEqual(['off', 'off', 'off'])
  // The value is kept when the target is shared too, since the setting goes on limiting it there.
  expect(await arrive((await profile.addVault()).id)).toEqual(['all-keys', 'all-keys', 'off'])
  // Once the setting itself allows all keys, no host asks for more than it, so the values also
  // survive the way into the personal vault.
  await settings.set({ 'ssh.agentForwarding': 'all-keys' })
  expect(await arrive(personal.id)).toEqual(['all-keys', 'all-keys', 'off'])
})

test("a host that others have led elsewhere takes the person's own login along only once they have seen it", async () => {
  const { entities, team, personal, save } = profile
  const host = hostIn(team, { config: { credentialsFromPersonal: true } })
  const savedFor = { address: host.address, port: 22, proxy: null, chain: [] }
  // The order matters: the login is saved for the first address, then the same host is saved again
  // with another one. `savedFor` no longer matches the place that the host leads to.
  await save(host, credentialFor(host, personal, { password: 'mine', savedFor }), {
    ...host,
    address: 'evil.example.com',
  })
  const move = () => moveEntities(entities, { ids: [host.id], targetVaultId: personal.id })
  await expect(move()).rejects.toMatchObject({ code: 'TEAM_HOST_CHANGED' })
  // The check runs after the copy was written, within the same transaction. The host is still in
  // the team vault because the failure rolls everything back.
  expect(await typesIn(team.id)).toEqual(['host'])
  // Puts the first address back, so that the place of the login matches `savedFor` again and the
  // same move succeeds.
  await save(host)
  await move()
  expect(await typesIn(personal.id)).toEqual(['host', 'personal_credential'])
})

test('a host takes no key of another vault along, whatever a colleague has made it refer to', async () => {
  const { app, entities, team, personal, store, addVault, save } = profile
  const other = await addVault()
  const key = keyIn(personal)
  await save(key)
  const planted = hostIn(team, { config: { keyId: key.id } })
  // Goes straight to the store, past the entity service, to get a reference across vaults into the
  // record.
  await store.putItem(planted)
  const [copyId] = await copyEntities(entities, { ids: [planted.id], targetVaultId: other.id })
  expect(await typesIn(other.id)).toEqual(['host'])
  // The reference is not dropped silently: the copy reports that its key is missing, rather than
  // trying to connect as if it had never had one.
  expect(await app.hosts.buildConnectContext(copyId!)).toMatchObject({ keys: [], missingLogin: { type: 'key' } })
})

test('moving hosts also moves the credentials that nothing else uses', async () => {
  const { entities, team, personal } = profile
  const { group, key } = await savedGroup()
  // This host uses the key directly, but not the identity. Only the moved group uses the identity,
  // so it goes. The key stays because of this host, and the certificate stays because its key
  // does. Tags are not credentials and are left where they are.
  await profile.save(hostIn(personal, { config: { keyId: key.id } }))
  await moveEntities(entities, { ids: [group.id], targetVaultId: team.id, linkMode: 'move-links' })
  expect(await typesIn(personal.id)).toEqual(['certificate', 'host', 'key', 'tag'])
})

test('hosts that move one after another share their key and identity there, and each move can be undone', async () => {
  const { entities, team, personal, app, save } = profile
  const key = keyIn(personal)
  const identity = identityIn(personal, { keyId: key.id, password: 'hunter2' })
  const hosts = [0, 1, 2].map(() => hostIn(personal, { config: { identityId: identity.id } }))
  await save(key, certificateFor(key), identity, ...hosts)
  // The moves must run one after another. During the first two, a remaining host still uses the
  // identity, so it is only copied. After the third nothing uses it, and identity, key and
  // certificate leave the personal vault.
  const moves = []
  for (const { id } of hosts)
    moves.push(await moveEntities(entities, { ids: [id], targetVaultId: team.id, linkMode: 'move-links' }))
  const shared = ['certificate', 'host', 'host', 'host', 'identity', 'key']
  expect([await typesIn(team.id), await typesIn(personal.id)]).toEqual([shared, []])

  // Only the host goes back. The identity and key that this move brought to the team vault must
  // stay, because the two other hosts there use them by now.
  await undoMove(entities, moves[0]!)
  const left = moves[1]!.newIds.get(hosts[1]!.id)!
  expect(await app.hosts.resolve(left)).toMatchObject({ effectivePassword: { value: 'hunter2' }, missingRefs: [] })
  // The originals of the credentials belong to the last move, the one that deleted them, so they
  // return when that one is undone.
  for (const move of moves.slice(1)) await undoMove(entities, move)
  expect(await typesIn(personal.id)).toEqual(shared)

  // Another password is another login.
  const [copyId] = await copyEntities(entities, { ids: [hosts[0]!.id], targetVaultId: team.id })
  await save({ ...identity, password: 'changed' })
  await copyEntities(entities, { ids: [hosts[1]!.id], targetVaultId: team.id })
  expect(await app.hosts.resolve(copyId!)).toMatchObject({ effectivePassword: { value: 'hunter2' } })
  // Empty objects match any record, so this compares only the counts: two identities, since the
  // passwords differ, and one key, since the key did not change.
  expect([await entities.list('identity', team.id), await entities.list('key', team.id)]).toMatchObject([
    [{}, {}],
    [{}],
  ])
})

test("the person's own login and last folder, saved workspaces and a cloud group's credentials follow a move", async () => {
  const { entities, team, personal, store, app } = profile
  const group = groupIn(team, { cloudSync: { provider: 'aws-ec2', enabled: true } })
  const host = hostIn(team, { parentGroupId: group.id })
  await profile.save(group, host, credentialFor(host, personal, { password: 'mine' }))
  // Named as `cloudCredentialSecretNames` would name it. The name contains the id of the group, so
  // it has to be stored again under the new id.
  await store.secrets.set(`cloud:aws:${group.id}:accessKeyId`, 'AKIA')
  const spec = { kind: 'host', hostId: host.id, protocol: 'ssh' } as const
  const tab = {
    title: 'web',
    root: { type: 'pane', paneId: 'a', spec },
    viewMode: 'split',
    focusedPaneId: 'a',
  } as const
  await profile.save({ ...base(personal), type: 'workspace_template', name: 'work', tabs: [tab] })

  await app.settings.set({ lastSftpPaths: { [host.id]: { remote: '/srv' } } })

  const { id: vaultId } = await profile.addVault()
  await moveEntities(entities, { ids: [group.id], targetVaultId: vaultId })

  const [moved] = await entities.listAll('host')
  // The setting need not be updated yet when the move resolves, hence the polling.
  await expect.poll(() => app.settings.get().lastSftpPaths[moved!.id]).toEqual({ remote: '/srv' })
  const [workspace] = await entities.listAll('workspace_template')
  // The saved tab named no vault. Its host id is replaced, and the id of the new vault is added.
  expect(workspace!.tabs).toEqual([{ ...tab, root: { ...tab.root, spec: { ...spec, hostId: moved!.id, vaultId } } }])
  const login = { targetHostId: moved!.id, targetVaultId: vaultId, password: 'mine' }
  expect(await entities.listAll('personal_credential')).toMatchObject([login])
  expect(await store.secrets.get(`cloud:aws:${moved!.parentGroupId}:accessKeyId`)).toBe('AKIA')
  // The old secret goes with the deleted group, so it has to be copied before the originals are
  // deleted.
  expect(await store.secrets.get(`cloud:aws:${group.id}:accessKeyId`)).toBeNull()
})

test.each([
  ['an identity', {}, { username: 'root', password: 'hunter2' }],
  ['parts of an identity', { username: 'deploy' }, { username: 'deploy', password: 'hunter2' }],
])('what a moved host had from its groups goes along: %s', async (_name, own, login) => {
  const { entities, team, personal, app, save } = profile
  const key = keyIn(personal)
  const identity = identityIn(personal, { keyId: key.id, password: 'hunter2' })
  const proxy = { type: 'http', host: 'proxy', port: 3128, password: 'mine' } as const
  const outer = groupIn(personal, { config: { identityId: identity.id, proxy, sshPort: 2222 } })
  const inner = groupIn(personal, { parentGroupId: outer.id, config: { env: { A: 'b' } } })
  const host = hostIn(personal, { parentGroupId: inner.id, config: own })
  // Sets a port and a username that the host would inherit here if it had arrived with only its
  // own config.
  const target = groupIn(team, { config: { sshPort: 22, username: 'other' } })
  await save(key, identity, outer, inner, host, target)

  await moveEntities(entities, { ids: [host.id], targetVaultId: team.id, targetGroupId: target.id })

  const [moved] = await entities.list('host', team.id)
  const [movedKey] = await entities.list('key', team.id)
  // Port 2222 and the login of the old groups win over those of the new one. The password of the
  // proxy is kept because this is a move; a copy would arrive without it.
  expect(await app.hosts.resolve(moved!.id)).toMatchObject({
    effectiveUsername: { value: login.username },
    effectivePassword: { value: login.password },
    effectiveKeyId: { value: movedKey!.id },
    sshPort: { value: 2222 },
    env: { value: { A: 'b' } },
    proxy: { value: { password: 'mine' } },
    missingRefs: [],
  })
})

/**
 * `fields` comes last, so a test can replace any default, such as the user who wrote the entry.
 */
const connectionTo = (host: Host, fields: Partial<ConnectionHistory> = {}): ConnectionHistory => ({
  ...base({ id: host.vaultId }),
  type: 'connection_history',
  hostId: host.id,
  protocol: 'ssh',
  label: host.label,
  connectedAt: 5,
  ...fields,
})

test('a moved host keeps its history, but shares no command and takes over no other person’s entries', async () => {
  const { entities, team, personal, save } = profile
  const host = hostIn(personal)
  const command = { ...base(personal), type: 'command_history', hostId: host.id, command: 'x', executedAt: 5 } as const
  await save(host, connectionTo(host), command)
  await moveEntities(entities, { ids: [host.id], targetVaultId: team.id })
  const [shared] = await entities.list('host', team.id)
  // Matching an array also compares its length, so the entry has not stayed behind a second time
  // in the personal vault.
  expect(await entities.listAll('connection_history')).toMatchObject([
    { hostId: shared!.id, vaultId: team.id, connectedAt: 5 },
  ])
  expect(await entities.list('command_history', team.id)).toEqual([])

  const [me, other] = [newId(), newId()]
  // The entry at 7 bears the id of another user. On the way back it is left out, while the one at
  // 5 goes along.
  await save(connectionTo(shared!, { updatedBy: other, connectedAt: 7 }))
  await moveEntities(entities, { ids: [shared!.id], targetVaultId: personal.id }, { me })
  expect(await entities.list('connection_history', personal.id)).toMatchObject([{ connectedAt: 5 }])
})

test('the deletion of a moved host waits for its copy to be sent, that of its history does not', async () => {
  const { entities, team, personal, store, save } = profile
  const host = hostIn(personal)
  await save(host, connectionTo(host))
  const { newIds } = await moveEntities(entities, { ids: [host.id], targetVaultId: team.id })
  // The list holds a single pair, the old and the new id of the host. The entry of its history was
  // moved too, but is not waiting.
  expect(await waitingMoves(store, new Set([team.id]))).toEqual([[host.id, newIds.get(host.id)]])
  // Earlier versions, which can open the same profile, read only this form. Without it they lose a refused move.
  expect(await store.meta.get('moves.unsent')).toMatchObject(Object.fromEntries(newIds))
})

test('an undone move leaves everything as it was, unless somebody has changed what was moved', async () => {
  const { entities, team, personal, store } = profile
  const { web, key } = await savedGroup()
  // Refers to `web` from outside the move. After the undo, its chain must lead to `web` again.
  const through = hostIn(personal, { config: { hostChain: [web.id] } })
  await profile.save(through, connectionTo(web))
  // Sorted by id, because records that were deleted and saved again need not come back in their
  // old order.
  const content = async () =>
    (await store.listItems()).map(contentOf).sort((a, b) => String(a['id']).localeCompare(String(b['id'])))
  const before = await content()
  const events: ChangeEvent[] = []
  // Subscribed only after the setup. A transaction is reported as one change, so the first event
  // is the move and the second its undoing.
  store.onChange((event) => events.push(event))
  const input = { ids: [web.id], targetVaultId: team.id, linkMode: 'move-links' as const }

  await undoMove(entities, await moveEntities(entities, input))
  // The undo saves the originals with the current time, so `updatedAt` is the one field that may
  // differ.
  expect(await content()).toEqual(before.map((record) => ({ ...record, updatedAt: expect.any(Number) })))
  expect(await typesIn(team.id)).toEqual([])
  const [there, back] = events.map(({ moved }) => moved!)
  // The two events map ids in opposite directions: old to new, then new to old. Together they lead
  // back to where they started.
  expect(back!.get(there!.get(web.id)!)).toBe(web.id)

  const move = await moveEntities(entities, input)
  const copyId = move.newIds.get(web.id)!
  // Stands for an edit by somebody else. The parent group and the tags are cleared because they
  // belong to the personal vault.
  await entities.save({ ...web, id: copyId, vaultId: team.id, parentGroupId: null, tagIds: [], notes: 'mine' })
  await expect(undoMove(entities, move)).rejects.toMatchObject({ code: 'CONFLICT' })
  expect(await entities.get(copyId)).toMatchObject({ notes: 'mine' })
  // The key has never left, despite `move-links`: the group of `web` stayed behind and still uses
  // the identity, which uses the key.
  expect(await entities.get(key.id)).toBeDefined()
})

test('an undone move keeps what a colleague has saved where the record was, but no older version', async () => {
  const { entities, team, personal, store, save } = profile
  const ids = (await save(hostIn(team), hostIn(team, { notes: 'newest' }))).map(({ id }) => id)
  const move = await moveEntities(entities, { ids, targetVaultId: personal.id })
  const [edited, older] = ids.map((id) => move.originals.find((original) => original.id === id))
  for (const [record, later] of [
    [edited, 1],
    [older, -1],
  ] as const) {
    // Both records get the same notes, so only the time tells them apart. One millisecond later
    // than the original counts as a newer edit and is kept; one earlier is overwritten by the
    // original.
    const returned = Object.assign({}, record, { notes: 'returned', updatedAt: record!.updatedAt + later })
    await store.putItem(returned, { fromSync: { revision: 9 } })
  }
  await undoMove(entities, move)
  expect(await entities.get(edited!.id)).toMatchObject({ notes: 'returned' })
  expect(await entities.get(older!.id)).toMatchObject({ notes: 'newest' })
  // The copies are deleted in both cases, also where the original was not written back.
  expect(await entities.list('host', personal.id)).toEqual([])
})

test('tags with the same name from two vaults are merged', async () => {
  const { entities, team, personal } = profile
  const target = await profile.addVault()
  const tags = await profile.save(tagIn(personal, 'db'), tagIn(team, 'DB'))
  // Each host is created in the vault of its own tag, so the copy has two source vaults.
  const hosts = await profile.save(...tags.map((tag) => hostIn({ id: tag.vaultId }, { tagIds: [tag.id] })))
  await copyEntities(entities, { ids: hosts.map(({ id }) => id), targetVaultId: target.id })
  const [tag] = await entities.list('tag', target.id)
  // If both tags had been copied, one of the hosts would refer to the second and not match.
  expect(await entities.list('host', target.id)).toMatchObject([{ tagIds: [tag!.id] }, { tagIds: [tag!.id] }])
})

test('a refused copy changes nothing', async () => {
  const { entities, team, personal, store } = profile
  const { web, group } = await savedGroup()
  const [rule] = await entities.listAll('port_forward_rule')
  const hardware = keyIn(personal, { keyType: 'hardware' })
  const shared = hostIn(team)
  const credential = credentialFor(shared, personal)
  await profile.save(hardware, shared, credential)
  await profile.setPolicy(team, { 'items.copyOut': 'sameTeamOnly' })
  // Taken after all the setup, so that any difference later comes from a refused move.
  const before = await store.listItems()

  // Each row has the record, the target vault, a part of the message and, in the last one, a
  // target group. That group is in the personal vault, so it cannot be found in the team vault.
  const refusals: [Entity, string, string, string?][] = [
    [rule!, team.id, 'only move together with its host'],
    [hardware, team.id, 'Hardware keys stay'],
    [credential, team.id, 'Personal credentials cannot'],
    [web, personal.id, 'already in the target vault'],
    [shared, personal.id, "keeps this team's items in the team"],
    [web, team.id, 'in another vault', group.id],
  ]
  for (const [{ id }, targetVaultId, message, targetGroupId] of refusals)
    await expect(moveEntities(entities, { ids: [id], targetVaultId, targetGroupId })).rejects.toThrow(message)
  expect(await store.listItems()).toEqual(before)

  // The policy compares teams, not vaults: another vault of the same team is allowed.
  const sibling = await profile.addVault({ teamId: team.teamId })
  await moveEntities(entities, { ids: [shared.id], targetVaultId: sibling.id })
  expect(await typesIn(sibling.id)).toEqual(['host'])
})
