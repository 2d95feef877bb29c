import { z } from 'zod'
import { RecordingReason } from '#core-model/terminal/session-recording'
import { SessionId } from '../conventions.ts'

/** The recording of an open session. */
export const RecordingStateView = z.object({
  sessionId: SessionId,
  /** The part that is being written. */
  recordingId: z.string().min(1),
  reason: RecordingReason,
  /** Whether typed input is recorded too. */
  input: z.boolean(),
})
export type RecordingStateView = z.infer<typeof RecordingStateView>
