/*
 * Checks how folder files are encrypted, read back and merged. The first two tests encode real
 * files and give the decoder whole, cut, altered or forged bytes. The last one builds decoded
 * files by hand, so merging is tested without encryption.
 */
import { expect, test } from 'vitest'
import { utf8 } from '#core-model/bytes'
import { newId } from '#core-model/ids'
import { crypto } from '../../../test/profile/profile.ts'
import { bucketSize, decodeFile, encodeFile } from './data-file.ts'
import type { FolderFileHeader, FolderRecord } from './records.ts'
import { merge, type ReadFile } from './view.ts'

const folder = { crypto, key: new Uint8Array(32).fill(1), vaultId: newId() }
const MINUTE = 60_000

/**
 * `n` must be set to the number of records when a file is encoded, as the decoder reads no more
 * than that.
 */
const headerOf = (fields: Partial<FolderFileHeader> = {}): FolderFileHeader => ({
  f: newId(),
  kind: 'log',
  dev: 'a',
  devName: 'A',
  at: 1,
  readAt: null,
  seq: 1,
  v: 1,
  n: 0,
  ...fields,
})
const recordOf = (fields: Partial<FolderRecord> = {}): FolderRecord => ({
  r: newId(),
  i: 'item',
  t: 'tag',
  o: 'a',
  h: 1,
  v: { a: 1 },
  d: false,
  x: 'AAAA',
  ...fields,
})
/**
 * The third record has a fractional `h`. It can be encoded, but is dropped when read, so four
 * records give three.
 */
const records = [recordOf(), recordOf({ i: 'other' }), recordOf({ h: 1.5 }), recordOf()]

/**
 * Past the end, subarray returns fewer bytes or none, which the decoder takes as the end of the
 * file.
 */
const decode = (key: typeof folder, file: Uint8Array) =>
  decodeFile(key, async (position, length) => file.subarray(position, position + length))

test('an incomplete file and a file of another folder are recognized', async () => {
  const file = await encodeFile(folder, headerOf({ n: records.length }), records)
  expect(file.length).toBe(4096)
  // The padding is zeros, so the last other byte belongs to the last record. Cutting or changing
  // it breaks that frame alone: of the three valid records, two remain.
  const used = file.findLastIndex((byte) => byte !== 0) + 1
  const changed = Uint8Array.from(file)
  changed[used - 1]! ^= 1
  const cases: [Uint8Array, string, number][] = [
    // An invalid clock value affects only its own record.
    [file, 'ok', 3],
    [file.subarray(0, used - 1), 'partial', 2],
    [changed, 'partial', 2],
    [file.subarray(0, 100), 'partial', 0],
    [file.subarray(0, 5), 'partial', 0],
    [utf8('Dear diary'), 'foreign', 0],
  ]
  for (const [bytes, status, count] of cases) {
    const decoded = await decode(folder, bytes)
    expect([decoded.status, decoded.records.length]).toEqual([status, count])
  }
  // The key is the same, but the vault id is part of what each envelope is bound to, so even the
  // header does not open.
  const other = { ...folder, vaultId: newId() }
  expect(await decode(other, file)).toEqual({ status: 'unreadable', records: [] })
  expect([4096, 4097, 20_000].map(bucketSize)).toEqual([4096, 8192, 32_768])
})

test('a file is read in parts, and no further than its content is genuine', async () => {
  // As text, two of these exceed the 1 MiB that the decoder requests at a time, so a record has to
  // be joined from several reads.
  const long = recordOf({ x: 'A'.repeat(800_000) })
  const file = await encodeFile(folder, headerOf({ n: 3 }), [long, recordOf(), long])
  const { status, records: held } = await decode(folder, file)
  expect([status, held.map(({ x }) => x?.length)]).toEqual(['ok', [800_000, 4, 800_000]])

  // Somebody without the key can copy the beginning of a file, and claim a length.
  const start = file.subarray(0, 1000)
  // A frame head that claims 4,294,967,295 bytes, with a checksum of 0. It must be refused before
  // its body is requested.
  const forged = new Uint8Array(8)
  forged.fill(255, 0, 4)
  for (const beginning of [utf8('VLFS1\n'), utf8('VLFS'), start]) {
    // Counts what is requested, not what exists: the reader below fills up with zeros, so the file
    // seems endless.
    let highest = 0
    await decodeFile(folder, async (position, length) => {
      highest = Math.max(highest, position + length)
      const part = new Uint8Array(length)
      const made = new Uint8Array(Buffer.concat([beginning, forged])).subarray(position)
      part.set(made.subarray(0, length))
      return part
    })
    expect(highest).toBeLessThan(8_000_000)
  }
})

test('all devices see the same winning versions, and the gaps in a log', async () => {
  const read = (header: Partial<FolderFileHeader>, held: FolderRecord[] = [], status: ReadFile['status'] = 'ok') => ({
    name: newId(),
    size: 0,
    modifiedAt: 0,
    status,
    records: held,
    header: headerOf(header),
  })
  // Both have the same `i` and `h`, so `o` decides and "b" wins over "a".
  const [tied, winner] = [recordOf({ o: 'a', h: 5 }), recordOf({ o: 'b', h: 5 })]
  const twice = read({ seq: 1 }, [tied])
  // Device a has logs 1, 2 and 4. The snapshot of b covers a up to 3, which closes the gap, so a
  // is covered up to 4. The copy shares its file id with the first and counts as a duplicate.
  const files = [
    twice,
    { ...twice, name: 'copy' },
    read({ seq: 2, at: 6 * MINUTE }, [winner], 'partial'),
    read({ seq: 4 }),
    read({ dev: 'b', kind: 'snap', covers: { a: 3, c: 7 } }, [recordOf({ h: 4 })]),
    read({ dev: 'b', kind: 'seen', at: 9 }),
  ]
  for (const order of [files, files.toReversed()]) {
    const view = await merge(order, 2)
    expect(view.heads.get('item')).toBe(winner)
    expect(view).toMatchObject({ maxH: 6 * MINUTE * 1000, covers: { a: 4, c: 7 } })
    expect(view.problems).toEqual({ partial: 1, unreadable: 0, duplicates: 1, keyFiles: 2 })
    expect(view.devices).toContainEqual(expect.objectContaining({ id: 'a', lastWriteAt: 6 * MINUTE, files: 4 }))
    // The `seen` file sets only the time of reading, 9. The time of writing, 1, comes from the
    // snapshot.
    expect(view.devices).toContainEqual(expect.objectContaining({ id: 'b', lastWriteAt: 1, lastReadAt: 9 }))
  }
  // A device whose clock is far in the future does not push everybody's values out of range.
  expect(await merge([read({ at: 1e14 }), read({ at: 2 })], 1)).toMatchObject({ maxH: 2000 })
})
