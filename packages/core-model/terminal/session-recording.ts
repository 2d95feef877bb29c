import { z } from 'zod'
import { Ts } from '../base.ts'
import { SessionProtocol } from '../connect/session-request.ts'

/** Asked for by the host's settings, from the session's menu, or by the team of the host's vault. */
export const RecordingReason = z.enum(['host', 'session', 'team'])
export type RecordingReason = z.infer<typeof RecordingReason>

/** One part of a terminal recording; its text lies in chunks beside it. */
export const SessionRecording = z.object({
  id: z.string().min(1),
  hostId: z.string().nullable(),
  hostLabel: z.string(),
  protocol: SessionProtocol,
  startedAt: Ts,
  /** When the record was last saved; null before that. */
  endedAt: Ts.nullable(),
  durationMs: z.int().min(0),
  byteLength: z.int().min(0),
  chunkCount: z.int().min(0),
  cols: z.int().positive(),
  rows: z.int().positive(),
  /** Typed input is recorded too. */
  input: z.boolean(),
  reason: RecordingReason,
  part: z.int().positive(),
  live: z.boolean(),
  vaultId: z.string().optional(),
  teamId: z.string().optional(),
})
export type SessionRecording = z.infer<typeof SessionRecording>
