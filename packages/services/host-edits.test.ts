/*
 * Runs bulk edits, moves and undo on a profile opened anew for each test. Records are saved first,
 * an operation goes through `entities`, and the result is read back and compared with the state
 * before it. The inverse that an operation returns is itself passed to `undo`, whose own result
 * serves as the redo.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Profile, openProfile } from '../../test/profile/profile.ts'
import { groupIn, hostIn, identityIn, tagIn } from '../../test/profile/records.ts'
import { bulkEditHosts, moveToGroup, undo } from './host-edits.ts'

let profile: Profile
beforeEach(async () => void (profile = await openProfile()))
afterEach(() => profile.app.close())

/**
 * Without `updatedAt`, two states count as equal when their records differ in nothing but that
 * time.
 */
const library = async () => (await profile.store.listItems()).map(({ updatedAt: _updatedAt, ...record }) => record)

test('a bulk edit can be undone exactly, and redone', async () => {
  const { entities, personal } = profile
  const [kept, dropped, added] = [tagIn(personal, 'kept'), tagIn(personal, 'dropped'), tagIn(personal, 'added')]
  const identity = identityIn(personal)
  const group = groupIn(personal)
  const one = hostIn(personal, { tagIds: [dropped.id, kept.id], config: { sshPort: 2222, password: 'hunter2' } })
  const two = hostIn(personal, { config: { identityId: identity.id } })
  await profile.save(kept, dropped, added, identity, group, one, two)
  const before = await library()

  // Host `one` is named twice and tag `dropped` is both added and removed. The expected lists
  // below show that removal wins and that a repeated id does no harm.
  const inverse = await bulkEditHosts(entities, [one.id, two.id, one.id], {
    addTagIds: [added.id, dropped.id],
    removeTagIds: [dropped.id],
    identityId: null,
    sshPort: 'inherit',
    parentGroupId: group.id,
  })
  const after = await library()
  expect(
    (await entities.listAll('host')).map(({ tagIds, config, parentGroupId }) => [tagIds, config, parentGroupId]),
  ).toEqual([
    [[kept.id, added.id], { identityId: null, password: 'hunter2' }, group.id],
    [[added.id], { identityId: null }, group.id],
  ])
  // The inverse holds the edited fields, not whole host records, so a password must not get into
  // it.
  expect(JSON.stringify(inverse)).not.toContain('hunter2')

  const redo = await undo(entities, inverse)
  expect(await library()).toEqual(before)
  await undo(entities, redo)
  expect(await library()).toEqual(after)
})

test('two groups can be swapped in one step, and deleted records are skipped', async () => {
  const { entities, personal } = profile
  const outer = groupIn(personal)
  const inner = groupIn(personal, { parentGroupId: outer.id })
  await profile.save(outer, inner)
  // Inner starts below outer. After the first change alone, each would be the other's parent, so
  // the pair is valid just as a whole.
  const changes = [
    { id: outer.id, parentGroupId: inner.id },
    { id: inner.id, parentGroupId: null },
  ]
  // The host in the last change was never saved, which stands for a record deleted in the
  // meantime.
  const inverse = await undo(entities, {
    kind: 'setParent',
    changes: [...changes, { id: hostIn(personal).id, parentGroupId: null }],
  })
  expect(await entities.listAll('group')).toMatchObject(changes)
  await undo(entities, inverse)
  expect(await entities.listAll('group')).toMatchObject([{ parentGroupId: null }, { parentGroupId: outer.id }])
})

test('an edit that fails anywhere changes no host', async () => {
  const { entities, personal, team } = profile
  const outer = groupIn(personal)
  const inner = groupIn(personal, { parentGroupId: outer.id })
  // Host `full` gets 64 of these 65 tags. Adding `tags[0]` makes 65, which is refused as an
  // invalid entity.
  const tags = Array.from({ length: 65 }, (_, index) => tagIn(personal, String(index)))
  const [plain, full, shared] = [
    hostIn(personal),
    hostIn(personal, { tagIds: tags.slice(1).map(({ id }) => id) }),
    hostIn(team),
  ]
  await profile.save(outer, inner, ...tags, plain, full, shared)
  const before = await profile.store.listItems()

  const refusals = [
    [() => moveToGroup(entities, [plain.id, outer.id], inner.id), 'under its own descendant'],
    [() => moveToGroup(entities, [plain.id, shared.id], inner.id), 'only hold items of its own vault'],
    [() => moveToGroup(entities, [plain.id], full.id), 'Parent group not found'],
    [() => bulkEditHosts(entities, [plain.id, shared.id], {}), 'one vault at a time'],
    [() => bulkEditHosts(entities, [shared.id], { parentGroupId: outer.id }), 'Group is in another vault'],
    [() => bulkEditHosts(entities, [plain.id], { identityId: outer.id }), 'Identity not found'],
    [() => bulkEditHosts(entities, [plain.id, full.id], { addTagIds: [tags[0]!.id] }), 'Invalid entity'],
  ] as const
  for (const [edit, message] of refusals) await expect(edit()).rejects.toThrow(message)
  // In the last refusal `plain` comes before `full`, so its edit must be taken back when `full`
  // fails. Times are compared here too.
  expect(await profile.store.listItems()).toEqual(before)
})
