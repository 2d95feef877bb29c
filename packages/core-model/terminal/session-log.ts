import { z } from 'zod'
import { Base, Charset, Id, Ts } from '../base.ts'
import { boundedText } from '../text/bounded-text.ts'

/** Raw output gathered before a chunk is written. */
export const LOG_CHUNK_MAX_BYTES = 65_536
/** Beyond this the oldest chunks of a log are dropped. */
export const LOG_MAX_BYTES = 10_485_760
export const LOG_COMMENT_MAX_LENGTH = 4000
/** Stands where a log was cut. */
export const LOG_TRUNCATION_MARKER = '\r\n[... log truncated ...]\r\n'

/** What is known of a recorded log; its content is stored apart, in numbered chunks. */
export const SessionLog = Base.extend({
  type: z.literal('session_log'),
  hostId: Id.nullable(),
  hostLabel: z.string(),
  protocol: z.enum(['ssh', 'telnet', 'serial', 'local']),
  startedAt: Ts,
  endedAt: Ts,
  byteLength: z.int(),
  chunkCount: z.int(),
  truncated: z.boolean(),
  charset: Charset,
  cols: z.int(),
  rows: z.int(),
  bookmarked: z.boolean(),
  comment: boundedText(LOG_COMMENT_MAX_LENGTH),
  authorUserId: z.string().nullable(),
  deviceName: z.string(),
})
export type SessionLog = z.infer<typeof SessionLog>

/** One line of a log's content: seconds since the start, output ("o") or a resize ("r"), and its data. */
export const LogEvent = z.tuple([z.number().min(0), z.enum(['o', 'r']), z.string()])
export type LogEvent = z.infer<typeof LogEvent>

/** Where a device keeps which chunks of a log its account has. */
export function logUploadedMetaKey(logId: string): string {
  return `sync.logUploaded.${logId}`
}
