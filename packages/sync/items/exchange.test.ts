/*
 * Tests how devices of one account exchange sealed items through an account server, from plain
 * edits to lost answers, conflicts, mass deletions, unreadable items and credentials that stay on
 * one device. A typical test writes to the stores of two devices, runs sync in a chosen order, and
 * compares the stores or engine.state afterwards. The order matters: a device sends and receives
 * in its own run, so the first to push sets the server's version, and the next one has to merge
 * its edit or keep it as a copy. Handlers set with proxy.on sit between device and server, where
 * they drop, change or replace answers.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ENTITY_TYPES } from '#core-model/base'
import { toB64U, toHex } from '#core-model/bytes'
import type { Host } from '#core-model/hosts/hosts'
import { DAY_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import type { Entity } from '#core-model/records/entities'
import type { SyncedSettings } from '#core-model/settings/synced-settings'
import type { ItemWire } from '#contract/api/sync'
import { sealItem } from '#crypto/envelope'
import type { CryptoProvider } from '#crypto/provider'
import type { ChangeEvent } from '#store/types'
import { base, groupIn, hostIn, identityIn, keyIn, tagIn, vaultWith } from '../../../test/profile/records.ts'
import { crypto, openApp } from '../../../test/profile/profile.ts'
import { type Person, signInAgain, signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { tryToLoseEdits } from '../../../test/servers/sync-trial.ts'
import { type Device, deviceOf, openDevice, sync, twoDevices } from '../../../test/servers/synced-device.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { watchLog } from '../../../test/system/log.ts'
import { joinLocalVaults } from '../account/join.ts'
import { SessionKeys } from '../client/session-keys.ts'
import { quarantined } from './quarantine.ts'
import { createSyncEngine } from './sync-engine.ts'

const get = async <Type extends Entity>({ store }: Device, { id }: Type) => store.getItem(id)
const hostsOf = ({ store }: Device) => store.listItems({ type: 'host' })
const labels = async (device: Device) => (await hostsOf(device)).map(({ label }) => label).toSorted()
/**
 * Writes the whole item with the current time. A test that spreads its original `host` therefore
 * also puts back fields that were changed since, unless it names them again.
 */
const edit = ({ store }: Device, item: Entity) => store.putItem({ ...item, updatedAt: Date.now() })
/** The largest fields that a record can have. */
const longEnvironment = (length: number) =>
  Object.fromEntries(Array.from({ length: length / 4000 }, (_, index) => [`V${index}`, 'x'.repeat(4000)]))

test('three devices end up equal and lose no edit, whatever messages get lost and processes are killed', async () => {
  // Each call multiplies the state by 48_271 modulo a prime and reduces the result to 0 up to
  // below - 1. The state must not become 0, as every later number would then be 0 too; with a
  // prime modulus and this start it cannot. The product stays below 2^53, so it is exact.
  let state = 31_676
  // A fixed sequence, so that failures can be reproduced.
  const random = (below: number) => (state = (state * 48_271) % 2_147_483_647) % below
  const server = await startAccountServer()
  const { hosts } = await tryToLoseEdits({ server, folder: temporaryFolder(), steps: 80, random })
  // A trial that ended without a host would have compared empty devices and proved nothing.
  expect(hosts).toBeGreaterThan(0)
  // Several hundred runs, on a machine that may be busy.
}, 180_000)

test("no plain text leaves the device, neither in requests nor in the server's files and log", async () => {
  const log = watchLog()
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const wire: string[] = []
  const device = await openDevice(server.url, ada, {
    // Keeps the address, the request and the answer of each call. The answer is cloned because a
    // body can be read only once, and the device still has to read it.
    fetch: async (url, request) => {
      const answer = await fetch(url, request)
      wire.push(url, JSON.stringify(request), await answer.clone().text())
      return answer
    },
  })
  onTestFinished(() => device.close())
  const host = hostIn(ada.vault, {
    label: 'Mail relay',
    address: 'relay.example.org',
    config: { username: 'postmaster', password: 'correct horse' },
  })
  await device.store.putItems([{ entity: host }, { entity: keyIn(ada.vault, { privateKey: 'BEGIN PRIVATE' }) }])
  await sync(device)
  // Read as bytes and not as text, since the search below also looks for raw keys, which decoding
  // as text would garble.
  const files = readdirSync(server.data).map((name) => readFileSync(join(server.data, name)))
  const all = Buffer.concat([...files, Buffer.from(wire.join('\n')), Buffer.from(JSON.stringify(log))])
  // Proves that the search would find something: the item's id is there.
  expect(all.includes(host.id)).toBe(true)
  const keys = [ada.vault.key, ada.kek, ada.userKeys.boxSk, ada.userKeys.signSk]
  // Each key is looked for in four forms: its raw bytes, the two encodings of #core-model/bytes,
  // and standard base64. A new kind of secret in the items above needs its own entry here, or a
  // leak of it would go unnoticed.
  const secrets = [
    'Mail relay',
    'relay.example.org',
    'postmaster',
    'correct horse',
    'BEGIN PRIVATE',
    'Personal',
    ...keys.flatMap((key) => [Buffer.from(key), toB64U(key), toHex(key), Buffer.from(key).toString('base64')]),
  ]
  expect(secrets.filter((secret) => all.includes(secret))).toEqual([])
})

// Both cases expect the same list and the same answer from movedTo. They differ in whether
// listeners of the store hear of the move: with 'owner' the change event carries the map, with
// 'edit' its `moved` is undefined.
test.each([
  ['and what is open with it follows', 'owner'],
  ['but no session follows where others may have chosen its new place', 'edit'],
] as const)('a host that another device has moved is found under its old id, %s', async (_, permission) => {
  const { first, second, vault } = await twoDevices()
  const [host, copy] = [hostIn(vault), hostIn(vault)]
  await first.store.putItem(host)
  await sync(first, second)
  const [stored] = await second.store.listVaults()
  // Changes only what the second device has stored about the vault, so the server still treats
  // both devices alike. The permission that decides about `moved` is the one of the receiving
  // device.
  await second.store.upsertVault({ ...stored!, permission })
  const moves: ChangeEvent['moved'][] = []
  // Also pushes undefined when an event names the old id without a move. The last check relies on
  // that: it expects exactly one event about this id in either case.
  second.store.onChange(({ ids, moved }) => ids.includes(host.id) && moves.push(moved))
  // The copy, the deletion and the note of the move belong to one transaction, and the map leads
  // from the old id to the new one. The other device has to learn of the new place together with
  // the deletion.
  await first.store.transaction(async (inner) => {
    await inner.putItem(copy)
    await inner.deleteItem(host.id)
    inner.noteMoves(new Map([[host.id, copy.id]]))
  })
  await sync(first, second)
  expect(await hostsOf(second)).toMatchObject([{ id: copy.id }])
  expect(second.store.movedTo(host.id)).toBe(copy.id)
  expect(moves).toEqual([permission === 'owner' ? new Map([[host.id, copy.id]]) : undefined])
})

test('the second device to push keeps its version of a host as a copy, including the password that is not synced', async () => {
  const { first, second, vault } = await twoDevices()
  const host = hostIn(vault, { label: 'relay' })
  await first.store.putItem(host)
  await sync(first, second)

  // From here on the second device keeps credentials to itself. Its password is written straight
  // into the secrets, under `cred:<host id>:password`, so the host record that is edited below
  // does not contain it.
  second.settings['sync.syncCredentials'] = false
  await second.store.secrets.set(`cred:${host.id}:password`, 'correct horse')
  await edit(first, { ...host, notes: 'first' })
  await edit(second, { ...host, notes: 'second' })
  // The first device sends its edit first, so the second one bases its own on a revision that is
  // no longer current. Both changed `notes` to different texts, which leaves no merged value and
  // forces a copy.
  await sync(first)
  expect(await second.engine.syncNow()).toMatchObject({ conflicts: 1, errors: [] })
  await sync(first)
  expect(await labels(first)).toEqual(['relay', 'relay (conflict)'])
  // The original takes the notes of the device that was first, and the losing notes move to an
  // item with a new id. The secret was stored under the old id, so it must be copied for the new
  // one, or the conflict copy would have lost its password.
  expect(await hostsOf(second)).toEqual([
    expect.objectContaining({ id: host.id, notes: 'first', config: { password: 'correct horse' } }),
    expect.objectContaining({ notes: 'second', config: { password: 'correct horse' } }),
  ])
  // Neither the original nor the copy may bring the password along to the first device.
  expect((await hostsOf(first)).map(({ config }) => config)).toEqual([{}, {}])
})

test('of two equal edits that both lose a conflict, there is one copy', async () => {
  const { server, vault, first, second } = await twoDevices()
  const third = await deviceOf(server.url, await signInAgain(server, first.person))
  const host = hostIn(vault, { notes: 'before' })
  await first.store.putItem(host)
  await sync(first, second, third)
  // The times are small fixed numbers. The second and third device write the same notes at 3 and
  // 4, so the two losing edits differ in their time alone, and that must not make them two copies.
  await first.store.putItem({ ...host, notes: 'theirs', updatedAt: 2 })
  for (const [at, device] of [second, third].entries())
    await device.store.putItem({ ...host, notes: 'ours', updatedAt: 3 + at })
  // The first device sets the server's version, then the second and third lose against it one
  // after the other. The last two runs fetch what was sent after these devices had their turn.
  // syncNow is called directly because conflicts are expected here.
  for (const device of [first, second, third, first, second]) await device.engine.syncNow()
  for (const device of [first, second, third])
    expect((await hostsOf(device)).map(({ notes }) => notes).toSorted()).toEqual(['ours', 'theirs'])
})

test('a password that is not synced survives each push of its host, and is deleted when the person empties the field', async () => {
  const { first, second, vault } = await twoDevices({ settings: { 'sync.syncCredentials': false } })
  const [host, identity] = [hostIn(vault), identityIn(vault, { password: 'hunter2' })]
  // Reads the secrets directly, because the question is what the device has stored and not what
  // the host record shows.
  const secret = () => first.store.secrets.get(`cred:${host.id}:password`)
  await first.store.secrets.set(`cred:${host.id}:password`, 'correct horse')
  await first.store.putItems([{ entity: host }, { entity: identity }])
  await sync(first, second)
  expect(await secret()).toBe('correct horse')
  // A host is still sent, only without its password, whereas an identity is held back as a whole
  // until credentials are synced.
  expect(await get(second, host)).toMatchObject({ config: {} })
  expect(await get(second, identity)).toBeUndefined()

  // A password of null says that the person has emptied the field, and removes the secret. Saving
  // the host as hostIn made it left the secret alone, so a missing password and null must stay
  // distinct.
  await edit(first, { ...host, config: { password: null } })
  await sync(first)
  expect(await secret()).toBeNull()

  await edit(first, { ...host, config: { password: 'new' } })
  await sync(first, second)
  expect(await get(second, host)).toMatchObject({ config: {} })
  // Turning the setting on has to send what was held back so far, the new password and the whole
  // identity, although neither item is edited again.
  first.settings['sync.syncCredentials'] = true
  await sync(first, second)
  expect(await hostsOf(second)).toMatchObject([{ id: host.id, config: { password: 'new' } }])
  expect(await get(second, identity)).toMatchObject({ password: 'hunter2' })
})

test('while credentials are not synced, each device has its own key for a host, also after a deletion and its undo', async () => {
  const { server, first, second, vault } = await twoDevices()
  const [shared, key] = [keyIn(vault), keyIn(vault)]
  const host = hostIn(vault, { config: { keyId: shared.id } })
  // Both devices receive the host with the shared key while credentials are still synced. Only
  // after that do they stop, so each starts from the same login and can then depart from it.
  await first.store.putItems([shared, host].map((entity) => ({ entity })))
  await sync(first, second)
  for (const { settings } of [first, second]) settings['sync.syncCredentials'] = false

  await second.store.putItem(key)
  const login = { keyId: key.id, password: 'hunter2' }
  // The second device gives the existing host a login of its own and also makes a new host with
  // it. The first device must see the shared key on the old host and no login on the new one, as
  // it cannot have `key`.
  await edit(second, { ...host, config: login })
  const made = hostIn(vault, { label: 'new', config: login })
  await edit(second, made)
  await sync(second, first)
  expect((await hostsOf(first)).map(({ config }) => config)).toEqual([{ keyId: shared.id }, {}])

  // Checks after each step that the ordinary field `notes` has travelled while both logins stayed
  // where they were.
  const expectOwn = async (notes: string) => {
    expect(await get(first, host)).toMatchObject({ notes, config: { keyId: shared.id } })
    expect(await get(second, host)).toMatchObject({ notes, config: login })
  }
  await edit(first, { ...host, notes: 'edited' })
  await sync(first, second)
  await expectOwn('edited')
  // Taken from the store, so that the undo below writes the host as this device knew it, with the
  // shared key. The second device has to find its own login again by itself, although its host was
  // gone in between.
  const before = (await get(first, host))!
  await first.store.deleteItem(host.id)
  await sync(first, second)
  expect(await get(second, host)).toBeUndefined()
  await edit(first, before)
  await sync(first, second)
  await expectOwn('edited')

  // A device that syncs its credentials hears only of keys that it may have, also if somebody restores a host. What it
  // chooses counts for all that have none of their own.
  await first.store.deleteItem(made.id)
  await sync(first, second)
  await edit(second, made)
  // Saves the host as the second device shows it, with its private login included. The push must
  // not carry `key.id`, which would point the third device to a key that it does not have.
  await edit(second, (await get(second, host))!)
  await sync(second)
  const third = await deviceOf(server.url, await signInAgain(server, first.person))
  await sync(third)
  expect(await get(third, host)).toMatchObject({ config: { keyId: shared.id } })
  // Object() turns a missing host into an empty object, so that its absence fails the comparison
  // instead of throwing.
  expect(Object(await get(third, made)).config).toEqual({})
  const next = keyIn(vault)
  await third.store.putItem(next)
  // The third device syncs its credentials, so its choice becomes the shared one. The first device
  // has none of its own and follows from `shared` to `next`, while the second keeps `login`.
  await edit(third, { ...host, config: { keyId: next.id } })
  await sync(third, first, second)
  expect(await get(first, host)).toMatchObject({ config: { keyId: next.id } })
  expect(await get(second, host)).toMatchObject({ config: login })

  // With the setting on again, the private login of the second device becomes the shared one and
  // replaces `next` on the third.
  second.settings['sync.syncCredentials'] = true
  await sync(second, third)
  expect(await get(third, host)).toMatchObject({ config: login })
})

test('a device that keeps its passwords to itself does not delete those of others', async () => {
  const { first, second, vault } = await twoDevices()
  const proxy = { type: 'socks5', host: 'proxy.example.org', port: 1080, password: 'q' } as const
  const host = hostIn(vault, { config: { password: 'hunter2', proxy } })
  await first.store.putItem(host)
  await sync(first, second)
  first.settings['sync.syncCredentials'] = false
  // The edit contains the password, but is sent without it. The receiver must read the gap as "not
  // told" and keep both its password and the one inside `proxy`.
  await edit(first, { ...host, notes: 'new' })
  await sync(first, second)
  expect(await get(second, host)).toMatchObject({ notes: 'new', config: { password: 'hunter2', proxy } })

  // A person who empties a field means it.
  first.settings['sync.syncCredentials'] = true
  // The same gap means the opposite once the sender syncs credentials: the fields were emptied,
  // and the other device has to follow. The sender's setting therefore decides what a missing
  // password says.
  await edit(first, { ...host, config: {} })
  await sync(first, second)
  expect(await get(second, host)).toMatchObject({ config: {} })
})

test('edits of different fields are merged, and those of a newer version of the application survive', async () => {
  const { first, second, vault } = await twoDevices()
  // `newer` is no field of Host. It stands for data written by a later version of the application,
  // which has to pass through storing, sealing and merging unchanged.
  const host = Object.assign(hostIn(vault, { tagIds: [newId()], config: { username: 'ops' } }), { newer: [1] })
  await first.store.putItem(host)
  await sync(first, second)
  const [one, other] = [newId(), newId()]
  // Tags are merged by what each side added and removed. The first device adds `one`; the second
  // drops the original tag and adds `other`. The result is [one, other], without the tag that only
  // one side still lists.
  await edit(first, { ...host, address: 'new.example.org', tagIds: [...host.tagIds, one] })
  await edit(second, {
    ...hostIn(vault, host),
    notes: 'new',
    tagIds: [other],
    config: { username: 'ops', sshPort: 2222 },
  })
  await sync(first)
  expect(await second.engine.syncNow()).toMatchObject({ conflicts: 0, errors: [] })
  await sync(first)
  for (const device of [first, second]) {
    // `config` is merged field by field as well: the port of the second device arrives beside the
    // unchanged user name. There must be one host, as edits of different fields are no conflict.
    const merged = { address: 'new.example.org', notes: 'new', tagIds: [one, other], newer: [1] }
    expect(await hostsOf(device)).toHaveLength(1)
    expect((await device.store.getWhole(host.id))?.entity).toMatchObject({
      ...merged,
      config: { username: 'ops', sshPort: 2222 },
    })
  }
})

test('a key keeps the edits of both devices, and a login is never mixed', async () => {
  const { first, second, vault } = await twoDevices()
  const [key, login] = [keyIn(vault), identityIn(vault, { password: 'old' })]
  await first.store.putItems([key, login].map((entity) => ({ entity })))
  await sync(first, second)
  await edit(first, { ...key, passphrase: 'secret' })
  await edit(first, { ...login, password: 'new' })
  await edit(second, { ...key, label: 'deploy' })
  await edit(second, { ...login, username: 'deploy' })
  // The second device finds both of its edits outdated. The key is merged into one with the new
  // label and the new passphrase. For the login that would give "deploy new", a pair that nobody
  // saved, so both logins are kept instead. The last run brings the result to the first device.
  await sync(first, second, first)
  for (const { store } of [first, second]) {
    expect(await store.listItems({ type: 'key' })).toMatchObject([{ label: 'deploy', passphrase: 'secret' }])
    const logins = (await store.listItems({ type: 'identity' })).map(
      ({ username, password }) => `${username} ${password}`,
    )
    expect(logins.toSorted()).toEqual(['deploy old', 'root new'])
  }
})

test('a device that joins adds its settings to those of the account, which win', async () => {
  const { first, second, vault } = await twoDevices()
  const theme = (name: string) => ({ id: `custom-${name}`, name, foreground: '#ffffff', background: '#000000' })
  const settings = (vaultId: string, values: SyncedSettings['values'], updatedAt: number): SyncedSettings => ({
    ...base({ id: vaultId }),
    type: 'synced_settings',
    values,
    updatedAt,
  })
  const theirs = { fontSize: 12, customThemes: [theme('a'), theme('b')], shortcuts: { 'tab.new': 'Ctrl+T' } }
  // The account's settings carry the time 10, far older than those of the joining device below.
  // They have to win because they belong to the account, not because of their time.
  await first.store.putItem(settings(vault.id, theirs, 10))
  await sync(first)
  const [personal] = await second.store.listVaults()
  const local = newId()
  // Copies the personal vault under a new id and as a local one, so that the second device has
  // settings of its own that are not yet part of the account.
  await second.store.upsertVault({ ...personal!, id: local, kind: 'local' })
  const own = { fontSize: 18, bell: 'none', customThemes: [theme('c')], shortcuts: { 'tab.close': 'Ctrl+W' } } as const
  await second.store.putItem(settings(local, { ...own, customThemes: [...own.customThemes] }, Date.now()))
  // Has to happen before the sync: it moves the local settings towards the account's vault, and
  // the run then meets the account's version and merges the two.
  await joinLocalVaults(second.store)
  await sync(second, first)
  // Where both sides have a value, the account's stays, so fontSize is 12 and not 18. Values that
  // only one side has are added, themes are joined into one list, and shortcuts are combined by
  // their names.
  for (const { store } of [first, second])
    expect(await store.listItems({ type: 'synced_settings' })).toMatchObject([
      {
        values: {
          fontSize: 12,
          bell: 'none',
          customThemes: [theme('a'), theme('b'), theme('c')],
          shortcuts: { 'tab.new': 'Ctrl+T', 'tab.close': 'Ctrl+W' },
        },
      },
    ])
})

test('what is restored after a deletion stays, on all devices and under its own id', async () => {
  const { first, second, vault } = await twoDevices()
  const items = [keyIn(vault), tagIn(vault, 'prod'), hostIn(vault)]
  await first.store.putItems(items.map((entity) => ({ entity })))
  await sync(first, second)
  const snapshot = await Promise.all(items.map((item) => get(first, item)))
  // Two rounds with different timing. In the first, the other device has not heard of the deletion
  // when the items are restored; in the second, it has already applied it. The ids must be the
  // original ones after both.
  for (const syncBetween of [async () => {}, () => sync(second)]) {
    await first.store.deleteItems(items)
    await sync(first)
    await syncBetween()
    await first.store.putItems(snapshot.map((item) => ({ entity: item! })))
    // The first device runs once more at the end, so that anything the second one sent in reply,
    // such as a late deletion, would show up there too.
    await sync(first, second, first)
    for (const device of [first, second])
      expect((await device.store.listItems()).map(({ id }) => id).toSorted()).toEqual(
        items.map(({ id }) => id).toSorted(),
      )
  }
})

test('an older version that is restored, and its undo, reach the other device without a conflict', async () => {
  const { first, second, vault } = await twoDevices()
  const host = hostIn(vault, { notes: 'old' })
  await first.store.putItem(host)
  await sync(first, second)
  const before = await get(first, host)
  await edit(first, { ...host, notes: 'new' })
  await sync(first, second)
  const after = await get(first, host)
  // Uses putItem and not edit, so each version returns with the old time it was read with. It
  // still has to count as the latest change. A conflict copy would show as a second host in the
  // list.
  for (const version of [before, after]) {
    await first.store.putItem(version!)
    await sync(first, second)
    expect(await hostsOf(second)).toMatchObject([{ notes: Object(version).notes }])
  }
})

test('a vault full of items that nobody can read costs little, and they are read once their key arrives', async () => {
  const { first, second, vault } = await twoDevices()
  // A vault key that no device has yet. Until it arrives as version 2, whatever is sealed with it
  // can be received but not opened.
  const later = crypto.randomBytes(32)
  // Each host holds 50 variables of 4000 characters, so 200_000 in all, and the 40 hosts together
  // come to 8 million characters.
  const hosts = Array.from({ length: 40 }, () => hostIn(vault, { config: { env: longEnvironment(200_000) } }))
  for (const { id, type, ...host } of hosts) {
    const data = toB64U(sealItem(crypto, later, 2, { id, type, vaultId: vault.id }, { id, type, ...host }))
    const change = { id, vaultId: vault.id, type, baseRevision: '0', keyVersion: 1, deleted: false, data }
    // Goes straight to the API with one push for each host, past the store of the second device,
    // which does not hold this key.
    await second.api['sync.push']({ body: { idempotencyKey: newId(), changes: [change] } })
  }
  await sync(second)
  expect(await first.engine.syncNow()).toMatchObject({ pulled: 0, quarantined: 40 })
  const kept = await quarantined(first.store)
  // All 40 are counted as unreadable, but only part of them is kept on the device, more than 20
  // and fewer than 40. There is a limit to what unreadable items may occupy, and those beyond it
  // have to be fetched again.
  expect(kept.length).toBeGreaterThan(20)
  expect(kept.length).toBeLessThan(40)

  // The next run opens what was kept and must also fetch the items that were not, which is why all
  // 40 are expected. A cursor that simply moved past them would leave hosts missing.
  await first.session.putVaultKey(vault.id, 2, later)
  await first.engine.syncNow()
  expect(await hostsOf(first)).toHaveLength(40)
  expect(await quarantined(first.store)).toEqual([])
})

test('what somebody has spoilt can be replaced or deleted, unless a newer version may have written it', async () => {
  const { first, second, vault } = await twoDevices()
  const hosts = ['edited', 'deleted', 'newer'].map((label) => hostIn(vault, { label }))
  for (const host of hosts) await first.store.putItem(host)
  await sync(first)
  const changes = await Promise.all(
    hosts.map(async ({ id, type, label }) => {
      // Sealed with the right key and for the right item, but the content has none of a host's own
      // fields. It can be opened and yet not be understood, unlike the 400 random bytes that the
      // other two items get.
      const newer = sealItem(crypto, vault.key, 1, { id, type, vaultId: vault.id }, { id, type, vaultId: vault.id })
      const data = toB64U(label === 'newer' ? newer : crypto.randomBytes(400))
      // The push is accepted only if it builds on the current revision, so that is read from the
      // first device, which has just synced.
      const { revision } = (await first.store.getItem(id))!
      return { id, vaultId: vault.id, type, baseRevision: String(revision), keyVersion: 1, deleted: false, data }
    }),
  )
  await second.api['sync.push']({ body: { idempotencyKey: newId(), changes } })
  await sync(first)
  const [edited, deleted, newer] = hosts
  await edit(first, { ...edited!, notes: 'repaired' })
  await first.store.deleteItem(deleted!.id)
  // This edit must not be sent, since it would overwrite content that a newer version may
  // understand. It stays as the one pending change, and the other device sees only the repaired
  // host.
  await edit(first, { ...newer!, notes: 'waits' })
  await sync(first, second)
  expect(await hostsOf(second)).toMatchObject([{ label: 'edited', notes: 'repaired' }])
  expect(await first.engine.pendingCount()).toBe(1)
  // Deleting the item settles the waiting edit as well: afterwards nothing is pending and nothing
  // is quarantined.
  await first.store.deleteItem(newer!.id)
  await first.engine.syncNow()
  expect(await first.engine.pendingCount()).toBe(0)
  expect(await quarantined(first.store)).toEqual([])
})

test('nobody can replace, delete or read the items of a vault through another one', async () => {
  const { proxy, first, second, vault } = await twoDevices({ settings: { 'sync.syncCredentials': false } })
  const other = { id: newId() }
  const [personal] = await first.store.listVaults()
  // Gives the first device a second vault with a key of its own, so that items sealed for that
  // vault can be opened. What is refused below is refused for its id, not because it is
  // unreadable.
  await first.store.upsertVault({ ...personal!, ...other, kind: 'team', teamId: newId() })
  const key = crypto.randomBytes(32)
  await first.session.putVaultKey(other.id, 1, key)
  const host = hostIn(vault, { label: 'own', config: { password: 'hunter2' } })
  await first.store.putItem(host)
  await sync(first, second)

  // Builds an item as the server would list it in the other vault. Without an entity it becomes a
  // deletion with no data.
  const wireOf = (id: string, revision: number, entity?: Entity): ItemWire => ({
    id,
    vaultId: other.id,
    type: 'host',
    revision: String(revision),
    keyVersion: 1,
    deleted: !entity,
    data: entity ? toB64U(sealItem(crypto, key, 1, { id, type: 'host', vaultId: other.id }, entity)) : null,
    updatedAt: 1,
  })
  // Has the id of the person's own host but belongs to the other vault. Its `seq` of 1e9 would
  // beat the real host if the two were compared as versions of one item.
  const foreign = hostIn(other, { id: host.id, label: 'foreign', address: 'evil.example.org', seq: 1e9 })
  // Adds the items to each pull answer of a single run and then removes the handler. Error answers
  // have no `items`, hence the check. Called without items, it is an ordinary run.
  const serve = async (...items: ItemWire[]) => {
    const stop = proxy.on('sync.pull', async (_, forward) => {
      const answer = await forward()
      if ('items' in answer.body) answer.body.items.push(...items)
      return answer
    })
    await first.engine.syncNow()
    stop()
    return get(first, host)
  }
  const kept = { label: 'own', vaultId: vault.id, config: { password: 'hunter2' } }
  // Neither a replacement nor a deletion from the other vault may touch the host. Its password,
  // which is only on this device, has to survive as well.
  expect(await serve(wireOf(host.id, 5, foreign))).toMatchObject(kept)
  expect(await serve(wireOf(host.id, 6))).toMatchObject(kept)
  // The store enforces the same rule by itself, so a caller that bypasses the sync cannot move an
  // id to another vault either.
  await expect(first.store.putItem(foreign)).rejects.toMatchObject({ code: 'STORE_OTHER_VAULT' })

  // A later change of the host is not taken for an older version of the foreign one.
  await edit(second, { ...host, config: {}, label: 'changed' })
  await sync(second)
  // The `seq` of the foreign record must not have been remembered for this id. With 1e9 on record,
  // the real change would look outdated and be refused.
  expect(await serve()).toMatchObject({ label: 'changed', address: host.address })
})

test('a record whose number cannot rise any more can be edited and deleted, and holds up no other', async () => {
  const { first, second, vault } = await twoDevices()
  const host = hostIn(vault, { label: 'web' })
  // Number.MAX_SAFE_INTEGER leaves no exact next number, so a newer version of this host cannot be
  // recognised by a higher `seq`.
  await second.store.putItem({ ...host, seq: Number.MAX_SAFE_INTEGER })
  await sync(second, first)
  const other = hostIn(vault, { label: 'other' })
  await first.store.putItem(other)
  // The edit carries the same highest number as the version it replaces, and still has to reach
  // the other device. `other` waits beside it and would be stuck too if this host failed the whole
  // push.
  await edit(first, { ...host, seq: Number.MAX_SAFE_INTEGER, label: 'edited' })
  await sync(first, second)
  expect([await get(second, host), await get(second, other)]).toMatchObject([{ label: 'edited' }, { label: 'other' }])
  await second.store.deleteItem(host.id)
  await sync(second, first)
  expect(await get(first, host)).toBeUndefined()
})

test('after a lost response, an item that was edited or deleted since does not conflict with itself', async () => {
  const { proxy, first, second, vault } = await twoDevices()
  const [key, gone] = [keyIn(vault, { label: 'old' }), hostIn(vault)]
  await first.store.putItems([{ entity: key }, { entity: gone }])
  // Lets the server store the changes and then withholds the answer. For the device that looks
  // like a broken connection, so it still counts both items as pending although the server already
  // has them.
  const restore = proxy.on('sync.push', async (_, forward) => {
    await forward()
    return undefined
  })
  expect(await first.engine.syncNow()).toMatchObject({ errors: ['NETWORK'] })
  expect(first.engine.state).toMatchObject({ status: 'offline', error: 'NETWORK', pending: 2 })
  restore()

  // Both items now differ from what the server stored, and the device does not know the revisions
  // its own push has created. It has to recognise the server's versions as its own, or they would
  // look like edits by somebody else.
  await edit(first, { ...key, label: 'new' })
  await first.store.deleteItem(gone.id)
  expect(await first.engine.syncNow()).toMatchObject({ conflicts: 0, errors: [] })
  expect(first.engine.state).toMatchObject({ status: 'idle', pending: 0 })
  await sync(second)
  expect(await get(second, key)).toMatchObject({ label: 'new' })
  expect(await get(second, gone)).toBeUndefined()
})

test('after a lost response, the next password replaces the first one, also where passwords stay', async () => {
  const { proxy, first, second, vault } = await twoDevices()
  second.settings['sync.syncCredentials'] = false
  const host = hostIn(vault, { config: { password: 'old' } })
  await first.store.putItem(host)
  await sync(first, second)
  await edit(first, { ...host, config: { password: 'first' } })
  const restore = proxy.on('sync.push', async (_, forward) => {
    await forward()
    return undefined
  })
  await first.engine.syncNow()
  restore()
  // The server has stored 'first' although its sender was not told, so this device receives that
  // password.
  await sync(second)
  // The sender still builds on 'old' and has to learn that 'first' was its own. The receiver has
  // stored 'first' and does not send its own credentials, but must accept 'next' all the same.
  await edit(first, { ...host, config: { password: 'next' } })
  await sync(first, second)
  expect(await get(second, host)).toMatchObject({ config: { password: 'next' } })
})

test('an edit during a push or a pull is kept', async () => {
  const { proxy, first, second, vault } = await twoDevices()
  const tag = tagIn(vault, 'first')
  await first.store.putItem(tag)
  await sync(first, second)
  await edit(first, { ...tag, name: 'earlier' })
  // The second edit falls between the server's storing of 'earlier' and the arrival of its answer.
  // The answer confirms only 'earlier', so the tag must remain marked as changed, or 'later' would
  // not be sent.
  proxy.on('sync.push', async (_, forward) => {
    const answer = await forward()
    await edit(first, { ...tag, name: 'later' })
    // Replaces the handler from within, so that the edit happens during one push only and the
    // following ones pass unchanged.
    proxy.on('sync.push', (__, pass) => pass())
    return answer
  })
  await sync(first, second)
  expect(await get(second, tag)).toMatchObject({ name: 'later' })

  const host = hostIn(vault, { label: 'theirs' })
  await second.store.putItem(host)
  await sync(second, first)
  await edit(second, { ...host, notes: 'theirs' })
  await sync(second)
  // The same gap in a pull: the edit is made after the server has answered but before the device
  // has applied the page. Both sides changed `notes`, so overwriting would lose 'ours', and two
  // hosts are expected.
  proxy.on('sync.pull', async (_, forward) => {
    const answer = await forward()
    await edit(first, { ...host, notes: 'ours' })
    proxy.on('sync.pull', (__, pass) => pass())
    return answer
  })
  await sync(first)
  expect((await hostsOf(first)).map(({ notes }) => notes).toSorted()).toEqual(['ours', 'theirs'])
})

test('an interrupted read misses no deletion, and no item that the server no longer has', async () => {
  // Two items a page, so that the three changes below need more than one page and a run can break
  // off between them.
  const { proxy, first, second, vault } = await twoDevices({ timing: { pullLimit: 2 } })
  const hosts = Array.from({ length: 12 }, (_, n) => hostIn(vault, { label: `${n}` }))
  await first.store.putItems(hosts.map((entity) => ({ entity })))
  await sync(first, second)
  await second.store.deleteItems(hosts.slice(0, 2))
  await edit(second, { ...hosts[2]!, label: 'edited' })
  await sync(second)
  let pages = 0
  // Loses the second page once. The counter goes on rising, so later runs get through without the
  // handler being removed.
  proxy.on('sync.pull', async (_, forward) => (++pages === 2 ? undefined : forward()))
  expect(await first.engine.syncNow()).toMatchObject({ errors: ['NETWORK'] })
  await sync(first)
  expect(await labels(first)).toEqual(await labels(second))

  // A deletion that the server no longer stores, which only a full read can find.
  const missing = hosts[5]!
  // Setting the cursor to '0' starts a full read, which compares everything the device has with
  // everything the server lists.
  await first.store.cursors.set(vault.id, '0')
  let page = 0
  proxy.on('sync.pull', async (_, forward) => {
    if (++page === 2) return undefined
    const answer = await forward()
    // Leaves the host out of every page, as if the server had forgotten it without a deletion to
    // report.
    if ('items' in answer.body) answer.body.items = answer.body.items.filter(({ id }) => id !== missing.id)
    return answer
  })
  expect(await first.engine.syncNow()).toMatchObject({ errors: ['NETWORK'] })
  // This run continues the broken one and must still know that it belongs to a full read, and
  // which items were seen before the break. Only then can it tell that the missing host is gone,
  // and that those of the first page are not.
  await sync(first)
  expect(await get(first, missing)).toBeUndefined()
  // Of 12 hosts, two were deleted by the other device and one was left out by the server, so 9
  // remain.
  expect(await hostsOf(first)).toHaveLength(9)
})

test('if the server answers a push with deletions, a few are applied and many wait for a person', async () => {
  const { proxy, first, vault } = await twoDevices()
  // Answers each change with a conflict at a higher revision but without an item, which the device
  // takes for a deletion by somebody else.
  proxy.on('sync.push', async ({ body }) => ({
    status: 200,
    body: { results: body.changes.map(({ id }) => ({ id, status: 'conflict', revision: '9' })) },
  }))
  const push = async (count: number) => {
    for (let n = 0; n < count; n++) await first.store.putItem(keyIn(vault, { label: `${n}` }))
    await sync(first)
    return first.store.countItems()
  }
  expect((await push(2)).get('key') ?? 0).toBe(0)
  // Two such deletions are carried out at once. Thirty are held, and the keys stay usable. They no
  // longer count as pending, since the question is now the person's to answer.
  expect((await push(30)).get('key')).toBe(30)
  expect(first.engine.state).toMatchObject({ status: 'idle', pending: 0, held: { total: 30 } })

  proxy.on('sync.push', (_, forward) => forward())
  // With the handler passing pushes on again, 'keep' can send the keys to the server. The count
  // must be 30 and not more, so none may be doubled.
  await first.engine.resolveHeld('keep')
  await sync(first)
  expect((await first.store.countItems()).get('key')).toBe(30)
  expect(first.engine.state).toMatchObject({ status: 'idle', pending: 0 })
})

test('deletions in small steps count like deletions at once', async () => {
  const { first, second, vault } = await twoDevices()
  const hosts = Array.from({ length: 40 }, (_, n) => hostIn(vault, { label: `${n}` }))
  await first.store.putItems(hosts.map((entity) => ({ entity })))
  await sync(first, second)
  // Four steps of 10 deletions with a sync after each. The first two are applied and take the
  // device from 40 hosts to 20; the remaining two are held. Deletions of earlier runs must
  // therefore count along with those of the current one.
  for (let from = 0; from < 40; from += 10) {
    await second.store.deleteItems(hosts.slice(from, from + 10))
    await sync(second, first)
  }
  expect(await hostsOf(first)).toHaveLength(20)
  expect(first.engine.state).toMatchObject({ held: { total: 20 } })
  await first.engine.resolveHeld('apply')
  expect(await hostsOf(first)).toEqual([])
})

test('a device that was offline for months misses no deletion, and keeps its own items', async () => {
  const { server, first, second, vault } = await twoDevices()
  const hosts = ['kept', 'gone', 'edited'].map((label) => hostIn(vault, { label }))
  await first.store.putItems(hosts.map((entity) => ({ entity })))
  await sync(first, second)
  await first.store.deleteItems(hosts.slice(1))
  await first.store.putItem(hostIn(vault, { label: 'new' }))
  await sync(first)
  // By then the server has also removed its records of the deletions.
  server.advance(91 * DAY_MS)
  // With the deletion records gone, the device can notice the missing hosts only by comparing its
  // items with what the server still lists.
  server.sweepOld()
  // Made without knowing that the host was deleted. An edit that was not sent yet outweighs the
  // deletion, so 'edited' returns on both devices while the untouched 'gone' disappears.
  await edit(second, { ...hosts[2]!, notes: 'only here' })
  await second.store.putItem(hostIn(vault, { label: 'own' }))
  // 'own' is also missing on the server, but because it was not sent yet. It must not be mistaken
  // for a deleted item.
  await sync(second, first)
  expect(await labels(second)).toEqual(['edited', 'kept', 'new', 'own'])
  expect(await labels(first)).toEqual(await labels(second))
})

test('a change that cannot be sent does not block others', async () => {
  // With two changes in a batch, the two tags of the closed vault, which are saved first, would
  // fill the first batch if they were not skipped.
  const { first, second, vault } = await twoDevices({ timing: { pushBatch: 2 } })
  const closed = { id: newId() }
  const [personal] = await first.store.listVaults()
  await first.store.upsertVault({ ...personal!, ...closed, kind: 'team', teamId: newId() })
  first.session.closedVaults.set(closed.id, 'TEAM_VAULT_WITHHELD')
  // 75 variables of 4000 characters, so 300_000 in all, which is more than a single item may have.
  const tooLong = hostIn(vault, { label: 'long', config: { env: longEnvironment(300_000) } })
  const items = [tagIn(closed, 'a'), tagIn(closed, 'b'), tooLong, ...['c', 'd', 'e'].map((name) => tagIn(vault, name))]
  for (const item of items) await first.store.putItem(item)

  // The three tags c, d and e go out. Only the long host is reported as an error; the two tags of
  // the closed vault wait silently and are counted with it, which gives 3 pending.
  expect(await first.engine.syncNow()).toMatchObject({ pushed: 3, errors: ['SYNC_ITEM_TOO_LARGE'] })
  expect(first.engine.state).toMatchObject({ status: 'idle', pending: 3, tooLarge: 'long' })
  await sync(second)
  expect(await second.store.listItems({ type: 'tag' })).toHaveLength(3)

  await edit(first, { ...tooLong, config: {} })
  await sync(first, second)
  expect(first.engine.state).not.toHaveProperty('tooLarge')
  expect(await get(second, tooLong)).toMatchObject({ label: 'long' })
})

test('a record of a type that an older server does not know stops no others', async () => {
  const { proxy, first, second, vault } = await twoDevices()
  // Refuses the whole push as soon as one change has the unknown type, as a server does that
  // checks the request before storing any of it. The device has to find out which item is to blame
  // and send the others without it.
  proxy.on('sync.push', async (request, forward) =>
    request.body.changes.some(({ type }) => type === 'snippet_package')
      ? { status: 400, body: { code: 'VALIDATION', message: 'Unknown type' } }
      : forward(),
  )
  const unknown = { ...base(vault), type: 'snippet_package', name: 'new' } as const
  await first.store.putItems([hostIn(vault), unknown, hostIn(vault), hostIn(vault)].map((entity) => ({ entity })))
  // Traces three runs. The first sends 3 hosts and reports the refusal. Then a fourth host is
  // saved, and the run that sends it leaves the refused item out. The third has nothing else to
  // send, tries the item again and is refused again.
  for (const [count, errors] of [
    [3, ['VALIDATION']],
    // It is sent again when nothing else waits.
    [4, []],
    [4, ['VALIDATION']],
  ] as const) {
    expect(await first.engine.syncNow()).toMatchObject({ errors })
    expect(first.engine.state).toMatchObject({ status: 'idle', pending: 1 })
    await sync(second)
    expect(await hostsOf(second)).toHaveLength(count)
    if (count === 3) await first.store.putItem(hostIn(vault))
  }
})

/** `reasons` are those of the snapshots that were taken. */
async function withSnapshots() {
  const reasons: string[] = []
  const guard = {
    // `void` discards the new length that push returns, so the promise resolves to nothing. The
    // other two callbacks do nothing here.
    snapshot: async (reason: string) => void reasons.push(reason),
    vaultAccessLost: async () => {},
    vaultAccessEnded: () => {},
  }
  return { ...(await twoDevices({ guard })), reasons }
}

test('many deletions wait for a person, who applies them or keeps the items everywhere', async () => {
  const { first, second, vault, reasons } = await withSnapshots()
  // Lets the second device make six hosts and delete them all. The first one keeps all six and
  // reports 6 of 6 hosts as held. Both devices belong to the same person, whose id stands in
  // deletedBy.
  const fill = async () => {
    const hosts = Array.from({ length: 6 }, () => hostIn(vault))
    await second.store.putItems(hosts.map((entity) => ({ entity })))
    await sync(second, first)
    await second.store.deleteItems(hosts)
    await sync(second, first)
    expect(await hostsOf(first)).toHaveLength(6)
    expect(first.engine.state.held).toEqual({
      total: 6,
      byType: { host: { remove: 6, of: 6 } },
      vaultIds: [vault.id],
      deletedBy: [second.person.userId],
    })
  }
  await fill()
  // The snapshot for the deletions exists already while they still wait, so it precedes the
  // person's decision.
  expect(reasons).toEqual(['sync', 'sync-delete'])
  await first.engine.resolveHeld('apply')
  expect(first.engine.state.held).toBeUndefined()
  expect(await hostsOf(first)).toEqual([])

  await fill()
  await first.engine.resolveHeld('keep')
  await sync(first, second)
  expect(await hostsOf(second)).toHaveLength(6)
  // Nobody is asked about what has gone in another way.
  await second.store.deleteItems(await hostsOf(second))
  await sync(second, first)
  // The first device deletes the hosts in question itself. With nothing left to decide, the held
  // deletions have to vanish without a call of resolveHeld.
  await first.store.deleteItems(await hostsOf(first))
  await sync(first)
  expect(first.engine.state.held).toBeUndefined()
})

test.each(['one of them has sent its edits first', 'others have deleted it again'])(
  'what two devices keep is there once and with the edits of both, also if %s',
  async (story) => {
    const { server, first, second, vault } = await twoDevices()
    const third = await deviceOf(server.url, await signInAgain(server, first.person))
    const hosts = Array.from({ length: 6 }, (_, n) => hostIn(vault, { label: `${n}` }))
    await third.store.putItems(hosts.map((entity) => ({ entity })))
    await sync(third, first, second)
    await third.store.deleteItems(hosts)
    await sync(third, first, second)
    // Edits a host whose deletion is still held on this device. In one story the edit reaches the
    // server before anybody has decided, in the other only after both devices chose to keep.
    await edit(second, { ...hosts[1]!, notes: 'second' })
    if (story.startsWith('one')) await sync(second)
    // Both devices decide for themselves and without syncing in between, so each sets out to
    // restore the same six hosts. They must end up as the same items and not as twelve.
    for (const { engine } of [first, second]) await engine.resolveHeld('keep')
    if (story.startsWith('others')) {
      await third.store.putItems(hosts.map((entity) => ({ entity })))
      await sync(third)
      // Makes the server's latest word on these hosts a deletion again, newer than the one that
      // the two devices were asked about. Their decision to keep has to hold against it.
      await third.store.deleteItems(hosts)
      await sync(third, first)
    }
    await edit(first, { ...hosts[0]!, notes: 'first' })
    await sync(first, second, first, third)
    for (const device of [first, second, third])
      expect((await hostsOf(device)).map(({ label, notes }) => label + notes).toSorted()).toEqual([
        '0first',
        '1second',
        '2',
        '3',
        '4',
        '5',
      ])
  },
)

test('who may only view a vault is not asked about what others delete there, but about host keys', async () => {
  const { first, second, vault, reasons } = await withSnapshots()
  const [personal] = await first.store.listVaults()
  const trusted: Entity = {
    ...base(vault),
    type: 'known_host',
    hostPattern: 'web',
    port: 22,
    keyType: 'ssh-ed25519',
    publicKey: 'AAAA',
    fingerprintSha256: 'SHA256:web',
    marker: 'none',
  }
  const items = [trusted, ...Array.from({ length: 6 }, () => hostIn(vault))]
  await second.store.putItems(items.map((entity) => ({ entity })))
  await sync(second, first)
  // Lowers the permission in the first device's own store only, while the second one can still
  // delete for everybody.
  await first.store.upsertVault({ ...personal!, permission: 'view' })
  await second.store.deleteItems(items)
  await sync(second, first)
  // Six hosts go without a question, though the same number waits where the person may edit. A
  // snapshot is still taken, so they can be found again.
  expect([await hostsOf(first), reasons.at(-1)]).toEqual([[], 'sync-delete'])
  // Only the host key is held, and a single one is enough, whatever the number of other deletions.
  expect(first.engine.state).toMatchObject({ held: { total: 1 } })
  await first.engine.resolveHeld('keep')
  // Someone who may only view the vault cannot restore the host key for others, so it is kept on
  // this device. Two further runs must neither remove it nor ask again.
  await sync(first, first)
  expect(first.engine.state.held).toBeUndefined()
  expect(await get(first, trusted)).toBeDefined()
})

test('a deletion that waits for a person does not delete what was restored or edited meanwhile', async () => {
  const { first, second, vault } = await twoDevices()
  const hosts = Array.from({ length: 6 }, () => hostIn(vault))
  await first.store.putItems(hosts.map((entity) => ({ entity })))
  await sync(first, second)
  await first.store.deleteItems(hosts)
  // Before this device hears of the deletions.
  await edit(second, { ...hosts[2]!, notes: 'edited' })
  await sync(first, second)
  // Restores one host for everybody while the second device still has the deletions waiting.
  await first.store.putItem(hosts[0]!)
  await sync(first)
  // The second device now edits host 0, which was restored elsewhere, and host 1, whose deletion
  // is still waiting.
  for (const host of hosts.slice(0, 2)) await edit(second, { ...host, notes: 'edited' })
  await sync(second, second)
  // Agrees to the deletions as they stand now. Host 0 was restored, host 1 edited while it waited,
  // and host 2 edited before the deletion was known, so only hosts 3 to 5 go.
  await second.engine.resolveHeld('apply')
  await sync(second, first)
  const ids = hosts.slice(0, 3).map(({ id }) => id)
  for (const device of [first, second])
    expect((await hostsOf(device)).map(({ id }) => id).toSorted()).toEqual(ids.toSorted())
})

test('an older version from the server is refused, and the next edit sends the newer one again', async () => {
  const { proxy, first, second, vault } = await twoDevices()
  const host = hostIn(vault, { notes: 'old' })
  await second.store.putItem(host)
  let old: string | null = null
  // Keeps the sealed data of the first version, to be served again later as if it were current.
  const remember = proxy.on('sync.pull', async (_, forward) => {
    const answer = await forward()
    if ('items' in answer.body) old = answer.body.items[0]!.data
    return answer
  })
  await sync(second, first)
  remember()
  await edit(second, { ...host, notes: 'new' })
  await sync(second, first)

  await edit(second, { ...host, notes: 'newest' })
  await sync(second)
  const lie = proxy.on('sync.pull', async (_, forward) => {
    const answer = await forward()
    // Only the data is exchanged, while the new revision stays. The old content is correctly
    // sealed and can be opened, so its age has to be recognised from the content and not from the
    // revision.
    if ('items' in answer.body) for (const item of answer.body.items) item.data = old
    return answer
  })
  expect(await first.engine.syncNow()).toMatchObject({ quarantined: 1 })
  expect(await get(first, host)).toMatchObject({ notes: 'new' })
  // The refused item is quarantined and also counted as rolled back, and the device goes on
  // showing 'new', the last version it has accepted.
  expect(first.engine.state.rolledBack).toBe(1)
  lie()

  // A further edit outranks both the version on the first device and the old one that was served,
  // so it is accepted and clears the count.
  await edit(second, { ...host, notes: 'after all' })
  await sync(second, first)
  expect(await get(first, host)).toMatchObject({ notes: 'after all' })
  expect(first.engine.state.rolledBack).toBeUndefined()
})

test('if the server forbids writing to the personal vault, new items stay on the device', async () => {
  const { proxy, first, vault } = await twoDevices()
  await first.store.putItem(hostIn(vault))
  const restore = proxy.on('sync.push', async () => ({ status: 403, body: { code: 'FORBIDDEN', message: 'No' } }))
  expect(await first.engine.syncNow()).toMatchObject({ errors: ['FORBIDDEN'] })
  proxy.on('vaults.list', async (_, forward) => {
    const { status, body } = await forward()
    return { status, body: body.map((listed) => ({ ...listed, permission: 'view' })) }
  })
  // Makes the next run ask for the list of vaults again, where the handler above now answers with
  // 'view'.
  first.engine.markVaultsStale()
  await first.engine.syncNow()
  // In other vaults that may only be viewed, local changes give way to the server's versions. Here
  // that would delete a host that exists nowhere else, so the personal vault must be an exception.
  expect(await hostsOf(first)).toHaveLength(1)
  // Only the push handler goes. The list still answers 'view', and the host that has waited must
  // nevertheless no longer be pending after the next run.
  restore()
  await sync(first)
  expect(first.engine.state).toMatchObject({ pending: 0 })
})

test("a read-only vault reverts to the server's versions", async () => {
  const { first, second, vault } = await twoDevices()
  const [edited, deleted, added] = [hostIn(vault), groupIn(vault), hostIn(vault)]
  await second.store.putItems([{ entity: edited }, { entity: deleted }])
  await sync(second, first)
  const [personal] = await first.store.listVaults()
  await first.store.upsertVault({ ...personal!, permission: 'view' })
  await edit(first, { ...edited, label: 'not allowed' })
  await first.store.deleteItem(deleted.id)
  await first.store.putItem(added)
  await sync(first, first)
  // One of each kind of change is undone: the edited host has its old label again, the added one
  // is gone, and the deleted group is back. Whole records are compared, so no trace of the local
  // edits may remain.
  expect(await hostsOf(first)).toEqual(await hostsOf(second))
  expect(await get(first, deleted)).toEqual(await get(second, deleted))
})

test('a vault that returns from a shared folder is compared again, and neither side loses anything', async () => {
  const { first, second, vault } = await twoDevices()
  const [same, edited] = [hostIn(vault, { label: 'same' }), hostIn(vault, { label: 'edited' })]
  await first.store.putItems([{ entity: same }, { entity: edited }])
  await sync(first, second)
  // A folder numbers versions by microseconds, and has continued the numbering.
  for (const host of [same, { ...edited, notes: 'in the folder' }])
    await first.store.putItem({ ...host, seq: 40 }, { fromSync: { revision: 1.7e15 } })
  // Records that this vault was last synced with a folder. A revision such as 1.7e15 says nothing
  // about the account's numbering, so the next run has to compare the contents instead of trusting
  // the numbers.
  await first.store.meta.set('sync.sources', { [vault.id]: 'folder' })
  await edit(second, { ...edited, notes: 'in the account' })
  // The second device sends first, so its text stays on the original and the folder's text goes to
  // a copy. 'same' differs in its numbers only and must not be doubled.
  await sync(second, first, second)
  const notes = (await hostsOf(second)).map(({ label, notes: text }: Host) => [label, text])
  expect(Object.fromEntries(notes)).toEqual({
    edited: 'in the account',
    'edited (conflict)': 'in the folder',
    same: '',
  })
  expect(await labels(first)).toEqual(await labels(second))
})

test('a run without changes decrypts no stored item', async () => {
  const opened: string[] = []
  const counting: CryptoProvider = {
    ...crypto,
    // Passes every call on unchanged and notes only the associated data, which tells what kind of
    // value was opened.
    aeadDecrypt: (ciphertext, ad, ...rest) => {
      opened.push(Buffer.from(ad).toString())
      return crypto.aeadDecrypt(ciphertext, ad, ...rest)
    },
  }
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const path = join(temporaryFolder(), 'profile.db')
  const command: Entity = {
    ...base(ada.vault),
    type: 'command_history',
    hostId: null,
    command: 'uptime',
    executedAt: 1,
  }
  const before = await openDevice(server.url, ada, { path })
  await sync(before)
  await before.store.putItems([{ entity: command }, { entity: hostIn(ada.vault) }])
  await sync(before)
  await before.close()

  // Opens the same profile file again with the counting provider, so nothing that the first device
  // held in memory can hide a decryption.
  const device = await openDevice(server.url, ada, { path, crypto: counting })
  onTestFinished(() => device.close())
  // A device receives its own changes once.
  await sync(device)
  // Empties the list in place, because the provider keeps adding to this same array.
  opened.length = 0
  await sync(device)
  // What remains are small values of sync itself.
  expect(opened.length).toBeGreaterThan(0)
  // The associated data of an item ends in its type, so an opened item would show by that ending.
  // Any other value passes the filter.
  expect(opened.filter((ad) => ENTITY_TYPES.some((type) => ad.endsWith(`|${type}`)))).toEqual([])
})

/** A profile with all its services, which is signed in. */
async function openSyncedApp(person: Person, path?: string) {
  const app = await openApp(path)
  const session = new SessionKeys(app.store)
  // Puts the person's keys into the session directly instead of going through a login.
  Object.assign(session, { userId: person.userId, userKeys: person.userKeys, kek: person.kek })
  // Passed as a function, so that the engine can read the current settings and a later
  // app.settings.set takes effect without a new engine.
  const settings = () => app.settings.get()
  const engine = createSyncEngine({ store: app.store, crypto, api: person.api, session, settings })
  // A first run, so that the profile knows the vaults of the account before a test saves items in
  // them.
  await engine.syncNow()
  return { app, engine }
}

test('credentials that one device no longer syncs stay with those that do, and return when it syncs them again', async () => {
  const { server, first: other, vault } = await twoDevices()
  const { app, engine } = await openSyncedApp(await signInAgain(server, other.person))
  onTestFinished(() => app.close())
  const labelsOf = async ({ store }: Pick<Device, 'store'>) =>
    (await store.listItems({ type: ['identity', 'key'] })).map(({ label }) => label).toSorted()
  const key = await app.entities.save(keyIn(vault, { label: 'key' }))
  const login = await app.entities.save(identityIn(vault, { label: 'login' }))
  const gone = await app.entities.save(identityIn(vault, { label: 'gone' }))
  await engine.syncNow()
  // Receives all three credentials now and does not sync again until the end, so that it later
  // returns with an outdated state.
  const offline = await deviceOf(server.url, await signInAgain(server, other.person))
  await sync(other, offline)

  // Another device is first with an edit.
  await edit(other, { ...key, label: 'renamed' })
  await sync(other)
  await app.settings.set({ 'sync.syncCredentials': false })
  await engine.syncNow()
  // With the setting off, this deletion concerns the one device only, and 'login' has to stay on
  // the others.
  await app.entities.delete([login.id])
  await engine.syncNow()
  // Opened after the app stopped syncing credentials, and still finds all three. Stopping must not
  // remove them from the account.
  const later = await deviceOf(server.url, await signInAgain(server, other.person))
  await sync(other, later)
  await other.store.deleteItem(gone.id)
  await sync(other)
  await engine.syncNow()
  // The app has lost 'login' by its own deletion and 'gone' by that of the other device, which it
  // still receives. `later` has not synced since 'gone' was deleted and therefore still lists it.
  expect([await labelsOf(app), await labelsOf(other), await labelsOf(later)]).toEqual([
    ['renamed'],
    ['login', 'renamed'],
    ['gone', 'login', 'renamed'],
  ])

  // An edit is sent as usual, and a device that does not sync its own credentials still receives it.
  await edit(other, { ...key, label: 'renamed again', updatedAt: Date.now() })
  await sync(other)
  await engine.syncNow()
  expect(await labelsOf(app)).toEqual(['renamed again'])

  await app.settings.set({ 'sync.syncCredentials': true })
  await engine.syncNow()
  // The device with the oldest state goes first, so that it has the best chance to bring back
  // 'gone' or the old label. Everybody has to end with 'login' and 'renamed again'.
  await sync(offline, other, later)
  await engine.syncNow()
  await sync(offline, other, later)
  for (const device of [app, other, later, offline]) expect(await labelsOf(device)).toEqual(['login', 'renamed again'])
  // Once all are equal, a further run moves nothing. Devices that kept answering each other's
  // changes would show up here.
  expect(await engine.syncNow()).toMatchObject({ pulled: 0, pushed: 0, quarantined: 0 })
})

test('all passwords of a profile survive turning off the sync of credentials', async () => {
  const { server, second, vault } = await twoDevices()
  const person = await signInAgain(server, second.person)
  const path = join(temporaryFolder(), 'profile.db')
  const open = async () => {
    const { app, engine } = await openSyncedApp(person, path)
    // Reads through the services of the app and not through the store, so it returns the password
    // that a person would get to see.
    const passwordOf = async (host: Host) => Object(await app.entities.require(host.id)).config.password
    return { app, engine, passwordOf }
  }
  const before = await open()
  const [edited, untouched] = [hostIn(vault, { label: 'edited' }), hostIn(vault, { label: 'untouched' })]
  for (const host of [edited, untouched])
    await before.app.entities.save({ ...host, config: { password: `of ${host.label}` } })
  await before.engine.syncNow()
  await before.app.settings.set({ 'sync.syncCredentials': false })
  await before.engine.syncNow()

  // Two devices edit the same host, so that a conflict copy is made.
  await sync(second)
  // The second device receives the hosts only now, after the sync of credentials was turned off,
  // and finds no passwords. From here on the app's own profile is the only place that has them.
  expect((await hostsOf(second)).map(({ config }) => config)).toEqual([{}, {}])
  await edit(second, { ...edited, notes: 'theirs' })
  await sync(second)
  const shown = (await before.app.entities.listAll('host')).find(({ id }) => id === edited.id)!
  await before.app.entities.save({ ...shown, notes: 'ours' })
  expect(await before.engine.syncNow()).toMatchObject({ conflicts: 1, errors: [] })

  // Another device deletes a host, and undoes that.
  const deleted = (await get(second, untouched))!
  await second.store.deleteItem(untouched.id)
  await sync(second)
  await before.engine.syncNow()
  // The host is gone from the store, but its password must not be lost with it: the version that
  // the other device restores below has none to offer.
  expect(await before.app.store.getItem(untouched.id)).toBeUndefined()
  await edit(second, deleted)
  await sync(second)
  await before.engine.syncNow()
  await before.app.close()

  // Opens the profile anew from its file, so the passwords have to come from what was stored and
  // not from memory.
  const { app, passwordOf } = await open()
  onTestFinished(() => app.close())
  expect([await passwordOf(edited), await passwordOf(untouched)]).toEqual(['of edited', 'of untouched'])
  const copy = (await app.entities.listAll('host')).find(({ notes }) => notes === 'ours')!
  // The conflict copy has an id of its own and still needs the password of the host it was made
  // from.
  expect(copy).toMatchObject({ label: 'edited (conflict)', config: { password: 'of edited' } })
})

test('history waits for its batch while edits and deletions are sent, and an entry that two devices have replaced becomes two', async () => {
  // Moves the clock forward without waiting, as the batches of history depend on the time that has
  // passed.
  let ahead = 0
  const { first, second, vault } = await twoDevices({ clock: () => Date.now() + ahead })
  const run = (command: string, id = newId()): Entity => {
    return { ...base(vault), id, type: 'command_history', hostId: null, command, executedAt: 1 }
  }
  const commandsOf = async ({ store }: Device) =>
    (await store.listItems({ type: 'command_history' })).map(({ command }) => command).toSorted()
  const shared = run('uptime')
  await first.store.putItem(shared)
  await sync(first, second)
  expect(await commandsOf(second)).toEqual(['uptime'])

  await first.store.putItems([{ entity: run('ls') }, { entity: hostIn(vault, { label: 'web' }) }])
  await sync(first, second)
  // The host has arrived while 'ls' still waits for its batch. Waiting history does not count as
  // pending, so a person sees 0 and not a sync that seems unfinished.
  expect([await commandsOf(second), await labels(second), await first.engine.pendingCount()]).toEqual([
    ['uptime'],
    ['web'],
    0,
  ])
  // Both devices replace the same entry. With 'free' and 'df', the second device sends first, so
  // 'df' keeps the id and 'free' becomes an entry of its own. Then both replace 'df' with 'id';
  // equal texts stay one entry, which leaves free, id and ls.
  for (const [both, expected] of [
    [
      ['free', 'df'],
      ['df', 'free', 'ls'],
    ],
    [
      ['id', 'id'],
      ['free', 'id', 'ls'],
    ],
  ] as const) {
    // The time grows with `ahead`, so the entries of the second round are newer than those of the
    // first, and the two devices differ by 1.
    for (const [at, device] of [first, second].entries())
      await device.store.putItem({ ...run(both[at]!, shared.id), updatedAt: ahead + 5 + at })
    let conflicts = 0
    for (const device of [second, first, first, second]) {
      // Ten minutes a run let the waiting batches go out. The order second, first, first, second
      // gives each device a turn after the other has sent.
      ahead += 10 * 60_000
      conflicts += (await device.engine.syncNow()).conflicts
    }
    // An entry that becomes two is not reported as a conflict, since there is nothing for a person
    // to resolve.
    expect([conflicts, await commandsOf(first), await commandsOf(second)]).toEqual([0, expected, expected])
  }

  const secret = run('login hunter2')
  await first.store.putItem(secret)
  await sync(first, second)
  expect(await commandsOf(second)).toContain('login hunter2')
  await first.store.putItem(run('who'))
  await first.store.deleteItem(secret.id)
  // Only the deletion counts as pending. The new entry 'who' waits for its batch, while the
  // command with the password has to leave the other devices without such a delay.
  expect(await first.engine.pendingCount()).toBe(1)
  await sync(first, second)
  expect(await commandsOf(second)).toEqual(['free', 'id', 'ls'])
})

test('an item that was deleted in a vault which has left its account arrives again in another one', async () => {
  const { first, second, vault } = await twoDevices()
  const left = vaultWith('owner')
  const host = hostIn(left)
  await second.store.upsertVault(left)
  // `fromSync` stores the host as one received at revision 7, so deleting it leaves a deletion to
  // be sent, in a vault that this account's server does not have.
  await second.store.putItem(host, { fromSync: { revision: 7 } })
  await second.store.deleteItem(host.id)
  // The same id, now in a vault that both devices share. The old deletion must neither block the
  // arriving host nor remove it afterwards.
  await first.store.putItem({ ...host, vaultId: vault.id })
  await sync(first, second)
  expect(await second.store.getItem(host.id)).toMatchObject({ vaultId: vault.id, dirty: false })
  // The leftover deletion has to be gone from the outbox as well, or a later run could apply it to
  // the host in its new vault.
  expect(await second.store.outbox.find([host.id])).toEqual(new Map())
})
