/*
 * Tests how snapshots are taken, previewed, restored and pruned, mostly through a profile opened
 * in memory. The `files` map stands for the snapshot folder, so tests can inspect file contents,
 * cut them short or open them from a second profile. It is shared by the tests and emptied before
 * each one. The pruning rules are tested at the end without a profile, on plain objects with an
 * age in hours.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { newRecord } from '#core-model/ids'
import type { SnapshotReason } from '#core-model/records/snapshot-records'
import { openProfile, type Profile } from '../../../test/profile/profile.ts'
import { groupIn, hostIn, tagIn } from '../../../test/profile/records.ts'
import { readVaults } from '../backup/payload.ts'
import { previewRestore, restoreChosen } from '../backup/plan.ts'
import type { SnapshotStorage } from './folder.ts'
import { snapshotsToPrune } from './retention.ts'
import { SnapshotService } from './snapshots.ts'

const files = new Map<string, Uint8Array>()
const storage: SnapshotStorage = {
  list: async () => [...files].map(([name, { length }]) => ({ name, size: length })),
  read: async (name) => files.get(name)!,
  write: async (name, bytes) => void files.set(name, bytes),
  remove: async (name) => void files.delete(name),
}

let profile: Profile
let snapshots: SnapshotService
beforeEach(async () => {
  // Only the timers are faked. `Date` goes on as usual, so records and snapshots have real times.
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearTimeout', 'clearInterval'] })
  files.clear()
  profile = await openProfile(':memory:', { snapshots: { storage, appVersion: '1.0.0' } })
  snapshots = profile.app.snapshots
})
afterEach(async () => {
  await profile.app.close()
  vi.useRealTimers()
  // The spies sit on `storage`, which outlives a single test, so a failing `write` would otherwise
  // carry over to the next one.
  vi.restoreAllMocks()
})

const reasons = async () => (await snapshots.list()).map(({ reason }) => reason)

test('a restore returns the earlier state, and can itself be undone', async () => {
  const { personal, entities } = profile
  const group = groupIn(personal)
  // One host will be moved to another group and the other deleted. The label of the second is also
  // the text that must not appear in any file.
  const [changed, deleted] = [hostIn(personal, { parentGroupId: group.id }), hostIn(personal, { label: 'plain text' })]
  await profile.save(group, changed, deleted)
  const before = await readVaults(entities)
  const { id } = (await snapshots.create('manual'))!
  expect([...files.values()].map((bytes) => Buffer.from(bytes).toString()).join()).not.toContain('plain text')

  const newer = groupIn(personal)
  await profile.save(newer, { ...changed, parentGroupId: newer.id })
  await entities.delete([deleted.id])
  const after = await readVaults(entities)

  // The deleted host is added again and the moved one changed. What is removed is the group
  // `newer`, so it counts in `total` but not in `hosts`.
  const counts = { isShared: false, add: { hosts: 1 }, change: { hosts: 1 }, remove: { hosts: 0, total: 1 } }
  expect(await snapshots.preview(id)).toMatchObject({ vaults: [counts] })
  // `undoId` names a snapshot of the state just before the restore, so restoring that one must
  // lead back to `after`.
  const { undoId, ...done } = await snapshots.restore(id)
  expect(done).toEqual({ added: 1, changed: 1, removed: 1, warnings: [] })
  expect(await readVaults(entities)).toEqual(before)
  await snapshots.restore(undoId)
  expect(await readVaults(entities)).toEqual(after)
})

test('a snapshot holds no history, and restoring one leaves the history as it is, also one that has some', async () => {
  const { app, personal, entities } = profile
  const run = (command: string) => app.history.addCommand({ vaultId: personal.id, hostId: null, command })
  await run('uptime')
  const vaults = await readVaults(entities)
  const { id, counts } = (await snapshots.create('manual'))!
  await app.history.clear('command')
  await run('ls')
  // The total is 0 although a command had been run. The preview must also find nothing to do for
  // `vaults`, which were read before the history was cleared.
  expect([counts.total, await previewRestore(entities, { exportedAt: 0, vaults }, 'snapshot')]).toEqual([
    0,
    { vaults: [], refused: 0 },
  ])
  expect(await snapshots.restore(id)).toMatchObject({ added: 0, removed: 0 })
  // Only the later command is left: the restore neither brings `uptime` back nor removes `ls`.
  expect((await app.history.list('command')).map(({ command }) => command)).toEqual(['ls'])
})

test('what cannot be read in a snapshot is not deleted', async () => {
  const { personal, entities } = profile
  const host = hostIn(personal)
  await profile.save(host)
  // The entry has the id of the stored host but a type that cannot be read. Its id alone must keep
  // the host from being removed.
  const vaults = [{ vault: personal, entities: [{ type: 'hologram', id: host.id }] }]
  const choices = { vaultIds: [], extras: [] }
  await entities.transaction((inner) => restoreChosen(inner, { exportedAt: 0, vaults }, 'snapshot', choices))
  expect(await entities.get(host.id)).toMatchObject({ label: host.label })
})

test('what was added after the plan was shown stays', async () => {
  const { personal, entities } = profile
  const { id } = (await snapshots.create('manual'))!
  const [planned, late] = [hostIn(personal), hostIn(personal)]
  await profile.save(planned)
  // Taken before `late` is saved, so the list names only `planned`, although both hosts are
  // missing from the snapshot.
  const removeIds = (await snapshots.preview(id)).vaults.flatMap((vault) => vault.removeIds)
  await profile.save(late)
  expect(await snapshots.restore(id, { removeIds })).toMatchObject({ removed: 1 })
  expect((await entities.listAll('host')).map((host) => host.id)).toEqual([late.id])
})

test("a colleague's work in a shared vault is undone only if that vault is chosen", async () => {
  const { team, entities } = profile
  const host = hostIn(team)
  await profile.save(host)
  const { id } = (await snapshots.create('manual'))!
  // One host is changed and one added after the snapshot, so a full restore has one change and one
  // removal to make.
  await profile.save({ ...host, address: 'moved.example.com' }, hostIn(team))
  const count = async () => (await entities.listAll('host')).length

  expect(await snapshots.preview(id)).toMatchObject({ vaults: [{ id: team.id, isShared: true, remove: { hosts: 1 } }] })
  // Without a choice of vaults, the shared one is left alone and both hosts remain.
  expect(await snapshots.restore(id)).toMatchObject({ changed: 0, removed: 0 })
  expect(await count()).toBe(2)
  expect(await snapshots.restore(id, { vaultIds: [team.id] })).toMatchObject({ changed: 1, removed: 1 })
  expect(await count()).toBe(1)
})

test.each([
  ['before a sign-up are added to the new personal vault', { isAdded: true }, 0],
  ['while a sign-in moved them come back exactly', { isAdded: false }, 1],
])('the contents of a snapshot %s', async (_, shown, removed) => {
  const { personal, entities, store, addVault } = profile
  const host = hostIn(personal)
  await profile.save(host)
  const signIn = () => addVault({ kind: 'personal', teamId: null })
  // In the second case the account's vault exists before the snapshot is taken and is part of it.
  // In the first it is added only afterwards.
  const account = removed === 1 && (await signIn())
  const { id } = (await snapshots.create('manual'))!
  const { id: vaultId } = account || (await signIn())
  // Written straight to the store, because `save` refuses to change a record's vault.
  await store.putItem({ ...host, vaultId, label: 'renamed' }, { isMoved: true })
  await store.deleteVault(personal.id)
  // This host is in neither snapshot. It is removed only in the second case, where the snapshot
  // knows the vault; in the first, the old contents are added beside it.
  await profile.save(hostIn({ id: vaultId }))

  const { vaults, ...plan } = await snapshots.preview(id)
  expect(plan).toMatchObject(shown)
  expect(vaults.flatMap(({ removeIds }) => removeIds)).toHaveLength(removed)
  expect(await snapshots.restore(id)).toMatchObject({ added: 0, changed: 1, removed, warnings: [] })
  expect(await entities.get(host.id)).toMatchObject({ vaultId, label: host.label })
})

test('hosts keep their tags even if the names of tags were swapped since', async () => {
  const { personal, entities } = profile
  const [red, blue] = [tagIn(personal, 'red'), tagIn(personal, 'blue')]
  const host = hostIn(personal, { tagIds: [red.id, blue.id] })
  await profile.save(red, blue, host)
  const { id } = (await snapshots.create('manual'))!
  // Once red is gone, blue takes its name. Matching the snapshot's tags by name alone would
  // confuse the two.
  await entities.delete([red.id])
  await profile.save({ ...blue, name: 'red' })

  expect(await snapshots.restore(id)).toMatchObject({ warnings: [] })
  // The default satisfies the type checker, for which the first element may be undefined.
  const [{ tagIds } = host] = await entities.listAll('host')
  expect(await Promise.all(tagIds.map((tagId) => entities.get(tagId)))).toMatchObject([
    { name: 'red' },
    { name: 'blue' },
  ])
})

test('the recorded head of a team is never set back', async () => {
  const { id } = (await snapshots.create('manual'))!
  // Saved after the snapshot, so it is missing there like any later record, yet the restore must
  // not remove it.
  const [heads] = await profile.save({
    ...newRecord(profile.personal.id, 1),
    type: 'synced_settings',
    values: {},
    teamHeads: {},
  })
  await snapshots.restore(id)
  expect(await profile.entities.get(heads!.id)).toBeDefined()
})

test('if a snapshot cannot be read back, the operation that needs it fails, and no file is left', async () => {
  const { id } = (await snapshots.create('manual'))!
  await profile.save(hostIn(profile.personal))
  // The write succeeds but drops the last nine bytes, so the damage shows only when the file is
  // read back.
  vi.spyOn(storage, 'write').mockImplementation(async (name, bytes) => void files.set(name, bytes.slice(0, -9)))
  await expect(snapshots.restore(id)).rejects.toMatchObject({ code: 'SNAPSHOT_FAILED' })
  // The host was added after the snapshot. That it is still there shows that the restore stopped
  // before it changed anything.
  expect(await profile.entities.listAll('host')).toHaveLength(1)
  // The one file left is the first snapshot; the damaged one has been removed.
  expect([...files.keys()].filter((name) => name.startsWith('snap-'))).toHaveLength(1)

  vi.spyOn(storage, 'write').mockRejectedValue(Object.assign(new Error('write'), { code: 'ENOSPC' }))
  await expect(snapshots.create('manual')).rejects.toThrow(
    'The snapshot could not be written: No space left on the disk',
  )
})

test('a snapshot of a profile whose passphrase was forgotten is named as unreadable by the next one', async () => {
  const { id } = (await snapshots.create('manual'))!
  // Finds no stored secret, so the second profile sees the same files but lacks the first one's
  // key.
  const secrets = { get: async () => null, set: async () => {} }
  const next = await openProfile(':memory:', { secrets, snapshots: { storage, appVersion: '1.0.0' } })
  await expect(next.app.snapshots.preview(id)).rejects.toMatchObject({ code: 'SNAPSHOT_UNREADABLE' })
  await next.app.close()
})

test('a vault that this device may no longer store is removed from every snapshot', async () => {
  await profile.save(hostIn(profile.personal), hostIn(profile.team))
  const { id } = (await snapshots.create('manual'))!
  await profile.app.syncGuard().vaultAccessLost(profile.team.id)
  expect((await snapshots.read(id)).vaults).toMatchObject([{ vault: { kind: 'personal' } }])
  // The count falls from two hosts to one, because the team's section and its counts are gone from
  // the file.
  expect(await snapshots.list()).toMatchObject([{ counts: { hosts: 1 } }])
})

test('a snapshot is taken before an update, and once a day if something has changed', async () => {
  // Looks like the remains of an interrupted write, which opening the service must clear away.
  files.set('cut.tmp', new Uint8Array())
  // The same version twice: the first pass takes the update snapshot, the second must not add
  // another.
  for (const appVersion of ['2.0.0', '2.0.0']) {
    const later = new SnapshotService(profile.entities, { storage, appVersion })
    await later.opened(false)
    await later.close()
  }
  expect(await snapshots.list()).toMatchObject([{ reason: 'update', appVersion: '2.0.0', fromVersion: '1.0.0' }])
  expect(files.has('cut.tmp')).toBe(false)

  await profile.save(hostIn(profile.personal))
  await vi.advanceTimersByTimeAsync(60_000)
  // Polled, because the snapshot may still be in progress when the timer's callback returns.
  await expect.poll(reasons).toEqual(['daily', 'update'])
  expect(await profile.app.syncGuard().snapshot('sync')).toBeNull()
})

/**
 * Noon, so that 24 and 25 hours ago fall on the same day, yesterday. 144 hours ago is the seventh
 * day counting today and is still covered; 168 hours ago is the eighth and is not.
 */
const NOW = new Date(2026, 5, 15, 12).getTime()
const aged = (reason: SnapshotReason, hours: number[]) =>
  hours.map((age) => ({ reason, createdAt: NOW - age * 3_600_000, size: 10, age }))
const TEN = [0, 1, 2, 3, 4, 5, 6, 7, 8, 9]

// Each snapshot has size 10. With ages 0, 1, 2, 24 and 48 and a limit of 30, the total of 50 must
// fall by 20: 0, 24 and 48 are the newest of their days, so 2 goes first and then 1. With a limit
// of 1, the total stays above it, because the newest automatic snapshot and the manual ones are
// never given up.
test.each([
  ['the ten newest stay', aged('sync', [...TEN, 10, 11]), Infinity, [10, 11]],
  ['and the newest of each of seven days', aged('sync', [...TEN, 24, 25, 144, 168]), Infinity, [25, 168]],
  [
    'and all of the last week with a clock that is ahead',
    aged('sync', [...TEN.map((hour) => hour - 960), 48, 72, 168]),
    Infinity,
    [168],
  ],
  ['and three updates', [...aged('sync', TEN), ...aged('update', [500, 600, 700, 800])], Infinity, [800]],
  ['the oldest make room', [...aged('sync', [0, 1, 2]), ...aged('manual', [900])], 30, [2]],
  ['but not of a day before a busy one', aged('sync', [0, 1, 2, 24, 48]), 30, [1, 2]],
  ["but never the newest, nor a person's", [...aged('sync', [1, 2]), ...aged('manual', [0, 900])], 1, [2]],
])('%s', (_rule, all, maxBytes, pruned) => {
  // The result is ordered from newest to oldest, so the expected ages increase.
  expect(snapshotsToPrune(all, NOW, maxBytes).map(({ age }) => age)).toEqual(pruned)
})
