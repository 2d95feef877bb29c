import { z } from 'zod'
import { TypingProblem } from '#core-model/terminal/prompt'
import { RpcErrorData } from '#rpc/types'
import { UInt } from '../conventions.ts'

const FleetHost = z.object({ hostId: z.string(), label: z.string(), error: RpcErrorData.optional() })
const CopyHost = FleetHost.extend({ bytesDone: z.number(), totalBytes: z.number() })

/** The state of copying a local file to many hosts. */
export const PushView = z.object({
  pushId: z.string(),
  fileName: z.string(),
  localPath: z.string(),
  remoteDir: z.string(),
  conflict: z.enum(['replace', 'skip']),
  hosts: z.array(
    CopyHost.extend({
      status: z.enum(['waiting', 'connecting', 'uploading', 'done', 'skipped', 'failed', 'cancelled']),
    }),
  ),
  running: z.boolean(),
  startedAt: z.number(),
})
export type PushView = z.infer<typeof PushView>

/** The state of downloading a remote file from many hosts into an archive. */
export const PullView = z.object({
  pullId: z.string(),
  fileName: z.string(),
  remotePath: z.string(),
  /** Larger files are skipped. */
  capBytes: z.number(),
  zipPath: z.string(),
  hosts: z.array(
    CopyHost.extend({
      status: z.enum(['waiting', 'connecting', 'downloading', 'done', 'too-large', 'failed', 'cancelled']),
    }),
  ),
  running: z.boolean(),
  /** "empty" means that no host returned the file. */
  zip: z.enum(['waiting', 'writing', 'written', 'empty', 'failed']),
  zipError: RpcErrorData.optional(),
  startedAt: z.number(),
})
export type PullView = z.infer<typeof PullView>

/** The state of running a command on many hosts, without terminals. */
export const FleetRunView = z.object({
  runId: z.string(),
  title: z.string(),
  hosts: z.array(
    FleetHost.extend({
      /**
       * "done" means exit code 0, and "cancelled" that the command never started. "unknown": the connection ended while
       * it ran, and it may have gone on.
       */
      status: z.enum(['waiting', 'connecting', 'running', 'done', 'failed', 'cancelled', 'unknown']),
      /** When the command started, while it runs. */
      runningSince: z.number().optional(),
      /** Somebody wants it to stop. "refused": it goes on regardless. */
      stop: z.enum(['requested', 'refused']).optional(),
      exitCode: z.int().nullable(),
      durationMs: z.number().nullable(),
      /** The last lines of the output. */
      preview: z.array(z.string()),
      truncated: z.boolean(),
    }),
  ),
  running: z.boolean(),
  startedAt: z.number(),
})
export type FleetRunView = z.infer<typeof FleetRunView>

/** What became of a snippet for which a terminal was opened. */
export const TerminalRunView = z.object({
  sessionId: z.string(),
  /** Why it was not run, or not completely. */
  problem: TypingProblem.nullable(),
  /** The first lines were run before the problem arose. */
  hasBegun: z.boolean(),
  /** Why its text could not be prepared. Then there is no other problem. */
  error: RpcErrorData.optional(),
})
export type TerminalRunView = z.infer<typeof TerminalRunView>

/** Why a macro stopped, with further details. */
export const MacroFailure = z.object({
  code: z.enum([
    'invalid',
    'timeout',
    'closed',
    'not-at-prompt',
    'not-secret-prompt',
    'secret-not-for-this-prompt',
    'secret-refused',
    'secret-unanswered',
    'secret-unavailable',
    'secret-not-for-this-session',
    'too-complex',
    'render',
    'internal',
  ]),
  line: z.int().optional(),
  pattern: z.string().optional(),
  seconds: z.number().optional(),
  kind: z.enum(['identity', 'key', 'host']).optional(),
  name: z.string().optional(),
  reason: z.enum(['missing', 'ambiguous', 'empty', 'line-break']).optional(),
  /** Why a step could not be prepared. */
  error: RpcErrorData.optional(),
  problems: z.array(z.object({ line: z.int(), code: z.string(), regex: z.string().optional() })).optional(),
})
export type MacroFailure = z.infer<typeof MacroFailure>

/** The state of a macro in a terminal. */
export const MacroView = z.object({
  runId: z.string(),
  sessionId: z.string(),
  name: z.string(),
  /** Counted from 0; equal to `total` when the macro is done. */
  step: UInt,
  total: UInt,
  /** The line number in the script; 0 when the macro is done. */
  line: UInt,
  /** "held": it would type, but the application was locked. It waits for the person. */
  state: z.enum(['running', 'waiting', 'pausing', 'held', 'done', 'failed', 'cancelled']),
  /** The output that the macro is waiting for. */
  pattern: z.string().optional(),
  failure: MacroFailure.optional(),
})
export type MacroView = z.infer<typeof MacroView>

/** What has to be shown before a shared snippet runs from a place that does not show its text. */
export const SnippetApproval = z.object({
  /** Identifies the text. */
  key: z.string(),
  vaultName: z.string(),
  /** The member who has last changed the snippet, if known. */
  changedBy: z.string().nullable(),
})
export type SnippetApproval = z.infer<typeof SnippetApproval>
