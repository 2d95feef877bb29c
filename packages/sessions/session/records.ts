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
  /** While its SSH connection lives. */
  connId: string | null
  /** Of the current or the last stream. */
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
  /** The automatic attempt that is waited for or made, from 1. */
  attempt?: number
  /** The quick attempts are used up. */
  steady?: true
  endedAt?: number
  exitCode?: number
}

/** What a session offers to those who follow it. Each subscription lasts across reconnects and gives its end. */
export interface SessionHooks {
  /** Every chunk, before any window sees it. */
  onOutput(sessionId: string, listener: (bytes: Uint8Array) => void): () => void
  /** What is typed, before it counts as the answer to a prompt for a secret. Never a secret that a macro types. */
  onInput(sessionId: string, listener: (text: string) => void): () => void
  /** Once for each stream, when its shell is at its prompt. The signal aborts when that stream ends. */
  onReady(sessionId: string, listener: (signal: AbortSignal) => void): () => void
  onResize(sessionId: string, listener: (cols: number, rows: number) => void): () => void
  /** It reached "closed" or "error", and may still be reconnected by hand. */
  onClosed(sessionId: string, listener: (error?: RpcErrorData) => void): () => void
  isAwaitingSecret(sessionId: string): boolean
}
