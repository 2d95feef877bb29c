import type { SessionState } from '#contract/ipc/views/sessions'
import type { SessionProtocol } from '#core-model/connect/session-request'
import type { RpcErrorData } from '#rpc/types'
import type { SessionStatus } from './status.ts'

/*
 * Three things are called "ready" outside. Here they are
 * - attached: the state "ready". A stream is open and takes input;
 * - at its prompt: the hook `atPrompt`. The shell behind the stream looks as if it listens;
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
  /** What ended the shell, if it did not end by itself. */
  exitSignal?: string
}
