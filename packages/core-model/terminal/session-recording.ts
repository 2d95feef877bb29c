import { z } from 'zod'
import { Ts } from '../base.ts'
import { SessionProtocol } from '../connect/session-request.ts'

/** Started because of the host's settings, from the session's menu, or by the policy of the team. */
export const RecordingReason = z.enum(['host', 'session', 'team'])
export type RecordingReason = z.infer<typeof RecordingReason>

/** The record of one part of a terminal recording. Its content is stored separately in chunks. */
export const SessionRecording = z.object({
  id: z.string().min(1),
  hostId: z.string().nullable(),
  hostLabel: z.string(),
  protocol: SessionProtocol,
  startedAt: Ts,
  /** The last time that the record was saved; null before. */
  endedAt: Ts.nullable(),
  durationMs: z.int().min(0),
  byteLength: z.int().min(0),
  chunkCount: z.int().min(0),
  cols: z.int().positive(),
  rows: z.int().positive(),
  /** Whether typed input is recorded too. */
  input: z.boolean(),
  reason: RecordingReason,
  part: z.int().positive(),
  live: z.boolean(),
  vaultId: z.string().optional(),
  teamId: z.string().optional(),
})
export type SessionRecording = z.infer<typeof SessionRecording>
