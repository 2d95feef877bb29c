import { z } from 'zod'
import { SessionRecording } from '#core-model/terminal/session-recording'
import { Bytes, type InvokeTable, Nothing, SessionId, UInt } from '../conventions.ts'
import { RecordingStateView } from '../views/recordings.ts'

const OneRecording = z.object({ id: SessionRecording.shape.id })
const OneSession = z.object({ sessionId: SessionId })
const path = z.string().min(1)

export const recordingInvokes = {
  'recordings.list': { in: Nothing, out: z.array(SessionRecording) },
  /** Some of its chunks, each of whole lines, deflated together. */
  'recordings.read': { in: OneRecording.extend({ start: UInt, end: UInt }), out: z.object({ cast: Bytes }) },
  'recordings.export': { in: OneRecording.extend({ path }), out: z.object({ bytes: UInt }) },
  'recordings.delete': { in: z.object({ ids: z.array(SessionRecording.shape.id) }), out: Nothing },
  'session.recording.get': { in: OneSession, out: RecordingStateView.nullable() },
  'session.recording.start': { in: OneSession.extend({ input: z.boolean() }), out: RecordingStateView.nullable() },
  /** False when the host or its team asked for the recording: it goes on. */
  'session.recording.stop': { in: OneSession, out: z.object({ stopped: z.boolean() }) },
  'activity.export': {
    in: z.object({ format: z.enum(['csv', 'ndjson']), path }),
    out: z.object({ rows: UInt, bytes: UInt }),
  },
} satisfies InvokeTable
