/*
 * Tests pruning by age and by space on one shared set of recordings, and the cap that storage puts
 * on the size of a part.
 */
import { expect, test } from 'vitest'
import { recordingPartBytes, recordingsToPrune, type RecordingSize } from './recording-retention.ts'

const DAY = 86_400_000
const NOW = 100 * DAY
const recording = (id: string, daysAgo: number, live = false): RecordingSize => ({
  id,
  startedAt: NOW - daysAgo * DAY,
  byteLength: 10,
  live,
})
/**
 * The total is 40 bytes with the live one included, so a limit of 30 is met once `old` is gone,
 * while 5 is never met.
 */
const recordings = [recording('new', 1), recording('old', 31), recording('live', 40, true), recording('mid', 20)]

test.each([
  ['by age, though there is space', 30, 1000, ['old']],
  ['none by age when it does not count', 0, 1000, []],
  ['the oldest until the rest fits', 0, 30, ['old']],
  ['all but the newest and the live one', 0, 5, ['old', 'mid']],
  ['the newest too when it is too old', 0.5, 1000, ['old', 'mid', 'new']],
])('recordings to delete: %s', (_, retentionDays, storageBytes, ids) => {
  expect(recordingsToPrune(recordings, { now: NOW, retentionDays, storageBytes })).toEqual(ids)
})

test('a part of a recording is never larger than the space for all recordings', () => {
  expect(recordingPartBytes({ maxSizeMb: 50, storageMb: 16 })).toBe(16_777_216)
})
