import { z } from 'zod'
import { SessionRecording } from '#core-model/terminal/session-recording'
import { Bytes, type InvokeTable, Nothing, SessionId, UInt } from '../conventions.ts'
import { RecordingStateView } from '../views/recordings.ts'

const OneRecording = z.object({ id: SessionRecording.shape.id })
const OneSession = z.object({ sessionId: SessionId })
const path = z.string().min(1)

export const recordingInvokes = {
  'recordings.list': { in: Nothing, out: z.array(SessionRecording) },
  /** Returns several chunks in one compressed block. Each chunk consists of complete lines. */
  'recordings.read': { in: OneRecording.extend({ start: UInt, end: UInt }), out: z.object({ cast: Bytes }) },
  'recordings.export': { in: OneRecording.extend({ path }), out: z.object({ bytes: UInt }) },
  'recordings.delete': { in: z.object({ ids: z.array(SessionRecording.shape.id) }), out: Nothing },
  'session.recording.get': { in: OneSession, out: RecordingStateView.nullable() },
  'session.recording.start': { in: OneSession.extend({ input: z.boolean() }), out: RecordingStateView.nullable() },
  /** `stopped` is false if the host or its team requires the recording, which then continues. */
  'session.recording.stop': { in: OneSession, out: z.object({ stopped: z.boolean() }) },
  'activity.export': {
    in: z.object({ format: z.enum(['csv', 'ndjson']), path }),
    out: z.object({ rows: UInt, bytes: UInt }),
  },
} satisfies InvokeTable
