/*
 * Checks that no edit or deletion gets lost or undone when a server forgets what it had, an answer
 * does not arrive, or a profile goes back to an older copy. Most tests bring devices to a common
 * state, call `server.backUp()`, make changes that the server then loses by calling the returned
 * function, and compare what the devices list at the end. The order of the arguments of `sync` is
 * part of each scenario: it decides who reaches the server first, and a device named again at the
 * end picks up what the others have sent.
 */
import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { SyncPushChange } from '#contract/api/sync'
import { DAY_MS } from '#core-model/expiry'
import type { Entity } from '#core-model/records/entities'
import { hostIn, tagIn } from '../../../test/profile/records.ts'
import { signInAgain } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'
import { crypto, openProfile } from '../../../test/profile/profile.ts'
import { type Device, deviceOf, openDevice, sync, twoDevices } from '../../../test/servers/synced-device.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { joinLocalVaults } from '../account/join.ts'
import { detachAccount } from './detach.ts'
import { keepUnanswered, Marks } from './marks.ts'
import { createSyncEngine } from './sync-engine.ts'

/**
 * Saves the whole item, so a field that the caller does not set goes back to what the spread
 * object holds, not to what the store has. The new time is what makes it a later version.
 */
const edit = ({ store }: Device, item: Entity) => store.putItem({ ...item, updatedAt: Date.now() })
/**
 * Sorted as plain text, so expected lists must follow that order: "web (conflict): ours" comes
 * before "web: theirs", because a space sorts before a colon.
 */
const hosts = async ({ store }: Device) =>
  (await store.listItems({ type: 'host' })).map(({ label, notes }) => `${label}: ${notes}`).toSorted()

test('after a server was restored from a backup, each device sends the lost changes again', async () => {
  const { server, first, second, vault } = await twoDevices()
  const [edited, untouched] = ['edited', 'untouched'].map((label) => hostIn(vault, { label, notes: 'old' }))
  await first.store.putItems([{ entity: edited! }, { entity: untouched! }])
  await sync(first, second)
  // At this point the server has both hosts with the notes "old". The edit and the host that
  // follow are known only to the device that made them, so each can come back from that device
  // alone.
  const restore = server.backUp()
  await edit(first, { ...edited!, notes: 'new' })
  await sync(first)
  await second.store.putItem(hostIn(vault, { label: 'only on the second', notes: 'new' }))
  await sync(second)
  await restore()

  // The first device returns with a new edit, which must not hide the items that only the second one has.
  await first.store.putItem(hostIn(vault, { label: 'made since', notes: 'new' }))
  await sync(first, second, first)
  // A device without any earlier state shows what the server really holds now, not what the other
  // two still had in their own stores.
  const third = await deviceOf(server.url, await signInAgain(server, first.person))
  await sync(third)
  const all = ['edited: new', 'made since: new', 'only on the second: new', 'untouched: old']
  expect(await hosts(third)).toEqual(all)
  for (const device of [first, second]) {
    expect(await hosts(device)).toEqual(all)
    expect(device.engine.state).not.toHaveProperty('rolledBack', 1)
    // One more run must move nothing in either direction. Otherwise the devices would go on
    // sending the same items to each other.
    expect(await device.engine.syncNow()).toMatchObject({ pulled: 0, pushed: 0 })
  }
})

test('after the restore of a server whose clock had been ahead, devices still hear of each other', async () => {
  const { server, first, second, vault } = await twoDevices()
  // With one item per page, this device needs several pulls to catch up, so the recovery also has
  // to work across pages.
  const third = await deviceOf(server.url, await signInAgain(server, first.person), { timing: { pullLimit: 1 } })
  const add = ({ store }: Device, label: string) => store.putItem(hostIn(vault, { label, notes: 'made' }))
  await add(first, 'backed up')
  await sync(first, second, third)
  const restore = server.backUp()
  server.advance(400 * DAY_MS)
  await add(first, 'lost')
  await sync(first, third)
  // The third device has synced before this host exists. After the restore only the second device
  // has it, while "lost" is on both others.
  await add(second, 'lost too')
  await sync(second)
  server.advance(-400 * DAY_MS)
  await restore()
  // Everyone first adds a host and syncs alone, before the common round. The server thus already
  // has new items from some devices while others have not yet returned to it.
  for (const [device, label] of [
    [first, 'one'],
    [second, 'two'],
    [third, 'three'],
  ] as const) {
    await add(device, label)
    await sync(device)
  }
  await sync(first, second, third)
  const all = ['backed up', 'lost too', 'lost', 'one', 'three', 'two'].map((label) => `${label}: made`)
  for (const device of [first, second, third]) {
    expect(await hosts(device)).toEqual(all)
    expect(await device.engine.syncNow()).toMatchObject({ pulled: 0, pushed: 0 })
  }
})

test('a deletion counts although its device has a later revision, which the server has lost', async () => {
  const { first, second, vault } = await twoDevices()
  const tag = tagIn(vault, 'prod')
  await first.store.putItem(tag)
  await first.store.deleteItem(tag.id)
  await sync(first)
  // Stores the tag as if it had come from the server with a revision one day ahead. The plain save
  // after it keeps the same `updatedAt`, so it is no newer edit that could outlive the deletion.
  await second.store.putItem(tag, { fromSync: { revision: Date.now() + DAY_MS } })
  await second.store.putItem(tag)
  await sync(second)
  expect(await second.store.listItems({ type: 'tag' })).toEqual([])
})

test('if a server has lost two versions, the newer one wins, whichever device syncs first', async () => {
  const { server, first, second, vault } = await twoDevices()
  const host = hostIn(vault, { label: 'web', notes: 'old' })
  await first.store.putItem(host)
  await sync(first, second)
  const restore = server.backUp()
  await edit(first, { ...host, notes: 'new' })
  await sync(first, second)
  await edit(first, { ...host, notes: 'newest' })
  await sync(first)
  await restore()
  // The second device comes first and can only bring back "new". The first one must still replace
  // that with "newest", and without a conflict copy, since "newest" was made from "new".
  await sync(second, first, second)
  for (const device of [first, second]) expect(await hosts(device)).toEqual(['web: newest'])
})

test('edits that a server has lost and those made since both survive, however many there are of each', async () => {
  const { server, first, second, vault } = await twoDevices()
  const third = await deviceOf(server.url, await signInAgain(server, first.person))
  // The counts differ so that the number of edits cannot decide. With 3 and 1, the lost side has
  // gone further than the version on the server; with 1 and 3, it is the other way round.
  const cases: [lost: number, since: number][] = [
    [1, 1],
    [3, 1],
    [1, 3],
  ]
  for (const [lost, since] of cases) {
    const host = hostIn(vault, { label: `${lost}/${since}`, notes: 'old' })
    await first.store.putItem(host)
    await sync(first, second, third)
    const restore = server.backUp()
    for (let n = 1; n <= lost; n++) {
      await edit(first, { ...host, notes: `lost ${n}` })
      await sync(first)
    }
    await restore()
    // The second device has never received the lost edits, so it continues from "old" and the two
    // lines of edits have only that version in common.
    for (let n = 1; n <= since; n++) {
      await edit(second, { ...host, notes: `made since ${n}` })
      await sync(second)
    }
    await sync(first, third, second, first)
    // What was made since keeps the label, and the lost side becomes the conflict copy. Only the
    // last edit of each side is expected: for 3 and 1 these are "lost 3" and "made since 1".
    const both = [`${lost}/${since} (conflict): lost ${lost}`, `${lost}/${since}: made since ${since}`]
    for (const device of [first, second, third]) {
      // Hosts of the earlier cases are still in the vault, hence the filter by label.
      expect((await hosts(device)).filter((text) => text.startsWith(`${lost}/${since}`))).toEqual(both)
      expect(device.engine.state).not.toHaveProperty('rolledBack')
    }
  }
})

test.each(['a newer', 'an older'])(
  'an edit that %s server has lost survives the deletion of the older version, and a lost deletion is repeated',
  async (age) => {
    const { server, proxy, first, second, vault } = await twoDevices()
    // It does not pass on what the author of a deletion had seen.
    if (age === 'an older')
      proxy.on('sync.pull', async (_, forward) => {
        const answer = await forward()
        if ('items' in answer.body) for (const item of answer.body.items) if (item.deleted) item.data = null
        return answer
      })
    const [edited, deleted] = ['edited', 'deleted'].map((label) => hostIn(vault, { label, notes: 'old' }))
    await first.store.putItems([{ entity: edited! }, { entity: deleted! }])
    await sync(first, second)
    const restore = server.backUp()
    await edit(first, { ...edited!, notes: 'new' })
    await first.store.deleteItem(deleted!.id)
    await sync(first)
    await restore()
    // This deletion was made with only "old" in view, so it does not cover the lost "new", which
    // has to survive as a conflict copy. The second device also still has the other host, which
    // disappears only if the first one repeats its deletion.
    await second.store.deleteItem(edited!.id)
    await sync(second, first, second)
    for (const device of [first, second]) expect(await hosts(device)).toEqual(['edited (conflict): new'])
  },
)

test('an edit that a server has lost does not return if whoever deleted the item had seen it', async () => {
  const { server, first, second, vault } = await twoDevices()
  const host = hostIn(vault, { label: 'web', notes: 'old' })
  await first.store.putItem(host)
  await sync(first, second)
  const restore = server.backUp()
  await edit(first, { ...host, notes: 'new' })
  // Both devices have "new" before the server loses it. The second one could therefore send it
  // again, but the deletion was made by a device that had seen it.
  await sync(first, second)
  await restore()
  await first.store.deleteItem(host.id)
  await sync(first, second, first)
  for (const device of [first, second]) expect(await hosts(device)).toEqual([])
})

test('a device that syncs late does not restore what was changed or deleted since', async () => {
  const { server, first, second, vault } = await twoDevices({ timing: { pullLimit: 2 } })
  const restore = server.backUp()
  const all = Array.from({ length: 6 }, (_, index) => hostIn(vault, { label: String(index), notes: 'old' }))
  await first.store.putItems(all.map((entity) => ({ entity })))
  await sync(second, first, second)
  // The backup was made before the hosts existed, so the server now has none of them. The next run
  // of the second device brings them back, and its deletion and edit then build on that.
  await restore()
  await sync(second)
  await second.store.deleteItem(all[0]!.id)
  await edit(second, { ...all[1]!, notes: 'new' })
  // The first device still has all six hosts as they were, and the server has lost them since. It
  // must take over the deletion and the edit instead of sending its own copies.
  await sync(second, first, second)
  for (const device of [first, second])
    expect(await hosts(device)).toEqual(['1: new', '2: old', '3: old', '4: old', '5: old'])
})

test('a deleted item stays deleted, unless somebody has edited it since', async () => {
  const { server, first, second, vault } = await twoDevices()
  const [one, other, edited] = ['one', 'other', 'edited'].map((label) => hostIn(vault, { label, notes: 'old' }))
  await first.store.putItems([one!, other!, edited!].map((entity) => ({ entity })))
  await sync(first, second)
  const third = await deviceOf(server.url, await signInAgain(server, first.person))
  await sync(third)
  const restore = server.backUp()
  await first.store.deleteItems([{ id: one!.id }, { id: edited!.id }])
  await sync(first, second)
  await second.store.deleteItem(other!.id)
  await sync(second, second)
  await restore()
  // The third device has not heard of any deletion. Its edit is later than the lost deletion of
  // this host and so outlives it, while the two hosts that it merely still has must go.
  await edit(third, { ...edited!, notes: 'new' })
  await sync(third, second, first, third, second)
  for (const device of [first, second, third]) expect(await hosts(device)).toEqual(['edited: new'])
})

test('of two deletions, the one counts that had seen the newer version', async () => {
  const { server, first, second, vault } = await twoDevices()
  const host = hostIn(vault, { label: 'web', notes: 'old' })
  await first.store.putItem(host)
  const third = await deviceOf(server.url, await signInAgain(server, first.person))
  await sync(first, second, third)
  const restore = server.backUp()
  await edit(first, { ...host, notes: 'new' })
  await sync(first, second)
  await restore()
  // This deletion reaches the server first but had seen only "old". If it were the one that
  // counts, the second device's "new" would not be covered and could return.
  await third.store.deleteItem(host.id)
  await sync(third)
  await first.store.deleteItem(host.id)
  await sync(first, second, third, first)
  for (const device of [first, second, third]) expect(await hosts(device)).toEqual([])
})

test('a deletion that waits for a person is not undone meanwhile', async () => {
  const { server, first, second, vault } = await twoDevices()
  const restore = server.backUp()
  const all = Array.from({ length: 6 }, () => hostIn(vault))
  await first.store.putItems(all.map((entity) => ({ entity })))
  await sync(first, second)
  await first.store.deleteItems(all.map(({ id }) => ({ id })))
  await sync(first, second)
  await restore()
  // The second device is still holding back the deletions, and the server has lost them together
  // with the hosts. In this run it must not treat its six hosts as lost items to be sent again, or
  // they would be back before the person answers.
  await sync(second)
  await second.engine.resolveHeld('apply')
  await sync(second, first)
  for (const device of [first, second]) expect(await hosts(device)).toEqual([])
})

test('a server that repeatedly claims losses cannot make an older version replace a newer one', async () => {
  const { server, proxy, first, vault } = await twoDevices()
  // The second device gets a proxy of its own, so that the two can be given different answers.
  const behind = await startHostileProxy(server.url)
  const second = await deviceOf(behind.url, await signInAgain(server, first.person))
  const host = hostIn(vault, { label: 'web', notes: 'old' })
  await first.store.putItem(host)
  await sync(first, second)
  await edit(second, { ...host, notes: 'new' })
  await sync(second)

  let revision = Date.now() + 1_000_000
  const given: SyncPushChange[] = []
  proxy.on('sync.pull', async () => {
    // The range covers every revision, so each pull tells the first device that all it has in the
    // vault was lost.
    const all = { after: '0', before: String(Number.MAX_SAFE_INTEGER) }
    const body = { items: [], cursors: { [vault.id]: String(++revision) }, hasMore: false, lost: { [vault.id]: [all] } }
    return { status: 200, body }
  })
  proxy.on('sync.push', async ({ body }) => {
    given.push(...body.changes)
    const results = body.changes.map(({ id }) => ({ id, status: 'ok' as const, revision: String(++revision) }))
    return { status: 200, body: { results } }
  })
  await sync(first, first, first)
  // One host and three runs: the device does send it again each time. These repeats must not make
  // the old version count as a newer one.
  expect(given).toHaveLength(3)
  behind.on('sync.pull', async () => {
    // Passes on the last repeat of "old" under a revision above all earlier ones. The second
    // device has to go by the version inside the item, not by the revision that the server states.
    const items = [{ ...given.at(-1)!, revision: String(++revision), updatedAt: 1 }]
    return { status: 200, body: { items, cursors: { [vault.id]: String(revision) }, hasMore: false } }
  })
  expect(await second.engine.syncNow()).toMatchObject({ quarantined: 1 })
  expect(await hosts(second)).toEqual(['web: new'])
})

test('a profile that is restored from an older copy repeats nothing that it has sent since', async () => {
  const { server, second, vault } = await twoDevices()
  const person = await signInAgain(server, second.person)
  const [path, copy] = ['now.db', 'copy.db'].map((name) => join(temporaryFolder(), name))
  // Opens the profile, does the work and closes it again, so that the database file is not in use
  // when it is copied or opened the next time.
  const during = async (file: string | undefined, work: (device: Device) => Promise<unknown>) => {
    const device = await openDevice(server.url, person, { path: file })
    await work(device)
    await device.close()
  }
  const [edited, deleted, made] = ['edited', 'deleted', 'made'].map((label) => hostIn(vault, { label, notes: 'old' }))
  await during(path, async (device) => {
    await device.store.putItems([{ entity: edited! }, { entity: deleted! }])
    await sync(device, second)
    for (const host of [edited!, deleted!]) await edit(device, { ...host, notes: 'new' })
    await device.store.putItem(made!)
  })
  // The copy is made while both edits and the new host are still unsent. When it is opened later,
  // it takes them for pending, although the original has sent them and gone on from there.
  copyFileSync(path!, copy!)
  await during(path, async (device) => {
    await sync(device)
    await edit(device, { ...edited!, notes: 'newer' })
    await device.store.deleteItems([{ id: deleted!.id }, { id: made!.id }])
    await sync(device, second)
  })
  await during(copy, async (device) => {
    // The copy must recognise its pending changes as outdated: "newer" has replaced its edit, and
    // the other two hosts have been deleted since.
    await sync(device, second)
    expect([await hosts(device), await hosts(second)]).toEqual([['edited: newer'], ['edited: newer']])
  })
})

/** The server gets what the device sends, but its answers are lost until the returned function is called. */
const loseAnswers = ({ proxy }: Awaited<ReturnType<typeof twoDevices>>) =>
  proxy.on('sync.push', async (_, forward) => {
    // The server has stored the changes by the time its answer is dropped, so the device cannot
    // know whether they arrived.
    await forward()
    return undefined
  })

test.each(['older', 'newer'])(
  'a host that was deleted before the answer to its first push arrived does not return with an %s server',
  async (age) => {
    const all = await twoDevices()
    const { server, first, second, vault } = all
    const beforeAll = server.backUp()
    const host = hostIn(vault, { label: 'web', notes: 'old' })
    await first.store.putItem(host)
    const stop = loseAnswers(all)
    await first.engine.syncNow()
    stop()
    await first.store.deleteItem(host.id)
    const beforeDeletion = server.backUp()
    if (age === 'newer') await sync(first)
    await sync(second)
    // The newer backup has the host but not its deletion, which was sent and is now lost. The
    // older one has neither, but the second device has received the host meanwhile and could send
    // it again.
    await (age === 'newer' ? beforeDeletion : beforeAll)()
    await sync(second, first, second, first)
    for (const device of [first, second]) expect(await hosts(device)).toEqual([])
  },
)

test.each(['new', 'edited'])(
  'a %s host that was sent without an answer, and deleted after a sign-out, does not return with the next sign-in',
  async (state) => {
    const all = await twoDevices()
    const { first, second, vault } = all
    const host = hostIn(vault, { label: 'web', notes: 'old' })
    await first.store.putItem(host)
    if (state === 'edited') {
      await sync(first, second)
      await edit(first, { ...host, notes: 'new' })
    }
    const stop = loseAnswers(all)
    await first.engine.syncNow()
    stop()
    // The second device now has what the first one never got an answer for. A later deletion
    // therefore has to reach it.
    await sync(second)
    first.engine.dispose()
    await detachAccount(first.store)
    // At this point the store belongs to no account. That the host was once sent must have
    // outlasted the sign-out, or its deletion would look like a purely local matter.
    await first.store.deleteItem(host.id)

    const { store, session, api, settings } = first
    // A new engine on the same store plays the next sign-in.
    const engine = createSyncEngine({ store, session, api, crypto, settings: () => settings })
    await engine.refreshVaults()
    await joinLocalVaults(store)
    const again = { ...first, engine }
    await sync(again, second, again, second)
    for (const device of [again, second]) expect(await hosts(device)).toEqual([])
  },
)

test('what was sent without an answer before the device left keeps its number, and later edits follow it', async () => {
  const { store, personal } = await openProfile()
  const host = hostIn(personal, { updatedAt: 5 })
  await keepUnanswered(store, { [host.id]: { updatedAt: 5, seq: 40 } })
  const marks = new Marks(store)
  // The same time means the same version, so it keeps number 40 instead of getting a new one. A
  // save at time 6 is a new version and lists the sent one in its past, as a pair of number and
  // time.
  expect(await marks.next(host, 'a')).toEqual({ updatedAt: 5, seq: 40, past: [] })
  expect(await marks.next({ ...host, updatedAt: 6 }, 'a')).toMatchObject({ updatedAt: 6, past: [[40, 5]] })
})

test('what is written into a host whose deletion is being sent survives the edit of another device', async () => {
  const all = await twoDevices()
  const { proxy, first, second, vault } = all
  const host = hostIn(vault, { label: 'web', notes: 'old' })
  await first.store.putItem(host)
  const stop = loseAnswers(all)
  await first.engine.syncNow()
  stop()
  await first.store.deleteItem(host.id)
  let pushes = 0
  const drop = proxy.on('sync.push', async (__, forward) => {
    // The first push carries the deletion and goes through. The later ones of this run get no
    // answer and are not forwarded, so the server does not hear of "ours" before the second device
    // has made its own edit.
    if (pushes++ > 0) return undefined
    // An editor was still open.
    await edit(first, { ...host, notes: 'ours' })
    return forward()
  })
  await first.engine.syncNow()
  drop()
  await sync(second)
  await edit(second, { ...host, notes: 'theirs' })
  await sync(second, first, second)
  for (const device of [first, second]) expect(await hosts(device)).toEqual(['web (conflict): ours', 'web: theirs'])
})

test('the deletion of a host that was never sent does not delete what another device has made of it', async () => {
  const { server, first, second, vault } = await twoDevices()
  const host = hostIn(vault, { label: 'web', notes: 'from a backup file' })
  await first.store.putItem(host)
  // Unlike in the tests with lost answers, this host never left the device. Its deletion says
  // nothing about the host with the same id that the second device has and goes on editing.
  await first.store.deleteItem(host.id)
  const restore = server.backUp()
  await second.store.putItem(host)
  await edit(second, { ...host, notes: 'edited' })
  await sync(second)
  await restore()
  await sync(first, second, first)
  for (const device of [first, second]) expect(await hosts(device)).toEqual(['web: edited'])
})

test('edits of different fields are merged, although the answer to the last push was lost', async () => {
  const all = await twoDevices()
  const { first, second, vault } = all
  const host = hostIn(vault, { label: 'web', notes: 'old' })
  await first.store.putItem(host)
  await sync(first, second)
  await edit(first, { ...host, notes: 'sent' })
  const stop = loseAnswers(all)
  await first.engine.syncNow()
  stop()
  await edit(first, { ...host, notes: 'sent and edited' })
  await sync(second)
  // `host` still has the notes "old", so "sent" is repeated here to make the label the only
  // change. If the first device compared with "old", the notes would seem changed on both sides;
  // compared with "sent", they are changed only on its own.
  await edit(second, { ...host, notes: 'sent', label: 'renamed' })
  await sync(second, first, second)
  for (const device of [first, second]) expect(await hosts(device)).toEqual(['renamed: sent and edited'])
})

test('of two different first versions with the same time, neither is lost', async () => {
  const { first, second, vault } = await twoDevices()
  const host = hostIn(vault, { label: 'web', notes: 'one' })
  await first.store.putItem(host)
  // Same id and same `updatedAt`, but neither version was made from the other, and the time cannot
  // tell them apart. The one that reaches the server first keeps the label.
  await second.store.putItem({ ...host, notes: 'other' })
  await sync(first, second, first)
  for (const device of [first, second]) expect(await hosts(device)).toEqual(['web (conflict): other', 'web: one'])
})

test('of two different versions with the same number and time, neither is lost', async () => {
  const { server, first, second, vault } = await twoDevices()
  const restore = server.backUp()
  const host = hostIn(vault, { label: 'web', notes: 'one' })
  await first.store.putItem(host)
  await sync(first)
  await restore()
  // The server has forgotten "one", so this version gets the same number that "one" had. Only the
  // content shows that they differ, and a device that compared number and time alone would drop
  // one of them.
  await second.store.putItem({ ...host, notes: 'other' })
  await sync(second, first, second)
  for (const device of [first, second]) expect(await hosts(device)).toEqual(['web (conflict): one', 'web: other'])
})
