/*
 * Turns the status of a session that is not running into text keys for the pane. A reason is
 * chosen first; the title, the problem flag and the body all follow from it.
 */
import { type ConnectTextKey, REASONS } from '#core-model/connect/connect-text'
import type { PaneStatus } from '../../workspace/status.ts'

type Reason = 'restored' | 'reconnecting' | 'closed' | 'ended' | 'auth' | 'lost' | 'failed'

export interface SessionEndView {
  reason: Reason
  /** Something went wrong, as against a session that simply ended. */
  problem: boolean
  title: ConnectTextKey
  body?: ConnectTextKey
}

/**
 * The end anchor belongs to NEEDS_INPUT alone; the other two are prefixes, so KEEPALIVE_TIMEOUT
 * does not match KEY_.
 */
const AUTH_KINDS = /^(?:AUTH_|KEY_|NEEDS_INPUT$)/
const LOST_KINDS: ReadonlySet<string> = new Set([
  'CONNECTION_LOST',
  'KEEPALIVE_TIMEOUT',
  'CONNECTION_RESET',
  'NETWORK_UNREACHABLE',
  'HOST_UNREACHABLE',
  'CONNECT_TIMEOUT',
])

/** What a pane says of a session that is not running. */
export function sessionEndView(status: PaneStatus): SessionEndView {
  const reason = sessionEndReason(status)
  const problem = reason !== 'restored' && reason !== 'closed' && reason !== 'ended'
  return { reason, problem, title: `end.${reason}`, body: bodyOf(reason, status) }
}

/**
 * The first match wins: a close by the user counts as 'closed' even with an error, and an unknown
 * error counts as failed only if the state is not 'closed'.
 */
function sessionEndReason({ state, byUser, error }: PaneStatus): Reason {
  if (state === 'disconnected') return 'restored'
  if (state === 'reconnecting') return 'reconnecting'
  if (byUser) return 'closed'
  if (!error) return 'ended'
  const { kind = '', message } = error
  if (AUTH_KINDS.test(kind)) return 'auth'
  if (LOST_KINDS.has(kind) || message.startsWith('Session ended')) return 'lost'
  return state === 'closed' ? 'ended' : 'failed'
}

/**
 * Exit code 0 is falsy and gets 'end.endedBody'; code 1 gets 'end.endedStatus'.
 */
function bodyOf(reason: Reason, { steady, exitCode, error }: PaneStatus): ConnectTextKey | undefined {
  if (reason === 'reconnecting') return steady ? 'end.steady' : undefined
  if (reason === 'ended' && exitCode) return 'end.endedStatus'
  if (reason !== 'failed') return `end.${reason}Body`
  return error?.kind && REASONS.has(error.kind) ? (`reason.${error.kind}` as ConnectTextKey) : 'reason.other'
}
