import type { SessionState } from '#contract/ipc/views/sessions'
import type { SessionProtocol } from '#core-model/connect/session-request'
import type { RpcErrorData } from '#rpc/types'
import type { SessionStatus } from './status.ts'

/*
 * Three things are called "ready" outside. Here they are
 * - attached: the state "ready". A stream is open and takes input;
 * - at its prompt: the hook `onReady`. The shell behind the stream looks as if it listens;
 * - arrived: the progress event "ready". The connect screen may go.
 */

export interface SessionInfo {
  sessionId: string
  paneId: string
  protocol: SessionProtocol
  hostId: string | null
  label: string
  state: SessionState
  status: SessionStatus
  /** Null once the SSH connection has ended. */
  connId: string | null
  /** The current stream, or the last one. */
  sid: string | null
  cols: number
  rows: number
  charset: string
  startedAt: number
  tmuxSession?: string
  error?: RpcErrorData
}

export interface SessionEvent {
  sessionId: string
  state: SessionState
  error?: RpcErrorData
  /** The number of the automatic attempt that is scheduled or running, counted from 1. */
  attempt?: number
  /** The quick attempts are used up. */
  steady?: true
  endedAt?: number
  exitCode?: number
}

/**
 * The hooks by which other services follow a session. Subscriptions survive reconnects, and each returns its
 * unsubscribe function.
 */
export interface SessionHooks {
  /** Called for every chunk, before any window receives it. */
  onOutput(sessionId: string, listener: (bytes: Uint8Array) => void): () => void
  /**
   * Called with typed text before it counts as the answer to a prompt for a secret. Never called for secrets that a
   * macro types.
   */
  onInput(sessionId: string, listener: (text: string) => void): () => void
  /**
   * The session has reconnected: the old shell and everything in it are gone, and the output of another begins. Whoever
   * follows the output starts anew. `reset` is what a terminal needs before that output.
   */
  onNextShell(sessionId: string, listener: (reset: string) => void): () => void
  /** Called once for each stream, when its shell is at its first prompt. The signal aborts when that stream ends. */
  onReady(sessionId: string, listener: (signal: AbortSignal) => void): () => void
  onResize(sessionId: string, listener: (cols: number, rows: number) => void): () => void
  /** The session reached "closed" or "error", but can still be reconnected manually. */
  onClosed(sessionId: string, listener: (error?: RpcErrorData) => void): () => void
  isAwaitingSecret(sessionId: string): boolean
  /** Whether the keys go to a full-screen program such as an editor, and not to a shell that it shows. */
  isInProgram(sessionId: string): boolean
}
