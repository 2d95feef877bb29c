/*
 * Saves equal or nearly equal records on simulated computers, joins these through a sync folder or
 * an account, and checks which records become one and which stay two. `save` gives both computers
 * the same structure under different ids, so records can match by content alone. `logins` and
 * `machines` turn the hosts into sorted strings without ids, which makes two computers comparable.
 * One test calls `noteJoined` and `uniteJoined` on a single store instead, in that order, because
 * the first notes the ids that the second compares.
 */
import { cpSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Host } from '#core-model/hosts/hosts'
import type { SshKey } from '#core-model/keys/credentials'
import { enable, type FolderDevice, openFolderDevice } from '../../../test/profile/folder-trial.ts'
import { openProfile } from '../../../test/profile/profile.ts'
import { groupIn, hostIn, keyIn, tagIn } from '../../../test/profile/records.ts'
import { sync, twoDevices } from '../../../test/servers/synced-device.ts'
import { FaultySyncTool } from '../../../test/system/faulty-sync-tool.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { noteJoined, uniteJoined } from './joined-records.ts'

/** A machine behind a jump host, as both computers have it, but with other ids. */
async function save({ app }: FolderDevice, key: Partial<SshKey>, password?: string) {
  const vault = await app.vaults.personal()
  const [group, own] = [groupIn(vault), keyIn(vault, key)]
  const gate = hostIn(vault, { label: 'gate', parentGroupId: group.id, config: { keyId: own.id } })
  const host = hostIn(vault, { parentGroupId: group.id, config: { hostChain: [gate.id], keyId: own.id, password } })
  for (const record of [group, own, gate, host]) await app.entities.save(record)
}

/** The logins of all hosts, each after that of its jump host. */
async function logins({ app }: FolderDevice) {
  const found = []
  for (const { id } of await app.entities.listAll('host')) {
    const { hops, keys, resolved, missingLogin } = await app.hosts.buildConnectContext(id)
    // A login that stays on the other computer is no dangling reference: such a host passes here
    // too, and merely lacks its key or password in the string below.
    expect([missingLogin, resolved.missingRefs]).toEqual([undefined, []])
    const { effectiveKeyId, effectivePassword } = resolved
    const key = keys.find(({ id: keyId }) => keyId === effectiveKeyId.value)
    // Empty parts drop out: the gate with key `one` gives `one`, the host behind it `gate one`,
    // and with a password `gate one hunter2`.
    found.push([hops[0]?.host.label, key?.publicKey, effectivePassword.value].filter(Boolean).join(' '))
  }
  return found.toSorted()
}

/** Each host with its group and its jump host. */
async function machines({ app }: FolderDevice) {
  const [hosts, groups] = [await app.entities.listAll('host'), await app.entities.listAll('group')]
  const groupOf = ({ parentGroupId }: Host) => groups.find(({ id }) => id === parentGroupId)?.name
  return hosts
    .map((host) => {
      const gate = hosts.find(({ id }) => id === host.config.hostChain?.[0])
      // `join` turns undefined into nothing, so a gate without a group reads `gate,,`.
      return [host.label, groupOf(host), gate && groupOf(gate)].join()
    })
    .toSorted()
}

async function joinFolder(...devices: FolderDevice[]) {
  const location = temporaryFolder()
  for (const device of devices) await enable(device, location)
  // Two rounds, since the first device gets what the second one sends after it only in the next
  // round.
  for (const { folderSync } of [...devices, ...devices]) await folderSync.syncNow()
}

async function computers(syncCredentials: boolean) {
  const [first, second] = [await openFolderDevice(), await openFolderDevice()]
  for (const { app } of [first, second]) {
    onTestFinished(() => app.close())
    await app.settings.set({ 'sync.syncCredentials': syncCredentials })
  }
  return { first, second }
}

const ONE = ['gate one', 'one']
const TWO = ['gate two', 'two']
const WITHOUT_KEY = ['', 'gate']

// Four logins on a computer mean that nothing has become one, three that only the gates have, two
// that both pairs have. In the last row the gates are equal, but the password keeps the hosts
// behind them apart. Each computer sees the other's host as a bare `gate`, as its login was not
// sent.
test.each<[what: string, syncCredentials: boolean, key: string, password: string, first: string[], second: string[]]>([
  ['the same key', true, 'one', '', ONE, ONE],
  ['the same key that stays there', false, 'one', '', ONE, ONE],
  ['another key', true, 'two', '', [...ONE, ...TWO], [...ONE, ...TWO]],
  ['another key that stays there', false, 'two', '', [...ONE, ...WITHOUT_KEY], [...TWO, ...WITHOUT_KEY]],
  ['a password that stays there', false, 'one', 'hunter2', ['gate', ...ONE], ['gate', 'gate one hunter2', 'one']],
])('after a computer has joined with %s, each host has the login that it had', async (_, ...given) => {
  const [syncCredentials, key, password, ofFirst, ofSecond] = given
  const { first, second } = await computers(syncCredentials)
  await save(first, { publicKey: 'one' })
  await save(second, { publicKey: key }, password || undefined)
  await joinFolder(first, second)
  expect(await logins(first)).toEqual(ofFirst.toSorted())
  expect(await logins(second)).toEqual(ofSecond.toSorted())
})

test('all is there once if the data of the others arrives late, and nobody is asked about deletions', async () => {
  const { first, second } = await computers(true)
  const folders = [temporaryFolder(), temporaryFolder()] as const
  const copier = new FaultySyncTool(
    folders.map((folder) => join(folder, 'Velmarch Sync')),
    () => 0,
  )
  const libraries = [first, second].map(({ app }) => ({ app, groups: [] as string[], gates: [] as string[] }))
  for (let n = 0; n < 30; n++)
    // Each record is older on another computer.
    for (const { app, groups, gates } of n % 2 === 0 ? libraries : libraries.toReversed()) {
      const vault = await app.vaults.personal()
      const group = groupIn(vault, { name: `customer ${n}` })
      // Both lists still end with the records of the round before. The gates share one label, so
      // their group tells them apart: `web2` goes through the gate of round 1, which is in
      // `customer 0`. A wrong match would change the strings of `machines`.
      const gate = hostIn(vault, { label: 'gate', parentGroupId: groups.at(-1) ?? null })
      const host = hostIn(vault, { label: `web${n}`, parentGroupId: group.id, config: { hostChain: gates.slice(-1) } })
      for (const record of [group, gate, host]) await app.entities.save(record)
      groups.push(group.id)
      gates.push(gate.id)
    }
  const before = await machines(first)
  await enable(first, folders[0])
  const [key, copied] = folders.map((folder) => join(folder, 'Velmarch Sync', 'velmarch-key.json'))
  // Only the key file is there when the second device joins. Both then send their records before
  // they have seen those of the other.
  cpSync(key!, copied!)
  await enable(second, folders[1])
  await second.folderSync.syncNow()
  await first.folderSync.syncNow()
  for (let round = 0; round < 3; round++)
    for (const { folderSync } of [second, first]) {
      await copier.copyAll()
      expect(await folderSync.syncNow()).toMatchObject({ errors: [], conflicts: 0 })
    }
  for (const device of [first, second]) {
    // Each computer brings 90 records, and 90 of the 180 have to give way. That `held` is unset
    // shows that these deletions wait for no answer.
    expect(device.folderSync.status().state?.held).toBeUndefined()
    expect(await machines(device)).toEqual(before)
    expect(await device.app.entities.listAll('group')).toHaveLength(30)
  }
})

test('of two computers that join at the same moment, one keeps its host', async () => {
  const location = temporaryFolder()
  const devices = [await openFolderDevice(), await openFolderDevice(), await openFolderDevice()]
  const [first, ...others] = devices
  for (const { app } of devices) onTestFinished(() => app.close())
  await enable(first!, location)
  await first!.folderSync.syncNow()
  const folders = others.map(() => temporaryFolder())
  const copier = new FaultySyncTool(
    [location, ...folders].map((folder) => join(folder, 'Velmarch Sync')),
    () => 0,
  )
  // Nothing is copied again until both later computers have saved and sent their hosts, so neither
  // knows of the other's when it joins.
  await copier.copyAll()
  for (const [at, device] of others.entries()) {
    await device.app.entities.save(hostIn(await device.app.vaults.personal()))
    await enable(device, folders[at]!)
    await device.folderSync.syncNow()
  }
  for (let round = 0; round < 3; round++) {
    await copier.copyAll()
    for (const { folderSync } of devices) await folderSync.syncNow()
  }
  // Once both hosts are sent, the smaller id stays, whichever computer compares them. With `a` and
  // `b`, the computer that brought `a` turns `b` into it, and the one that brought `b` gives up
  // its own. If each preferred the other's, both would be gone.
  for (const { app } of devices) expect(await app.entities.listAll('host')).toHaveLength(1)
})

test('equal hosts of one computer stay two, also if one of them was made after joining', async () => {
  const { personal, store, save } = await openProfile()
  // With the clock at 1, the first comparison stores 1 as `since`. The last host, created at 2, is
  // too new to count as one that was there before.
  const [joined, unsent, later] = [0, 0, 2].map((createdAt) => hostIn(personal, { createdAt }))
  await save(joined!)
  await noteJoined(store, await store.listItems())
  await save(unsent!)
  const context = { store, write: store.transaction.bind(store), clock: () => 1 }
  // `unsent` takes no part: its id was not noted, and at revision 0 it does not count as a record
  // of others either.
  await uniteJoined(context, true)
  await store.putItem(later!, { fromSync: { revision: 1 } })
  await uniteJoined(context, true)
  expect(await store.listItems({ type: 'host' })).toHaveLength(3)
})

test('what a linked file brings never becomes one with a saved host', async () => {
  const { first, second } = await computers(true)
  for (const { app } of [first, second]) await app.entities.save(hostIn(await app.vaults.personal()))
  // `canBeOne` leaves out what is local only. The two ordinary hosts become one on both computers,
  // and this one remains as an extra host on the second.
  await second.app.entities.save(hostIn(await second.app.vaults.personal()), { localOnly: true })
  await joinFolder(first, second)
  const counts = [first, second].map(async ({ app }) => (await app.entities.listAll('host')).length)
  expect(await Promise.all(counts)).toEqual([1, 2])
})

test.each([
  ['192.0.2.1', ['gate', 'gate', 'web']],
  // Each network may have one there.
  ['192.168.1.1', ['gate', 'gate', 'web', 'web']],
])(
  'after joining, a jump host at %s with another note and password makes others of those behind it only in doubt',
  async (address, expected) => {
    const { first, second } = await computers(true)
    for (const { app } of [first, second]) {
      const vault = await app.vaults.personal()
      // The note and the password keep the gates two in both cases. The first address counts as
      // public, so the password is ignored and the hosts behind the gates become one. At the
      // private one, `hunter2` against no password makes two places, and both hosts stay.
      const edited = app === first.app ? {} : { notes: 'rack 4', config: { password: 'hunter2' } }
      const gate = hostIn(vault, { label: 'gate', address, ...edited })
      for (const host of [gate, hostIn(vault, { config: { hostChain: [gate.id] } })]) await app.entities.save(host)
    }
    await joinFolder(first, second)
    for (const { app } of [first, second])
      expect((await app.entities.listAll('host')).map(({ label }) => label).toSorted()).toEqual(expected)
  },
)

test('what two synced computers have imported while they were offline is there once, but not what one of them has twice', async () => {
  const { first, second, vault } = await twoDevices()
  const list = () => {
    const group = groupIn(vault)
    return [group, tagIn(vault, 'prod'), hostIn(vault, { parentGroupId: group.id, config: { password: 'hunter2' } })]
  }
  for (const { store } of [first, second]) await store.putItems(list().map((entity) => ({ entity })))
  await sync(first, second, first)
  // On purpose, by somebody who sees the first one. Others send something else meanwhile.
  const [host] = await second.store.listItems({ type: 'host' })
  await second.store.putItem({ ...hostIn(vault), parentGroupId: host!.parentGroupId, config: host!.config })
  // Unsent records are compared only if something arrives. This host makes that happen on the
  // second device, where the first `web` is not among the new arrivals and so cannot match the
  // copy.
  await first.store.putItem(hostIn(vault, { label: 'other' }))
  await sync(first, second, first)
  for (const { store } of [first, second]) {
    const records = await store.listItems({ type: ['group', 'tag', 'host'] })
    const labels = records.map((record) => ('label' in record ? record.label : record.name))
    expect(labels.toSorted((a, b) => a.localeCompare(b))).toEqual(['other', 'prod', 'servers', 'web', 'web'])
  }
})
