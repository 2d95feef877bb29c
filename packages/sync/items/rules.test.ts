/*
 * Checks the rules that decide what syncing does with records, by calling them directly, without a
 * server or a store. They cover how edits and settings merge, which deletions are held, how two
 * versions relate, which credentials stay on the device and how copies and URLs are named. For
 * versions, nextVersion produces what is sent, markOf turns a version into what a device
 * remembers, and relationOf compares that memory with a version that is served. Several tests are
 * tables whose neighbouring rows lie on either side of a limit, so a changed rule shows up as one
 * failing row.
 */
import { expect, test } from 'vitest'
import type { EntityType } from '#core-model/base'
import { isId, newId } from '#core-model/ids'
import { makeConflictCopy } from '#core-model/records/conflicts'
import { mergeEdits, mergeSyncedSettings } from '#core-model/records/merge'
import type { Entity, Vault } from '#core-model/records/entities'
import type { SyncedSettings } from '#core-model/settings/synced-settings'
import { base, groupIn, hostIn, identityIn, keyIn, vaultWith } from '../../../test/profile/records.ts'
import { isLocalOnlyByPolicy, stripCredentials } from './credentials.ts'
import { type PlannedDeletion, sortDeletions } from './held.ts'
import { realtimeUrl } from './realtime.ts'
import {
  isGone,
  type Mark,
  markOf,
  nextVersion,
  type Relation,
  relationOf,
  relationOfPasswords,
  type Stamp,
  type Version,
} from './versions.ts'

const PROXY = { type: 'socks5', host: 'proxy.example.org', port: 1080, password: 'q' } as const
const vault = { id: newId() }

const CLOUD = { provider: 'aws-ec2', enabled: true } as const

// A row holds the rule, the record both sides started from, the edit made here, the edit made
// elsewhere and the fields expected on top of that record. An expected undefined means that the
// two edits cannot be merged.
test.each<[string, Entity, ours: object, theirs: object, merged: object | undefined]>([
  [
    'a key that is renamed here and whose passphrase is saved there keeps both',
    keyIn(vault),
    { label: 'deploy' },
    { passphrase: 'secret' },
    { label: 'deploy', passphrase: 'secret' },
  ],
  [
    'the halves of a key stay together, and other edits are kept',
    keyIn(vault),
    { label: 'deploy', passphrase: 'secret' },
    { privateKey: 'new', publicKey: 'new' },
    { label: 'deploy', passphrase: null, privateKey: 'new', publicKey: 'new' },
  ],
  ['a login is never mixed', identityIn(vault), { username: 'deploy' }, { password: 'new' }, undefined],
  [
    'nor is that of a host',
    hostIn(vault, { config: { username: 'root' } }),
    { config: { username: 'deploy' } },
    { config: { username: 'root', password: 'new' } },
    undefined,
  ],
  [
    'a login that one side has changed belongs to other edits',
    identityIn(vault),
    { username: 'deploy', password: 'new' },
    { label: 'web' },
    { label: 'web', username: 'deploy', password: 'new' },
  ],
  [
    'what one side has removed stays away',
    hostIn(vault, { osOverride: 'debian' }),
    { osOverride: undefined },
    { notes: 'theirs' },
    { osOverride: undefined, notes: 'theirs' },
  ],
  [
    'two refreshes of a cloud group by earlier versions are no conflict',
    groupIn(vault, { cloudSync: CLOUD }),
    { name: 'Live', cloudSync: { ...CLOUD, lastRefreshAt: 1 } },
    { cloudSync: { ...CLOUD, lastRefreshAt: 2 } },
    { name: 'Live', cloudSync: { ...CLOUD, lastRefreshAt: 2 } },
  ],
])('%s', (_, record, ours, theirs, merged) => {
  // The assignment is shallow: an edit of config replaces the whole config, and a field set to
  // undefined overwrites the earlier value, which stands for removing it.
  const side = (edit: object): Entity => Object.assign({}, record, edit)
  // The merged record is expected to carry the date 2, although no edit in the table sets a date.
  // Rows without a merge stay undefined.
  const expected = merged && { ...side(merged), updatedAt: 2 }
  // In the second row, the passphrase saved here belongs to the old private key. Once the other
  // side has replaced the key, keeping it would pair a new key with a passphrase that does not
  // open it, so null is expected while the label survives.
  expect(mergeEdits(record, side(ours), side(theirs))).toEqual(expected)
})

test('deletions wait for a person if they are many, most of their type, or host keys', () => {
  const planned = (type: EntityType, count: number): PlannedDeletion[] =>
    Array.from({ length: count }, () => ({ id: newId(), vaultId: vault.id, type, revision: 1 }))
  // A case holds the planned deletions, the number of live records of each type, whether deletions
  // are being held already, and how many must be held. Five of nine hosts are held but five of ten
  // are not, so exactly half still passes, and four of four pass because they are few. Across
  // types, 20 pass and 21 are held together. Command history passes even while holding, and a
  // known host is held without taking the other deletion with it.
  const cases: [planned: PlannedDeletion[], live: number, isHolding: boolean, held: number][] = [
    [planned('host', 5), 9, false, 5],
    [planned('host', 5), 10, false, 0],
    [planned('host', 4), 4, false, 0],
    [[...planned('host', 4), ...planned('tag', 16)], 100, false, 0],
    [[...planned('host', 4), ...planned('tag', 17)], 100, false, 21],
    [planned('command_history', 500), 500, true, 0],
    [[...planned('known_host', 1), ...planned('host', 1)], 100, false, 1],
    [planned('host', 1), 100, true, 1],
  ]
  for (const [deletions, live, isHolding, held] of cases) {
    // Every type in a case gets the same live count; repeated types collapse in the map.
    const counts = new Map(deletions.map(({ type }) => [type, live]))
    expect(sortDeletions(deletions, counts, isHolding).held).toHaveLength(held)
  }
})

test('the relation of two versions follows from what their authors had seen', () => {
  // Leaving out the past stands for a version written by an earlier application, which is not the
  // same as an empty past.
  const version = (seq: number, at: number, past?: Stamp[]): Version => ({ updatedAt: at, seq, past })
  // The date is that of the deletion. The number stays that of the deleted version, whose own
  // stamp comes first in the past: gone(3, 35, [[3, 30], …]) deletes version 3 of time 30.
  const gone = (seq: number, at: number, past: Stamp[]): Version => ({ ...version(seq, at, past), deleted: true })
  // A stamp is a number and a date, and a past lists its stamps from the newest to the oldest.
  const [first, second]: Stamp[] = [
    [1, 10],
    [2, 20],
  ]
  const third = markOf(version(3, 30, [second!, first!]))
  const legacy = markOf(version(3, 30))
  // This past goes back no further than number 40, so it cannot say whether version 3 was seen.
  const recently: Stamp[] = [[40, 400]]
  // The relation is that of the served version to the known one. Version 4 that lists [3, 30] has
  // seen the third and is newer. Version 3 of time 31 has the same number but another date, and
  // neither side lists the other, so they have forked.
  const cases: [known: Mark | undefined, served: Version, relation: Relation][] = [
    [undefined, version(1, 10, []), 'newer'],
    [third, version(3, 30, [second!, first!]), 'same'],
    [third, version(4, 40, [[3, 30], second!, first!]), 'newer'],
    [third, version(2, 20, [first!]), 'older'],
    // After a backup was restored: as many, fewer and more edits than the server has lost.
    [third, version(3, 31, [second!, first!]), 'forked'],
    [third, version(2, 21, [first!]), 'forked'],
    [third, version(5, 50, [[4, 41], [3, 31], second!, first!]), 'forked'],
    // What is older than all that the other has noted counts as seen.
    [third, version(41, 410, recently), 'newer'],
    [markOf(version(41, 410, recently)), version(3, 30, [second!, first!]), 'older'],
    [{ ...third, deleted: true }, version(3, 30, [second!, first!]), 'older'],
    [{ ...third, deleted: true }, version(2, 20, [first!]), 'older'],
    [{ ...third, deleted: true }, version(3, 31, [second!, first!]), 'forked'],
    [{ ...third, deleted: true }, version(1003, 30, [[3, 30], second!, first!]), 'newer'],
    // A deletion says which version was deleted.
    [third, gone(3, 35, [[3, 30], second!, first!]), 'newer'],
    [third, gone(2, 35, [second!, first!]), 'forked'],
    [markOf(version(1003, 40, [[3, 35], [3, 30], second!, first!])), gone(3, 35, [[3, 30], second!, first!]), 'older'],
    [markOf(gone(3, 35, [[3, 30], second!, first!])), gone(3, 35, [[3, 30], second!, first!]), 'same'],
    [markOf(gone(3, 35, [[3, 30], second!, first!])), version(4, 40, [[3, 30], second!, first!]), 'forked'],
    // Both have merged the other's version, which was deleted meanwhile.
    [markOf(gone(3, 35, [[4, 40], [3, 30], first!])), version(4, 40, [[3, 35], [3, 30], first!]), 'older'],
    // From an earlier version of the application, only the number is known, or only the time.
    [legacy, version(2, 40), 'older'],
    [legacy, version(4, 20), 'newer'],
    [legacy, version(3, 31), 'forked'],
    [{ ...legacy, deleted: true }, version(3, 30), 'older'],
    [{ at: 30 }, version(1, 10), 'newer'],
    [legacy, { updatedAt: 20 }, 'older'],
  ]
  // The rows have no names, so the pair itself goes into the failure message.
  for (const [known, served, relation] of cases)
    expect(relationOf(known, served), JSON.stringify([known, served])).toBe(relation)
  // The table calls the same pair older, because number 2 is below 3. If numbers do not follow the
  // order of writing, the dates decide, and 40 is later than 30.
  expect(relationOf(legacy, version(2, 40), { isNumberedInOrder: false })).toBe('newer')

  // What this device has merged is not forgotten with the next version of somebody who never saw it.
  const merged = markOf(version(3, 31, [first!]), undefined, third)
  // The author of version 4 lists only [3, 31] and the first version. The stamp [3, 30] is known
  // solely through the mark passed on as the third argument; without it, the served version would
  // look like a fork.
  expect(relationOf(markOf(version(4, 40, [[3, 31], first!]), undefined, merged), version(3, 30))).toBe('older')

  // A host was deleted here, and another version of it then came from elsewhere.
  const survivor = markOf(version(4, 40, [first!]), undefined, markOf(gone(3, 35, [[3, 30], first!])))
  // The memory of the deletion has to outlast more than one later version, so it is handed on a
  // second time.
  const later = markOf(version(5, 50, [[4, 40], first!]), undefined, survivor)
  // Version 3 of time 30 is the one that the deletion named and stays gone under both marks.
  // Version 6 of time 60 is not covered by it.
  for (const mark of [survivor, later])
    expect([isGone(version(3, 30), mark), isGone(version(6, 60), mark)]).toEqual([true, false])

  // An older server does not say what the author of a deletion had seen.
  expect(relationOf(third, undefined)).toBe('newer')
  // With isLost, a known version that has a past counts as forked, while a first version with an
  // empty past still gives way.
  expect(relationOf(third, undefined, { isLost: true })).toBe('forked')
  expect(relationOf(markOf(version(1, 10, [])), undefined, { isLost: true })).toBe('newer')
})

test('a password gives way to somebody who has seen it, or may have, since an earlier application was in between', () => {
  // The number serves as the date as well. Without passwordsSeen, the version stands for one from
  // an earlier application, which does not say what its author had seen.
  const version = (password: string, passwordsSeen?: number[], seq = 1) => ({
    updatedAt: seq,
    seq,
    past: [],
    passwords: { password },
    passwordsSeen,
  })
  // The version lists no passwords seen, yet its mark does: the lines below build on that list.
  const old = markOf(version('old'))
  const typed = markOf(version('new', [5, ...old.passwordsSeen!]), undefined, old)
  const edited = markOf(version('new', undefined, 6), undefined, old)
  expect(relationOfPasswords(old, typed)).toBe('newer')
  expect(relationOfPasswords(typed, old)).toBe('older')
  // The author of "newest" knew the old password but not "new", and the other way round, so
  // neither may replace the other.
  expect(relationOfPasswords(typed, version('newest', [7, ...old.passwordsSeen!]))).toBe('forked')
  // Here the list comes from a mark that an earlier application's version has passed through, so
  // its author may have seen "new" and is given the benefit of that.
  expect(relationOfPasswords(typed, version('newest', [7, ...edited.passwordsSeen!]))).toBe('newer')
})

test('a version that is sent names those before it, and keeps its number when it is sent again', () => {
  // The device last saw version 2 of time 20, which followed version 1 of time 10.
  const mark: Mark = { at: 20, seq: 2, past: [[1, 10]] }
  // The record still carries the number it was based on; only its later date shows that it was
  // edited.
  const edited = { updatedAt: 30, seq: 2 }
  expect(nextVersion({ updatedAt: 5 }, undefined, 'a')).toEqual({ updatedAt: 5, seq: 1, past: [] })
  // The date equals that of the mark, so nothing was edited and sending it again must not create
  // another version.
  expect(nextVersion({ updatedAt: 20, seq: 2 }, mark, 'a')).toEqual({ updatedAt: 20, seq: 2, past: mark.past })
  // Time 30 is later than the mark's 20, so this is a new version, and the mark's own stamp [2,
  // 20] moves to the front of its past.
  const next = nextVersion(edited, mark, 'a')
  const past = [
    [2, 20],
    [1, 10],
  ]
  expect(next).toMatchObject({ updatedAt: 30, past })
  // The same arguments give the same number, so a repeated sending is recognised. The number also
  // depends on the last argument, which is why the expectation above leaves it out.
  expect(next).toEqual(nextVersion(edited, mark, 'a'))
  // Another device may edit the same version, and date its edit the same.
  expect(relationOf(markOf(next), nextVersion(edited, mark, 'b'))).toBe('forked')
  // A record that comes back after its deletion needs a new number even if its date is unchanged.
  // With the old one it would count as the deleted version, as the table of relations shows.
  expect(nextVersion({ updatedAt: 20, seq: 2 }, { ...mark, deleted: true }, 'a').seq).toBeGreaterThan(next.seq)
})

test('if a team accepts no passwords, they stay on this device', () => {
  const team: Vault = { ...vaultWith('edit'), teamId: newId() }
  // Credentials may sync in general, but keysOnly still keeps the passwords back.
  const policy = { syncCredentials: true, keysOnly: true }
  const host = hostIn(team, { config: { username: 'ops', password: 'p', proxy: PROXY } })
  expect(stripCredentials(host, team, policy)).toEqual({
    entity: { ...host, config: { username: 'ops', proxy: PROXY } },
    secrets: { password: 'p' },
    isWithheld: true,
  })
  // A host without a password yields null and not a missing field.
  expect(stripCredentials(hostIn(team), team, policy).secrets).toEqual({ password: null })
  const identity = identityIn(team, { password: 'p' })
  // An identity keeps its password field, emptied to null, whereas the host's config above loses
  // the field.
  expect(stripCredentials(identity, team, policy)).toEqual({
    entity: { ...identity, password: null },
    secrets: { password: 'p' },
  })
  const hardware = keyIn(team, { keyType: 'hardware' })
  // The hardware key stays on the device as a whole. The identity does not, although its password
  // is taken out.
  expect([hardware, keyIn(team), identity].map((item) => isLocalOnlyByPolicy(item, team, false))).toEqual([
    true,
    false,
    false,
  ])
})

test('the realtime channel has its own URL at the root of the server', () => {
  // The path "/base" is dropped, and the scheme follows that of the server: https becomes wss,
  // http becomes ws.
  expect(realtimeUrl('https://sync.example.org/base', { ticket: 't' })).toBe(
    'wss://sync.example.org/api/v1/ws?ticket=t',
  )
  expect(realtimeUrl('http://localhost:8470', { token: 't' })).toBe('ws://localhost:8470/api/v1/ws?token=t')
})

test('a conflict copy is marked in its name, even if the name is long', () => {
  const host = hostIn(vault, { label: 'x'.repeat(256) })
  const copy = makeConflictCopy(host)
  // The suffix takes 11 characters, so 245 of the 256 are left for the name and the copy is no
  // longer than the original.
  expect(copy).toMatchObject({ label: `${'x'.repeat(245)} (conflict)` })
  expect(isId(copy.id) && copy.id !== host.id).toBe(true)
})

test('settings are merged value by value, and lists element by element', () => {
  const rule = (regex: string, color: string) => ({ regex, color })
  const settings = (values: object): SyncedSettings =>
    Object.assign(base(vault), { type: 'synced_settings', values } as const)
  const before = {
    appTheme: 'light',
    scrollback: 3000,
    keywordHighlight: { enabled: true, rules: [rule('1', 'a'), rule('2', 'b')] },
  }
  // Compared with the earlier settings, this side removes rule 1, adds rule 3 and changes the
  // scrollback.
  const ours = {
    ...before,
    scrollback: 5000,
    fontSize: 18,
    keywordHighlight: { enabled: true, rules: [rule('2', 'b'), rule('3', 'c')] },
  }
  const theirs = {
    ...before,
    appTheme: 'dark',
    keywordHighlight: { enabled: true, rules: [rule('1', 'a'), rule('2', 'new')] },
  }
  // Rules are matched by their regex: rule 1 stays removed, rule 2 takes the other side's colour
  // and rule 3 is added. A value changed on one side wins over the untouched one, as "dark" does
  // here.
  expect(mergeSyncedSettings(settings(before), settings(ours), settings(theirs)).values).toEqual({
    appTheme: 'dark',
    scrollback: 5000,
    fontSize: 18,
    keywordHighlight: { enabled: true, rules: [rule('2', 'new'), rule('3', 'c')] },
  })
})

test('settings of two devices are merged, and the server wins if both have a value', () => {
  const [one, two, three] = [newId(), newId(), newId()]
  const head = (epoch: number, digit: string) => ({ epoch, hash: digit.repeat(64) })
  const settings = (fields: Partial<SyncedSettings>): SyncedSettings => ({
    ...base(vault),
    type: 'synced_settings',
    values: {},
    ...fields,
  })
  const local = settings({
    values: { fontSize: 12, bell: 'none' },
    teamHeads: { [one]: head(5, 'a'), [two]: head(5, 'a'), [three]: head(1, 'a') },
    ownerDevices: { laptop: { verifierRev: 2, at: 2 } },
    resolvedProposals: { ['a'.repeat(22)]: 1 },
  })
  const server = settings({
    values: { fontSize: 14 },
    teamHeads: { [one]: head(4, 'b'), [two]: head(5, 'b') },
    ownerDevices: { laptop: { verifierRev: 1, at: 1 }, desk: { verifierRev: 1, at: 1 } },
    resolvedProposals: { ['b'.repeat(22)]: 1 },
  })
  // Without a common earlier version, the server's font size wins and the bell, set only here, is
  // kept. Team heads go by epoch: 5 beats 4, the server wins the tie at 5, and a head known only
  // here stays. The laptop keeps its higher verifierRev, and the resolved proposals of both are
  // united.
  expect(mergeSyncedSettings(undefined, local, server)).toEqual({
    ...server,
    values: { fontSize: 14, bell: 'none' },
    teamHeads: { [one]: head(5, 'a'), [two]: head(5, 'b'), [three]: head(1, 'a') },
    ownerDevices: { laptop: { verifierRev: 2, at: 2 }, desk: { verifierRev: 1, at: 1 } },
    resolvedProposals: { ['a'.repeat(22)]: 1, ['b'.repeat(22)]: 1 },
  })
})
