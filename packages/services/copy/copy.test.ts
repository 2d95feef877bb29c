import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Entity } from '#core-model/records/entities'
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
import { copyEntities, moveEntities } from './copy.ts'

let profile: Profile
beforeEach(async () => void (profile = await openProfile()))
afterEach(() => profile.app.close())

const typesIn = async (vaultId: string) => (await profile.store.listItems({ vaultId })).map(({ type }) => type).sort()

/** A group whose jump host is one of its own hosts, with all kinds of records that a host can use. */
async function savedGroup() {
  const { personal, entities } = profile
  const key = keyIn(personal)
  const identity = identityIn(personal, { keyId: key.id, password: 'hunter2' })
  const tag = tagIn(personal, 'Prod')
  const group = groupIn(personal, { config: { identityId: identity.id } })
  const inner = groupIn(personal, { name: 'inner', parentGroupId: group.id })
  const bastion = hostIn(personal, { label: 'bastion', parentGroupId: group.id })
  const proxy = { type: 'socks5', host: 'proxy', port: 1080, password: 'mine' } as const
  const web = hostIn(personal, { parentGroupId: inner.id, tagIds: [tag.id], config: { proxy } })
  await profile.save(key, certificateFor(key), identity, tag, group, inner, bastion, web, ruleFor(web))
  await entities.save({ ...group, config: { ...group.config, hostChain: [bastion.id] } })
  return { key, identity, group, web }
}

test('a copied group connects like the original, without references to it', async () => {
  const { entities, team, personal, app } = profile
  const { group } = await savedGroup()
  const [namesake] = await profile.save(tagIn(team, ' prod'))
  const sourceIds = (await profile.store.listItems({ vaultId: personal.id })).map(({ id }) => id)

  const [copyId] = await copyEntities(entities, { ids: [group.id], targetVaultId: team.id })

  expect(await typesIn(team.id)).toEqual(await typesIn(personal.id))
  const copies = JSON.stringify(await profile.store.listItems({ vaultId: team.id }))
  expect(sourceIds.filter((id) => copies.includes(id))).toEqual([])
  expect(await entities.get(copyId!)).toMatchObject({ name: 'servers', parentGroupId: null })
  const web = (await entities.list('host', team.id)).find(({ label }) => label === 'web')!
  expect(web.tagIds).toEqual([namesake!.id])
  expect(await app.hosts.buildConnectContext(web.id)).toMatchObject({
    hops: [{ host: { label: 'bastion', vaultId: team.id } }],
    keys: [{ vaultId: team.id }],
    certificates: [{ vaultId: team.id }],
  })
})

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
  expect(await entities.get(copies[1]!)).toMatchObject({ config: { proxy: { host: 'proxy' } } })
  expect(JSON.stringify(await profile.store.listItems({ vaultId: team.id }))).not.toContain('hunter2')
  // The new group has a route of its own.
  const input = { ids: [inside.id], targetVaultId: team.id, targetGroupId: target.id }
  const [arrived] = await copyEntities(entities, input)
  expect(await app.hosts.buildConnectContext(arrived!)).toMatchObject({ hops: [] })
})

test('a copy can keep the login personal: no secret is shared, and it still logs in', async () => {
  const { entities, team, app } = profile
  const { group, key } = await savedGroup()
  await moveEntities(entities, { ids: [group.id], targetVaultId: team.id, linkMode: 'keep-personal' })

  expect(JSON.stringify(await profile.store.listItems({ vaultId: team.id }))).not.toMatch(/hunter2|mine|private half/)
  const web = (await entities.listAll('host')).find(({ label }) => label === 'web')!
  expect(await app.hosts.resolve(web.id)).toMatchObject({
    effectiveUsername: { value: 'root' },
    effectivePassword: { value: 'hunter2' },
    effectiveKeyId: { value: key.id },
  })
})

test('moving hosts also moves the credentials that nothing else uses', async () => {
  const { entities, team, personal } = profile
  const { group, key } = await savedGroup()
  await profile.save(hostIn(personal, { config: { keyId: key.id } }))
  await moveEntities(entities, { ids: [group.id], targetVaultId: team.id, linkMode: 'move-links' })
  expect(await typesIn(personal.id)).toEqual(['certificate', 'host', 'key', 'tag'])
})

test("the person's own login, saved workspaces and a cloud group's credentials follow a move", async () => {
  const { entities, team, personal, store } = profile
  const group = groupIn(team, { cloudSync: { provider: 'aws-ec2', enabled: true } })
  const host = hostIn(team, { parentGroupId: group.id })
  await profile.save(group, host, credentialFor(host, personal, { password: 'mine' }))
  await store.secrets.set(`cloud:aws:${group.id}:accessKeyId`, 'AKIA')
  const spec = { kind: 'host', hostId: host.id, protocol: 'ssh' } as const
  const tab = {
    title: 'web',
    root: { type: 'pane', paneId: 'a', spec },
    viewMode: 'split',
    focusedPaneId: 'a',
  } as const
  await profile.save({ ...base(personal), type: 'workspace_template', name: 'work', tabs: [tab] })

  await moveEntities(entities, { ids: [group.id], targetVaultId: (await profile.addVault()).id })

  const [moved] = await entities.listAll('host')
  const [workspace] = await entities.listAll('workspace_template')
  expect(workspace!.tabs).toEqual([{ ...tab, root: { ...tab.root, spec: { ...spec, hostId: moved!.id } } }])
  expect(await entities.listAll('personal_credential')).toMatchObject([{ targetHostId: moved!.id, password: 'mine' }])
  expect(await store.secrets.get(`cloud:aws:${moved!.parentGroupId}:accessKeyId`)).toBe('AKIA')
  expect(await store.secrets.get(`cloud:aws:${group.id}:accessKeyId`)).toBeNull()
})

test('tags with the same name from two vaults are merged', async () => {
  const { entities, team, personal } = profile
  const target = await profile.addVault()
  const tags = await profile.save(tagIn(personal, 'db'), tagIn(team, 'DB'))
  const hosts = await profile.save(...tags.map((tag) => hostIn({ id: tag.vaultId }, { tagIds: [tag.id] })))
  await copyEntities(entities, { ids: hosts.map(({ id }) => id), targetVaultId: target.id })
  const [tag] = await entities.list('tag', target.id)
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
  const before = await store.listItems()

  const refusals: [Entity, string, string, string?][] = [
    [rule!, team.id, 'only move together with its host'],
    [hardware, team.id, 'Hardware keys stay'],
    [credential, team.id, 'Personal credentials cannot'],
    [web, personal.id, 'already in the target vault'],
    [shared, personal.id, 'keeps this team’s items in the team'],
    [web, team.id, 'in a different vault', group.id],
  ]
  for (const [{ id }, targetVaultId, message, targetGroupId] of refusals)
    await expect(moveEntities(entities, { ids: [id], targetVaultId, targetGroupId })).rejects.toThrow(message)
  expect(await store.listItems()).toEqual(before)

  const sibling = await profile.addVault({ teamId: team.teamId })
  await moveEntities(entities, { ids: [shared.id], targetVaultId: sibling.id })
  expect(await typesIn(sibling.id)).toEqual(['host'])
})
