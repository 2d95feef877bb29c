// The cost of a log and of a recording on the event loop, which every terminal's output passes, and of reading a long
// recording.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { newId } from '#core-model/ids'
import type { SessionLog } from '#core-model/terminal/session-log'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import { LogRecorder } from '#sessions/logs/log-recorder'
import { SessionRecorder } from '#sessions/recordings/recorder'
import { RecordingService } from '#sessions/recordings/recordings'
import { SessionLogs } from '#sessions/logs/session-logs'
import { openApp } from '../../test/profile/profile.ts'
import { time } from '../shared/profile.ts'

/**
 * Sends the same 200 MB first through a log and then through a recording, and prints time,
 * processor time and memory for each. Stopping is timed apart, because work may remain after the
 * last piece. The recording reports its parts through a callback, and the first of them is read
 * back at the end.
 */
const MEGABYTES = 200
/** The size of the core's chunks. */
const PIECE = 62_500
/**
 * The numbers make the lines differ, so the text is not one line repeated.
 */
const line = (at: number) => `${at} \x1b[32mok\x1b[0m the service answered in ${at % 997} ms, as it should\r\n`
/**
 * A line has at least 58 bytes, so 2000 lines exceed 116,000 and the cut leaves exactly `PIECE`
 * bytes.
 */
const piece = Buffer.from(Array.from({ length: 2000 }, (_, at) => line(at)).join('')).subarray(0, PIECE)

const folder = mkdtempSync(join(tmpdir(), 'velmarch-recordings-'))
const app = await openApp(join(folder, 'velmarch.db'))
const { id: vaultId } = await app.vaults.personal()
const startedAt = Date.now()
const terminal = { hostId: null, hostLabel: 'web', protocol: 'ssh', cols: 80, rows: 24 } as const

const logs = new SessionLogs(app)
/**
 * `logOf` reads `vaultId`, `startedAt` and `terminal`, so it can only be called below their
 * declarations.
 */
const log = new LogRecorder(logs, logOf())
await flood('a log', (bytes) => log.output(bytes, performance.now()))
await time('its end', () => log.stop())

const parts: SessionRecording[] = []
const recorder = new SessionRecorder(
  app.store.recordings,
  { ...terminal, input: false, reason: 'session', vaultId },
  {
    startedAt,
    begunAt: performance.now(),
    charset: 'UTF-8',
    maxBytes: 50 * 1_048_576,
    clock: Date.now,
    // At least one part must have been reported by the time `stop` is done, because the read below
    // takes the first.
    onPart: (part) => parts.push(part),
    onFailed: (error) => console.error(error),
  },
)
await flood('a recording', (bytes) => recorder.output(bytes, performance.now()))
await time('its end', () => recorder.stop())

const recordings = new RecordingService(app, () => false)
await time('a recording of 50 MB read (1000 ms at most)', () => recordings.deflated(parts[0]!.id, 0, Infinity))
await app.close()
rmSync(folder, { recursive: true })

/** As fast as `take` accepts it. */
async function flood(what: string, take: (bytes: Uint8Array) => Promise<void> | void): Promise<void> {
  const cpu = process.cpuUsage()
  await time(`${MEGABYTES} MB into ${what}`, async () => {
    // 200,000,000 / 62,500 makes 3,200 pieces.
    for (let sent = 0; sent < MEGABYTES * 1e6; sent += PIECE) {
      await take(piece)
      // Awaiting a `take` that returns nothing yields only to microtasks. A full turn lets timers
      // and finished file operations run between pieces, as they would between chunks from a
      // server.
      await nextTurn()
    }
  })
  // The difference since `cpu`, in microseconds: 1,000,000 of them are 1,000 ms, or 5.0 ms for
  // each of the 200 megabytes.
  const { user, system } = process.cpuUsage(cpu)
  // Memory at this moment, not the peak.
  const memory = Math.round(process.memoryUsage.rss() / 1e6)
  console.log(`  ${((user + system) / 1000 / MEGABYTES).toFixed(1)} ms of work for a megabyte; ${memory} MB of memory`)
}

/**
 * An empty log that ends when it starts. Everything about its content begins at zero.
 */
function logOf(): SessionLog {
  const content = { endedAt: startedAt, byteLength: 0, chunkCount: 0, truncated: false, bookmarked: false, comment: '' }
  const times = { createdAt: startedAt, updatedAt: startedAt, startedAt }
  const author = { authorUserId: null, deviceName: 'bench' }
  return { type: 'session_log', id: newId(), vaultId, charset: 'UTF-8', ...terminal, ...times, ...content, ...author }
}
