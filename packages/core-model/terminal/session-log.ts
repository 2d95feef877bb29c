import { z } from 'zod'
import { Base, Charset, Id, Ts } from '../base.ts'
import { boundedText } from '../text/bounded-text.ts'

/** The amount of output that is collected before a chunk is written. */
export const LOG_CHUNK_MAX_BYTES = 65_536
/** If a log gets larger, its oldest chunks are dropped. */
export const LOG_MAX_BYTES = 10_485_760
export const LOG_COMMENT_MAX_LENGTH = 4000
/** Replaces the beginning of a truncated log. */
export const LOG_TRUNCATION_MARKER = '\r\n[... log truncated ...]\r\n'

/** Begins the line that says when the session was reconnected. */
export const LOG_RECONNECT_MARKER = '— reconnected at '

/** The record of a log. Its content is stored separately in numbered chunks. */
export const SessionLog = Base.extend({
  type: z.literal('session_log'),
  hostId: Id.nullable(),
  hostLabel: boundedText(4096),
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
  authorUserId: boundedText(256).nullable(),
  deviceName: boundedText(4096),
  /** Its session may still add to it. Other devices must not replace it. */
  live: z.boolean().optional(),
})
export type SessionLog = z.infer<typeof SessionLog>

/** A line of a log's content: the time in seconds since the start, output ("o") or a resize ("r"), and its data. */
export const LogEvent = z.tuple([z.number().min(0), z.enum(['o', 'r']), z.string()])
export type LogEvent = z.infer<typeof LogEvent>

/** The name under which a device stores which chunks of a log were uploaded to the account. */
export const logUploadedMetaKey = (logId: string) => `sync.logUploaded.${logId}` as const
