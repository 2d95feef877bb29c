/*
 * Covers bulk edits, moves and undo, with the weight on what a record keeps when it leaves its
 * group. Each test opens its own profile, saves linked records and calls the operations through
 * `entities`. Results are checked in two ways: by the stored records, and by the route and login
 * that a connection would get. Inverses are fed back into `undo`, both at once and after other
 * edits have come between.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { InverseOp } from '#contract/ipc/views/entities'
import { type Profile, openProfile } from '../../../test/profile/profile.ts'
import { groupIn, hostIn, identityIn, keyIn, tagIn } from '../../../test/profile/records.ts'
import { bulkEditHosts, moveToGroup, undo } from './host-edits.ts'

let profile: Profile
beforeEach(async () => void (profile = await openProfile()))
afterEach(() => profile.app.close())

/**
 * The time of the last update is left out because an undo is a further write and need not bring
 * the old time back.
 */
const library = async () => (await profile.store.listItems()).map(({ updatedAt: _updatedAt, ...record }) => record)

test('a bulk edit can be undone exactly, and redone', async () => {
  const { entities, personal } = profile
  const [kept, dropped, added] = [tagIn(personal, 'kept'), tagIn(personal, 'dropped'), tagIn(personal, 'added')]
  const identity = identityIn(personal)
  const key = keyIn(personal)
  const group = groupIn(personal)
  const one = hostIn(personal, { tagIds: [dropped.id, kept.id], config: { sshPort: 2222, password: 'hunter2' } })
  const two = hostIn(personal, { config: { identityId: identity.id } })
  await profile.save(kept, dropped, added, identity, key, group, one, two)
  const before = await library()

  // The key is set while the identity becomes null, so both hosts end with a stored null next to a
  // key id. The port is inherited instead, which takes 2222 out of the first host's config.
  const inverse = await bulkEditHosts(entities, [one.id, two.id, one.id], {
    addTagIds: [added.id, dropped.id],
    removeTagIds: [dropped.id],
    identityId: null,
    keyId: key.id,
    sshPort: 'inherit',
    parentGroupId: group.id,
  })
  const after = await library()
  expect(
    (await entities.listAll('host')).map(({ tagIds, config, parentGroupId }) => [tagIds, config, parentGroupId]),
  ).toEqual([
    [[kept.id, added.id], { identityId: null, keyId: key.id, password: 'hunter2' }, group.id],
    [[added.id], { identityId: null, keyId: key.id }, group.id],
  ])
  expect(JSON.stringify(inverse)).not.toContain('hunter2')

  // The first undo must restore the tag order `[dropped, kept]` as well, since the comparison with
  // `before` is sensitive to order.
  const redo = await undo(entities, inverse)
  expect(await library()).toEqual(before)
  await undo(entities, redo)
  expect(await library()).toEqual(after)
})

test('an undo takes back only what it undoes, not what was edited since', async () => {
  const { entities, personal } = profile
  const [kept, added, later] = [tagIn(personal, 'kept'), tagIn(personal, 'added'), tagIn(personal, 'later')]
  const [first, second] = [groupIn(personal), groupIn(personal)]
  const [host, moved] = [hostIn(personal, { tagIds: [kept.id] }), hostIn(personal)]
  await profile.save(kept, added, later, first, second, host, moved)

  const tagged = await bulkEditHosts(entities, [host.id], { addTagIds: [added.id], sshPort: 2222 })
  // This edit touches the same host after the one to be undone: it adds another tag, replaces port
  // 2222 with 2200 and sets a group.
  await bulkEditHosts(entities, [host.id], { addTagIds: [later.id], sshPort: 2200, parentGroupId: first.id })
  // The port is no longer the 2222 that the undone edit had set, so it stays 2200. Of the tags,
  // `added` goes and `later` stays.
  await undo(entities, tagged)
  expect(await entities.get(host.id)).toMatchObject({
    tagIds: [kept.id, later.id],
    parentGroupId: first.id,
    config: { sshPort: 2200 },
  })

  const toFirst = await moveToGroup(entities, [moved.id], first.id)
  await moveToGroup(entities, [moved.id], second.id)
  // The undo expects the host in `first` but finds it in `second`. Nothing is left to take back,
  // so it fails instead of reporting success.
  await expect(undo(entities, toFirst)).rejects.toMatchObject({ code: 'CONFLICT' })
  expect(await entities.get(moved.id)).toMatchObject({ parentGroupId: second.id })
})

test('two groups can be swapped in one step, and deleted records are skipped', async () => {
  const { entities, personal } = profile
  const outer = groupIn(personal)
  const inner = groupIn(personal, { parentGroupId: outer.id })
  await profile.save(outer, inner)
  // Going through `undo` lets two groups get different parents in one operation, which
  // `moveToGroup` can't do with its single target. The third id was never saved and is skipped.
  const inverse = await undo(entities, {
    kind: 'setParent',
    changes: [
      { id: outer.id, from: null, to: inner.id, clear: [] },
      { id: inner.id, from: outer.id, to: null, clear: [] },
      { id: hostIn(personal).id, from: null, to: null, clear: [] },
    ],
  })
  expect(await entities.listAll('group')).toMatchObject([{ parentGroupId: inner.id }, { parentGroupId: null }])
  await undo(entities, inverse)
  expect(await entities.listAll('group')).toMatchObject([{ parentGroupId: null }, { parentGroupId: outer.id }])
})

test('an edit that fails anywhere changes no host', async () => {
  const { entities, personal, team } = profile
  const outer = groupIn(personal)
  const inner = groupIn(personal, { parentGroupId: outer.id })
  const tags = Array.from({ length: 65 }, (_, index) => tagIn(personal, String(index)))
  const [plain, full, shared] = [
    hostIn(personal),
    hostIn(personal, { tagIds: tags.slice(1).map(({ id }) => id) }),
    hostIn(team),
  ]
  await profile.save(outer, inner, ...tags, plain, full, shared)
  const before = await profile.store.listItems()

  // Functions delay each call until the loop awaits it, so the refusals run one after another on
  // the same unchanged records.
  const refusals = [
    [() => moveToGroup(entities, [plain.id, outer.id], inner.id), 'under its own descendant'],
    [() => moveToGroup(entities, [plain.id, shared.id], inner.id), 'only hold items of its own vault'],
    [() => moveToGroup(entities, [plain.id], full.id), 'Parent group not found'],
    [() => bulkEditHosts(entities, [plain.id, shared.id], {}), 'one vault at a time'],
    [() => bulkEditHosts(entities, [shared.id], { parentGroupId: outer.id }), 'in another vault'],
    [() => bulkEditHosts(entities, [plain.id], { identityId: outer.id }), 'Identity not found'],
    [() => bulkEditHosts(entities, [plain.id, full.id], { addTagIds: [tags[0]!.id] }), 'Invalid entity'],
  ] as const
  for (const [edit, message] of refusals) await expect(edit()).rejects.toThrow(message)
  expect(await profile.store.listItems()).toEqual(before)
})

test('a host or group that leaves its group is still reached as before, whichever way it leaves', async () => {
  const { entities, personal, app, save } = profile
  const gate = hostIn(personal, { label: 'gate' })
  // The password sits in the proxy, so a host that takes over the group's proxy also takes over a
  // secret. The inverse may name the field but must not contain its value.
  const proxy = { type: 'socks5', host: 'proxy', port: 1080, password: 'hunter2' } as const
  // This group has a route and port that differ from those of `outer`: an empty chain and 2200.
  // Falling back to it by mistake would therefore show in `routeOf`.
  const top = groupIn(personal, { config: { sshPort: 2200, hostChain: [] } })
  const config = { hostChain: [gate.id], proxy, sshPort: 2222, username: 'ops' }
  const outer = groupIn(personal, { parentGroupId: top.id, config })
  const inner = groupIn(personal, { parentGroupId: outer.id })
  const identity = identityIn(personal, { username: 'root' })
  const direct = groupIn(personal, { config: { hostChain: [], proxy: null, identityId: identity.id } })
  const host = hostIn(personal, { parentGroupId: inner.id })
  await save(gate, identity, top, outer, inner, direct, host)
  // Resolves the host as for a connection, so the checks hold no matter whether a value comes from
  // the host or from a group.
  const routeOf = async () => {
    const { hops, resolved } = await app.hosts.buildConnectContext(host.id)
    return [hops.map((hop) => hop.host.label), resolved.proxy.value, resolved.sshPort.value, resolved.username.value]
  }
  const before = await library()

  const ways: (() => Promise<InverseOp>)[] = [
    () => moveToGroup(entities, [host.id], null),
    () => moveToGroup(entities, [inner.id], null),
    () => bulkEditHosts(entities, [host.id], { parentGroupId: null }),
  ]
  // Every way is undone before the next one starts, so all three leave from the same state.
  for (const leave of ways) {
    const inverse = await leave()
    expect(await routeOf()).toEqual([['gate'], proxy, 2222, 'ops'])
    expect(JSON.stringify(inverse)).not.toContain('hunter2')
    await undo(entities, inverse)
    expect(await library()).toEqual(before)
  }
  // The new group has a route and a login of its own.
  const inverse = await moveToGroup(entities, [host.id], direct.id)
  // `direct` sets no port, so 2222 from the former group remains. Its empty chain, null proxy and
  // identity replace the former route and the user `ops`.
  expect(await routeOf()).toEqual([[], null, 2222, 'root'])
  await undo(entities, inverse)

  // Nobody has chosen the group above it as its new place, so that one's route does not replace it.
  await entities.delete([inner.id, outer.id])
  // The host now lies in `top`, yet keeps port 2222 and the jump host rather than taking 2200 and
  // the empty chain.
  expect(await routeOf()).toEqual([['gate'], proxy, 2222, 'ops'])
  expect(await entities.get(host.id)).toMatchObject({ parentGroupId: top.id })
  await entities.delete([gate.id, top.id])
  expect(await entities.get(host.id)).toMatchObject({ parentGroupId: null, config: { hostChain: [gate.id], proxy } })
  // The chain still names the deleted jump host. Connecting must fail, since going on without it
  // would silently take another way.
  await expect(routeOf()).rejects.toMatchObject({ code: 'CHAIN_MISSING' })
})

test('a jump host that leaves the group which it serves keeps its own port, login and way', async () => {
  const { entities, personal, save } = profile
  const group = groupIn(personal, { config: { sshPort: 2222, username: 'ops' } })
  const identity = identityIn(personal)
  const config = { sshPort: 22, identityId: identity.id }
  const host = hostIn(personal, { parentGroupId: group.id, config })
  // Group and host refer to each other, so the group is saved first without its chain and again
  // once the host exists.
  await save(identity, group, host, { ...group, config: { ...group.config, hostChain: [host.id] } })
  await moveToGroup(entities, [host.id], null)
  // The config stays as it was: port 22 instead of the group's 2222, no `ops` beside the identity,
  // and no chain that would lead the host through itself.
  expect(await entities.get(host.id)).toHaveProperty('config', config)
})
