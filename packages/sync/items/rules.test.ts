import { expect, test } from 'vitest'
import type { EntityType } from '#core-model/base'
import { newId } from '#core-model/ids'
import type { Vault } from '#core-model/records/entities'
import type { SyncedSettings } from '#core-model/settings/synced-settings'
import { base, hostIn, identityIn, keyIn, vaultWith } from '../../../test/profile/records.ts'
import { makeConflictCopy, mergeSyncedSettings } from './conflicts.ts'
import { isLocalOnlyByPolicy, stripCredentials } from './credentials.ts'
import { type PlannedDeletion, sortDeletions } from './held.ts'
import { isBelowMark, isRollback, nextSeq } from './marks.ts'
import { realtimeUrl } from './realtime.ts'

const PROXY = { type: 'socks5', host: 'proxy.example.org', port: 1080, password: 'q' } as const
const vault = { id: newId() }

test('deletions wait for a person if they are many, most of their type, or host keys', () => {
  const planned = (type: EntityType, count: number): PlannedDeletion[] =>
    Array.from({ length: count }, () => ({ id: newId(), vaultId: vault.id, type, revision: 1 }))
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
    const counts = new Map(deletions.map(({ type }) => [type, live]))
    expect(sortDeletions(deletions, counts, isHolding).held).toHaveLength(held)
  }
})

test('an older version is recognized by its number, or by its time if there is none', () => {
  const served = (seq?: number, updatedAt = 5) => ({ id: vault.id, seq, updatedAt })
  const marks = [
    [{ at: 9, seq: 8 }, served(7), true],
    [{ at: 9, seq: 7 }, served(7), false],
    [{ at: 9, seq: 7, deleted: true }, served(7), true],
    [{ at: 9 }, served(1), false],
    [{ at: 9, seq: 1 }, served(undefined, 8), true],
    [{ at: 9, deleted: true }, served(undefined, 9), true],
    [undefined, served(), false],
  ] as const
  for (const [mark, version, isBelow] of marks) expect(isBelowMark(mark, version)).toBe(isBelow)
  expect(isRollback(served(3), served(2))).toBe(true)
  expect(isRollback(served(undefined, 9), served(2, 1))).toBe(false)
  expect(isRollback(served(3, 9), served(undefined, 8))).toBe(true)
  expect([nextSeq(served(), undefined), nextSeq(served(4), { at: 1, seq: 9 })]).toEqual([1, 10])
})

test('if a team accepts no passwords, they stay on this device', () => {
  const team: Vault = { ...vaultWith('edit'), teamId: newId() }
  const policy = { syncCredentials: true, keysOnly: true }
  const host = hostIn(team, { config: { username: 'ops', password: 'p', proxy: PROXY } })
  expect(stripCredentials(host, team, policy)).toEqual({
    entity: { ...host, config: { username: 'ops', proxy: PROXY } },
    secrets: { password: 'p' },
  })
  expect(stripCredentials(hostIn(team), team, policy).secrets).toEqual({ password: null })
  const identity = identityIn(team, { password: 'p' })
  expect(stripCredentials(identity, team, policy)).toEqual({
    entity: { ...identity, password: null },
    secrets: { password: 'p' },
  })
  const hardware = keyIn(team, { keyType: 'hardware' })
  expect([hardware, keyIn(team), identity].map((item) => isLocalOnlyByPolicy(item, team, false))).toEqual([
    true,
    false,
    false,
  ])
})

test('the realtime channel has its own URL at the root of the server', () => {
  expect(realtimeUrl('https://sync.example.org/base', { ticket: 't' })).toBe(
    'wss://sync.example.org/api/v1/ws?ticket=t',
  )
  expect(realtimeUrl('http://localhost:8470', { token: 't' })).toBe('ws://localhost:8470/api/v1/ws?token=t')
})

test('a conflict copy is marked in its name, even if the name is long', () => {
  const copy = makeConflictCopy(hostIn(vault, { label: 'x'.repeat(256) }), newId(), 7)
  expect(copy).toMatchObject({ label: `${'x'.repeat(245)} (conflict)`, createdAt: 7, updatedAt: 7 })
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
  expect(mergeSyncedSettings(local, server)).toEqual({
    ...server,
    values: { fontSize: 14, bell: 'none' },
    teamHeads: { [one]: head(5, 'a'), [two]: head(5, 'b'), [three]: head(1, 'a') },
    ownerDevices: { laptop: { verifierRev: 2, at: 2 }, desk: { verifierRev: 1, at: 1 } },
    resolvedProposals: { ['a'.repeat(22)]: 1, ['b'.repeat(22)]: 1 },
  })
})
