/*
 * Checks which recordings pruning removes, and that a recording split at its size limit plays back
 * without a lost character. Both tests store into a freshly opened profile and read back through
 * the recording service. Time is set by hand in both, so ages, durations and time stamps are
 * exact.
 */
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { newId } from '#core-model/ids'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import { openProfile } from '../../../test/profile/profile.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { SessionRecorder } from './recorder.ts'
import { RecordingService } from './recordings.ts'

const DAY = 86_400_000
const MB = 1_048_576
const NOW = 100 * DAY

const recordingOf = (id: string, fields: Partial<SessionRecording>): SessionRecording => ({
  id,
  hostId: null,
  hostLabel: 'web',
  protocol: 'ssh',
  startedAt: NOW,
  endedAt: NOW,
  durationMs: 0,
  byteLength: 0,
  chunkCount: 0,
  cols: 80,
  rows: 24,
  input: false,
  reason: 'host',
  part: 1,
  live: false,
  ...fields,
})

test('recordings too old for the person or their team are deleted; if space is short, so are the oldest', async () => {
  const { app, context, store, settings, state, team, setPolicy } = await openProfile()
  onTestFinished(() => app.close())
  state.now = NOW - DAY
  await context.settledTime()
  state.now = NOW
  await settings.set({ 'recording.retentionDays': 60 })
  await setPolicy(team, { 'retention.recordingsMaxDays': 30 })
  const [host, deletedHost] = [hostIn(team), hostIn(team)]
  await store.putItems([{ entity: host }, { entity: deletedHost }])
  // Stored first and then deleted, so that one recording below refers to a host that no longer
  // exists but whose team's limit still applies.
  await store.deleteItem(deletedHost.id)
  // Within the person's 60 days but beyond the team's 30, so what decides is whether a team is
  // found: on the recording itself, through its host, or not at all.
  const fortyDaysAgo = { startedAt: NOW - 40 * DAY }
  const stored = [
    recordingOf('too old', { startedAt: NOW - 70 * DAY }),
    recordingOf('too old, but live', { startedAt: NOW - 70 * DAY, live: true }),
    recordingOf('old', fortyDaysAgo),
    recordingOf('too old for the team', { ...fortyDaysAgo, vaultId: team.id, teamId: team.teamId! }),
    // Earlier versions did not store the team.
    recordingOf('too old for the team of the host', { ...fortyDaysAgo, hostId: host.id }),
    recordingOf('too old for the team of the deleted host', { ...fortyDaysAgo, hostId: deletedHost.id }),
    recordingOf('large', { startedAt: NOW - 2 * DAY, byteLength: 10 * MB }),
    recordingOf('larger', { startedAt: NOW - DAY, byteLength: 20 * MB }),
  ]
  for (const recording of stored) await store.recordings.put(recording)
  // The callback names the recording that is still running, which neither its age nor the storage
  // limit may remove.
  const recordings = new RecordingService(app, (id) => id === 'too old, but live')
  const kept = async () => (await recordings.list()).map(({ id }) => id)
  await recordings.prune()
  expect(await kept()).toEqual(['larger', 'large', 'old', 'too old, but live'])
  await settings.set({ 'recording.storageMb': 16 })
  await recordings.prune()
  // The newest recording stays although its 20 MB alone exceed the 16 MB limit. Everything older
  // goes, even "old", which counts 0 bytes.
  expect(await kept()).toEqual(['larger', 'too old, but live'])
})

test('a recording is split into parts without losing a character', async () => {
  const { app, store, personal } = await openProfile()
  onTestFinished(() => app.close())
  let now = 9000
  const steady = vi.spyOn(performance, 'now').mockImplementation(() => now)
  onTestFinished(() => steady.mockRestore())
  // The clock is set back by a second while the recording runs.
  let date = 7_200_000
  const recorder = new SessionRecorder(
    store.recordings,
    {
      hostId: newId(),
      hostLabel: 'web',
      protocol: 'ssh',
      cols: 80,
      rows: 24,
      input: false,
      reason: 'host',
      vaultId: personal.id,
    },
    { startedAt: date, begunAt: now, charset: 'UTF-8', maxBytes: MB, clock: () => date, onPart() {}, onFailed() {} },
  )
  const euro = Buffer.from('€')
  // The header was already encoded in the constructor, so it keeps 80x24; the stored record takes
  // the new size, and the cast gets a resize event at 0.
  recorder.resize(132, 43, now)
  now += 1500
  date += 500
  // The letters alone reach the size limit, so this one call closes part 1 and opens part 2. The
  // first byte of the euro sign yields no text yet and waits in the decoder that both parts share.
  void recorder.output(Buffer.concat([Buffer.alloc(MB, 'a'), euro.subarray(0, 1)]), now)
  now += 2
  void recorder.output(euro.subarray(1), now)
  // Two of three bytes never become a character, so stopping writes them out as U+FFFD.
  void recorder.output(euro.subarray(0, 2), now)
  await recorder.stop()
  const recordings = new RecordingService(app, () => false)
  const [second, first] = await recordings.list()
  // Part 1 ends at 7,200,000 + 1500, because an end earlier than start plus duration is not
  // accepted from the clock, which shows 7,200,500. Part 2 starts at that clock time.
  expect([first, second]).toMatchObject([
    { part: 1, cols: 132, durationMs: 1500, live: false, endedAt: 7_201_500 },
    { part: 2, cols: 132, durationMs: 2, live: false, startedAt: 7_200_500, vaultId: personal.id },
  ])
  expect(await text(recordings.cast(first!.id))).toBe(
    `{"version":2,"width":80,"height":24,"timestamp":7200,"title":"web"}\n[0,"r","132x43"]\n[1.5,"o","${'a'.repeat(MB)}"]\n`,
  )
  expect(await text(recordings.cast(second!.id))).toBe(
    '{"version":2,"width":132,"height":43,"timestamp":7200,"title":"web"}\n[0.002,"o","€"]\n[0.002,"o","\uFFFD"]\n',
  )
})
