import { z } from 'zod'
import { LogLevel, RpcErrorData } from '#rpc/types'
import { SessionId, UInt } from '../conventions.ts'

/** "ready" says that a stream is open and attached, not that a shell has shown its prompt. */
export const SessionState = z.enum(['connecting', 'authenticating', 'ready', 'reconnecting', 'closed', 'error'])
export type SessionState = z.infer<typeof SessionState>

export const ConnLogEntry = z.object({ ts: UInt, level: LogLevel, msg: z.string() })
export type ConnLogEntry = z.infer<typeof ConnLogEntry>

/** Files dropped or pasted into a terminal, on their way to its host. */
export const TerminalUploadEvent = z.object({
  uploadId: z.string().min(1),
  sessionId: SessionId,
  status: z.enum(['running', 'ok', 'failed', 'cancelled']),
  files: UInt,
  bytesDone: UInt,
  totalBytes: UInt,
  /** The uploaded paths as they are typed at the prompt, quoted for a shell. */
  insert: z.string().optional(),
  error: RpcErrorData.optional(),
})
export type TerminalUploadEvent = z.infer<typeof TerminalUploadEvent>

export const CompletionKindView = z.enum([
  'command',
  'subcommand',
  'flag',
  'path',
  'branch',
  'service',
  'value',
  'variable',
  'history',
  'snippet',
  'ai',
])
export type CompletionKindView = z.infer<typeof CompletionKindView>

export const CompletionResultView = z.object({
  /** The line that the suggestions are for. */
  line: z.string(),
  /** The best first. */
  items: z.array(
    z.object({
      kind: CompletionKindView,
      label: z.string(),
      /** The whole line, should this one be taken. */
      line: z.string(),
      description: z.string().optional(),
      detail: z
        .object({ usage: z.string().optional(), text: z.string().optional(), arg: z.string().optional() })
        .optional(),
    }),
  ),
  /** Shown in grey after the cursor. */
  ghost: z.string().nullable(),
  /** Where the word that is completed begins. */
  tokenStart: UInt,
  /** The host is still being asked: the same request with `wait` answers its results. */
  pending: z.boolean(),
})
export type CompletionResultView = z.infer<typeof CompletionResultView>
