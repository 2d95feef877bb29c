import { z } from 'zod'
import { RecordingReason } from '#core-model/terminal/session-recording'
import { SessionId } from '../conventions.ts'

/** The recording of a session that is open. */
export const RecordingStateView = z.object({
  sessionId: SessionId,
  /** The part that is being written. */
  recordingId: z.string().min(1),
  reason: RecordingReason,
  /** Typed input is recorded too. */
  input: z.boolean(),
})
export type RecordingStateView = z.infer<typeof RecordingStateView>
