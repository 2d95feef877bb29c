import { Emitter } from '#core-model/emitter'
import { createLogger } from '#core-model/logger'
import type { RpcErrorData } from '#rpc/types'
import type { ResolvedTarget } from '../connect/target.ts'

const logger = createLogger('session-services:session')
const hook = <Args extends unknown[] = []>() => new Emitter<Args>(logger.warn, 'session listener threw')

/** How other services follow a session. Subscriptions survive reconnects. */
export const sessionHooks = () => ({
  /** Each attempt, before it connects. Never for local shells and serial lines. */
  resolved: hook<[ResolvedTarget]>(),
  /** Every chunk, before any window receives it. */
  output: hook<[Uint8Array]>(),
  /**
   * The same, later. If a listener returns a promise, the core receives no acknowledgement until it settles, which
   * slows down the host.
   */
  data: hook<[Uint8Array]>(),
  /** Typed text, before it counts as the answer to a prompt for a secret. Never secrets that a macro types. */
  input: hook<[string]>(),
  resize: hook<[cols: number, rows: number]>(),
  /**
   * The session has reconnected: the old shell and everything in it are gone, and the output of another begins.
   * Whoever follows the output starts anew. `reset` is what a terminal needs before that output. `wasCutOff` means that
   * the old shell ended with its connection, and not by itself.
   */
  nextShell: hook<[reset: string, wasCutOff?: boolean]>(),
  /** Once for each stream, when its shell is at its first prompt. The signal aborts when that stream ends. */
  atPrompt: hook<[AbortSignal]>(),
  /** The session is "closed" or in "error", but can still be reconnected manually. */
  closed: hook<[RpcErrorData | undefined]>(),
  /** The last event: the session is closed for good. */
  removed: hook(),
})
export type SessionHooks = ReturnType<typeof sessionHooks>
