import { z } from 'zod'
import { TypingProblem } from '#core-model/terminal/prompt'
import { LogLevel, RpcErrorData } from '#rpc/types'
import { SessionId, UInt } from '../conventions.ts'

export const LeftBehind = z.object({ sessionIds: z.array(z.string()), sftpIds: z.array(z.string()) })
export type LeftBehind = z.infer<typeof LeftBehind>

/** "ready" means that a stream is open and attached, not that the shell has shown its prompt. */
export const SessionState = z.enum(['connecting', 'authenticating', 'ready', 'reconnecting', 'closed', 'error'])
export type SessionState = z.infer<typeof SessionState>

export const ConnLogEntry = z.object({ ts: UInt, level: LogLevel, msg: z.string() })
export type ConnLogEntry = z.infer<typeof ConnLogEntry>

/** The state of files that were dropped or pasted into a terminal and are being uploaded to its host. */
export const TerminalUploadEvent = z.object({
  uploadId: z.string().min(1),
  sessionId: SessionId,
  status: z.enum(['running', 'ok', 'failed', 'cancelled']),
  files: UInt,
  bytesDone: UInt,
  totalBytes: UInt,
  /** The uploaded paths, quoted for a shell. They were typed into the terminal, unless there is a problem. */
  insert: z.string().optional(),
  typingProblem: TypingProblem.optional(),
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
  /** Best first. */
  items: z.array(
    z.object({
      kind: CompletionKindView,
      label: z.string(),
      /** The whole line after accepting this suggestion. */
      line: z.string(),
      description: z.string().optional(),
      detail: z
        .object({ usage: z.string().optional(), text: z.string().optional(), arg: z.string().optional() })
        .optional(),
    }),
  ),
  /** Displayed in grey after the cursor. */
  ghost: z.string().nullable(),
  /** The line after Tab, if nothing is selected. Null if the shell has to complete the word. */
  afterTab: z.string().nullable(),
  /** Escape then means something to the shell. */
  hasViKeys: z.boolean(),
  /** The position where the completed word begins. */
  tokenStart: UInt,
  /** Lookups on the host are still running. The same request with `wait` returns their results. */
  pending: z.boolean(),
})
export type CompletionResultView = z.infer<typeof CompletionResultView>
