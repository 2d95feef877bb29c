/*
 * Checks the smaller tables of the store through its public interface: named values, secrets,
 * chunks, recordings, cursors and pinned keys. All tests share one store on a database in memory,
 * so rows from one test are still there in the next; they don't collide because each test uses its
 * own tables. Most tests write an entry twice, to show that the second write replaces the first.
 */
import { expect, test } from 'vitest'
import { utf8 } from '#core-model/bytes'
import { newId } from '#core-model/ids'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import { createSodiumProvider } from '#crypto/sodium'
import { openNodeSqlite } from './driver.ts'
import { Store } from './store.ts'

const crypto = await createSodiumProvider()
/**
 * Stands in for the system's secret storage, and lets the first test see what opening the store
 * has saved there.
 */
const kept = new Map<string, Uint8Array>()
const secrets = {
  get: async (name: string) => kept.get(name),
  set: async (name: string, bytes: Uint8Array) => void kept.set(name, bytes),
}
const store = await Store.open({ driver: openNodeSqlite(':memory:'), secrets, crypto, profileId: 'default' })

test('a new profile gets a key of its own', () => {
  expect([...kept].map(([name, { length }]) => [name, length])).toEqual([['velmarch.ddk.default', 32]])
})

test('values and secrets are stored by name, and can be replaced and cleared', async () => {
  // A name that was never stored gives undefined for a value, but null for a secret.
  expect([await store.meta.get('sync.last'), await store.secrets.get('ai.apiKey')]).toEqual([undefined, null])
  await store.meta.set('sync.last', { n: 1 })
  await store.meta.set('sync.last', { n: 2 })
  // Null is stored as a value of its own, so reading it gives null and not undefined.
  await store.meta.set('sync.account', null)
  await store.secrets.set('ai.apiKey', 'sécret')
  expect([
    await store.meta.get('sync.last'),
    await store.meta.get('sync.account'),
    await store.secrets.get('ai.apiKey'),
  ]).toEqual([{ n: 2 }, null, 'sécret'])
  await store.secrets.delete('ai.apiKey')
  expect(await store.secrets.get('ai.apiKey')).toBeNull()
})

test('log chunks can be replaced, and removed from the end', async () => {
  // Written out of order, because `list` must sort by index and not by time of writing.
  for (const index of [2, 0, 1, 3]) await store.logChunks.put('log', index, utf8(`chunk ${index}`))
  await store.logChunks.put('log', 1, utf8('again'))
  // The end is open: chunks 2 and 3 both go, and 0 and 1 stay.
  await store.logChunks.deleteFrom('log', 2)
  expect(await store.logChunks.list('log')).toEqual([0, 1])
  expect(await store.logChunks.get('log', 1)).toEqual(utf8('again'))
  await expect(store.logChunks.get('log', 2)).rejects.toMatchObject({
    code: 'STORE_LOG_CHUNK_NOT_FOUND',
    message: 'No chunk 2 for log log',
  })
})

test('recordings are listed newest first, as last saved, and deleted with their chunks', async () => {
  const recording = (id: string, startedAt: number): SessionRecording => ({
    id,
    hostId: null,
    hostLabel: 'web',
    protocol: 'ssh',
    startedAt,
    endedAt: null,
    durationMs: 0,
    byteLength: 0,
    chunkCount: 1,
    cols: 80,
    rows: 24,
    input: false,
    reason: 'session',
    part: 1,
    live: true,
  })
  // `a` and `c` start at the same time, so their ids decide and `a` comes first.
  for (const each of [recording('c', 1), recording('b', 2), recording('a', 1)]) await store.recordings.put(each)
  expect((await store.recordings.list()).map(({ id }) => id)).toEqual(['b', 'a', 'c'])
  // Deliberately not awaited yet, so that `c` is saved again while the list is being read. The
  // listing must not bring back its older state.
  const listing = store.recordings.list()
  await store.recordings.put(recording('c', 3))
  await listing
  // The order comes from the database and the content from memory, so both must have the new start
  // time of `c`.
  expect((await store.recordings.list()).map(({ id, startedAt }) => [id, startedAt])).toEqual([
    ['c', 3],
    ['b', 2],
    ['a', 1],
  ])

  // No recording has the id `orphan`, so only its chunk may be removed by `deleteOrphanChunks`.
  // The chunk of `a` goes later, together with its recording, and that of `b` stays.
  for (const id of ['a', 'b', 'orphan']) await store.recordings.putChunk(id, 0, utf8(id))
  await store.recordings.deleteOrphanChunks()
  await store.recordings.delete('a')
  expect([await store.recordings.chunks('a'), await store.recordings.chunks('b')]).toEqual([[], [0]])
  await expect(store.recordings.getChunk('orphan', 0)).rejects.toMatchObject({
    code: 'STORE_RECORDING_CHUNK_NOT_FOUND',
  })
  // `get` reads the database, while `list` takes its content from memory, so the deletion is
  // checked in both.
  expect(await store.recordings.get('a')).toBeUndefined()
  expect((await store.recordings.list()).map(({ id }) => id)).toEqual(['c', 'b'])
})

test('cursors are stored by vault, and pinned keys by user', async () => {
  const vaultId = newId()
  await store.cursors.set(vaultId, 'one')
  await store.cursors.set(vaultId, 'two')
  expect(await store.cursors.get(vaultId)).toBe('two')
  await store.clearCursors()
  expect(await store.cursors.get(vaultId)).toBeNull()

  const entry = { userId: 'bob', fingerprint: 'f', boxPk: 'b', signPk: 's' }
  await store.pinnedKeys.put(entry)
  // `put` replaces a pinned key without comparing the two, so whoever calls it must have decided
  // that the new one is acceptable.
  await store.pinnedKeys.put({ ...entry, fingerprint: 'g' })
  expect(await store.pinnedKeys.get('bob')).toEqual({ ...entry, fingerprint: 'g' })
  expect(await store.pinnedKeys.get('eve')).toBeUndefined()
})

test('a snapshot can be opened only for its own vault', async () => {
  const sealed = await store.sealSnapshot('snapshot:vault', [utf8('{}')])
  // Opens a copy, so that the attempt under the other name gets `sealed` unchanged and can fail
  // only because of the name.
  expect(store.openSnapshot('snapshot:vault', sealed.slice())).toEqual(utf8('{}'))
  expect(() => store.openSnapshot('snapshot:other', sealed)).toThrow('AEAD decryption failed')
})
