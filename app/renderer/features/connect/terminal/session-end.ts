/*
 * Turns the status of a session that is not running into the texts and buttons of its box.
 * sessionEndReason first reduces state, error and exit data to one reason, and the title, the
 * body, the problem flag and the first buttons then follow from that reason. The results are
 * message keys with parameters, which the caller has to format.
 */
import { faultReason } from '#core-model/connect/connect-fault'
import { type ConnectMessage, translateConnect } from '../../../format/connect.ts'
import type { PaneStatus } from '../../../workspace/status.ts'
import { LOGIN_KINDS, wordsOf } from '../texts.ts'

type Reason = 'restored' | 'reconnecting' | 'closed' | 'ended' | 'auth' | 'lost' | 'failed'

export type SessionEndAction =
  | 'connect'
  | 'reconnect'
  | 'retryNow'
  | 'stop'
  | 'close'
  | 'editHost'
  | 'saveHost'
  | 'copy'
  | 'log'

interface SessionEndInput extends PaneStatus {
  label: string
  target: 'host' | 'quick' | 'device'
}

interface SessionEndView {
  reason: Reason
  /** Whether something went wrong, or the session just ended. */
  problem: boolean
  title: ConnectMessage
  body?: ConnectMessage
  raw?: string
  endedAt?: number
  /** Most likely first. */
  actions: SessionEndAction[]
}

/**
 * Looked up before the state is considered, so that a 'closed' session with one of these kinds is
 * still reported as lost and not as ended.
 */
const LOST_KINDS: ReadonlySet<string> = new Set([
  'CONNECTION_LOST',
  'SERIAL_DISCONNECTED',
  'KEEPALIVE_TIMEOUT',
  'NETWORK_UNREACHABLE',
  'CONNECT_TIMEOUT',
])
/** Losses whose cause is known. */
const EXPLAINED_KINDS: ReadonlySet<string> = new Set(['SERIAL_DISCONNECTED', 'DATA_ALTERED'])
/**
 * Placed between the two leading buttons and 'copy' and 'log'. A device has no host to edit or
 * save.
 */
const TARGET_ACTIONS = { host: ['editHost'], quick: ['saveHost'], device: [] } as const

/** The texts and buttons for a session that is not running. */
export function sessionEndView(input: SessionEndInput): SessionEndView {
  const reason = sessionEndReason(input)
  // Both keys are built from the reason, so a new Reason also needs its texts under `end.`.
  const texts = { title: { key: `end.${reason}`, params: { host: input.label } }, body: bodyOf(reason, input) } as const
  if (reason === 'restored') return { reason, problem: false, ...texts, actions: ['connect', 'close', 'log'] }
  const isRetrying = reason === 'reconnecting'
  const first = isRetrying ? (['retryNow', 'stop'] as const) : (['reconnect', 'close'] as const)
  return {
    reason,
    problem: reason !== 'closed' && reason !== 'ended',
    ...texts,
    raw: input.error && wordsOf({ host: '', kind: '', ...(input.error.fault ?? input.error) }, input.error.message),
    endedAt: isRetrying ? undefined : input.endedAt,
    actions: [...first, ...TARGET_ACTIONS[input.target], 'copy', 'log'],
  }
}

/**
 * The order of the checks decides. A session closed by the user is 'closed' even if it also
 * carries a CONNECTION_LOST error.
 */
function sessionEndReason({ state, byUser, error }: PaneStatus): Reason {
  if (state === 'disconnected') return 'restored'
  if (state === 'reconnecting') return 'reconnecting'
  if (byUser) return 'closed'
  if (!error) return 'ended'
  // The kind of the fault replaces that of the error. Below, error.kind still has the outer one,
  // so CONNECTION_LOST with a DATA_ALTERED fault remains 'lost'.
  const { message, kind = '' } = { ...error, ...error.fault }
  if (LOGIN_KINDS.test(kind)) return 'auth'
  if (LOST_KINDS.has(kind) || error.kind === 'CONNECTION_LOST' || message.startsWith('Session ended')) return 'lost'
  // Other errors matter only if the session did not close: CONNECTION_REFUSED gives 'ended' with
  // 'closed', but DNS_FAILED gives 'failed' with 'error'.
  return state === 'closed' ? 'ended' : 'failed'
}

function bodyOf(reason: Reason, input: SessionEndInput): ConnectMessage | undefined {
  const { label: host, steady, exitCode: code, exitSignal: signal, error } = input
  if (reason === 'reconnecting') return steady ? { key: 'end.steady' } : undefined
  const fault = error?.fault ?? { kind: error?.kind ?? '', host }
  if (reason === 'failed' || (reason === 'lost' && EXPLAINED_KINDS.has(fault.kind)))
    return faultReason(fault, translateConnect)
  // Exit code 0 is falsy and gets the general text, while 3 is shown as a status.
  if (reason === 'ended' && code) return { key: 'end.endedStatus', params: { host, code } }
  if (reason === 'ended' && signal) return { key: 'end.endedSignal', params: { signal } }
  return { key: `end.${reason}Body`, params: { host } }
}
