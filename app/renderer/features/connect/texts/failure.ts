/*
 * Turns the failure recorded in a connection's progress into what the user sees: a title, a
 * reason, the failed step and the next steps to offer. connectFailureView first finds the machine
 * to blame, because the wording and the actions both depend on it. failureReason then picks the
 * text for the error kind, and actionsOf picks the actions. Texts stay message keys with params
 * here, so translation is left to the caller.
 */
import { type ConnectProgress, STRICT_REFUSAL } from '#core-model/connect/connect-progress'
import { type ConnectTextKey, REASONS } from '#core-model/connect/connect-text'
import type { ConnectMessage } from '../../../format/connect.ts'
import { SSH_PORT, waypointOfHop } from './route.ts'

export type FailureAction = 'retry' | 'known-hosts' | 'edit-jump' | 'credentials' | 'edit-host'

export interface ConnectFailureView {
  title: ConnectMessage
  reason?: ConnectMessage
  /** The step that failed. */
  at?: ConnectMessage
  /** The next steps to offer, most likely first. */
  actions: FailureAction[]
  /** The original error message. */
  raw: string
  /** The saved jump host that failed. */
  jumpHostId?: string
}

/** The machine that a reason refers to. */
export interface FailedMachine {
  host: string
  address?: string
  port?: number
  username?: string
}

/**
 * The anchor matters: HOSTKEY kinds contain "KEY" but must not count as login errors. AUTH and
 * KEY_ match as prefixes, NEEDS_INPUT as a whole word.
 */
export const LOGIN_KINDS = /^(?:AUTH|KEY_|NEEDS_INPUT$)/
/** Errors that a retry cannot avoid. */
const HOPELESS_KINDS = /^(?:NOT_FOUND|MOSH_CHAIN_UNSUPPORTED|MOSH_CLIENT_MISSING)$/
/** Errors that no setting of the host can fix. */
const BLAMELESS_KINDS = /^(?:HOSTKEY|(?:NOT_FOUND|CORE_CRASHED|CANCELLED)$)/

export function connectFailureView(progress: ConnectProgress): ConnectFailureView | undefined {
  const { failure, label, waypoints, stages } = progress
  if (!failure) return undefined
  // A failure without a hop is put down to the last waypoint.
  const waypoint = failure.hop === undefined ? waypoints.at(-1) : waypointOfHop(progress, failure.hop)
  // An empty label also falls back to the connection's label, hence || and not ??.
  const host = waypoint?.label || label
  const isAtJump = waypoint?.kind === 'jump'
  const stage = stages.find(({ id }) => id === failure.stageId)
  // No stage has failed when a running session drops.
  const isLost = failure.kind === 'CONNECTION_LOST' && !stage
  const notConnected = progress.reconnect ? 'fail.titleReconnect' : 'fail.title'
  const title = isLost ? 'fail.titleLost' : isAtJump ? 'fail.titleJump' : notConnected
  return {
    title: { key: title, params: { host: label || host, jump: host } },
    reason: isLost ? undefined : failureReason(failure, { ...waypoint, host }),
    at: stage && { key: `fail.at.${stage.kind}`, params: { host } },
    actions: actionsOf(failure.kind, isAtJump),
    raw: failure.message,
    jumpHostId: isAtJump ? waypoint.hostId : undefined,
  }
}

export function failureReason(
  { kind = '', message = '' }: { kind?: string; message?: string },
  machine: FailedMachine,
): ConnectMessage {
  // Defaults fill in for undefined, so a machine without an address is described by its host name.
  const { host, address = host, port = SSH_PORT, username: user = '' } = machine
  const isStrict = kind === 'HOSTKEY_REJECTED' && message.endsWith(STRICT_REFUSAL)
  // The suffixed reasons exist for wording alone; the actions are chosen from the plain kind.
  const reason = isStrict ? 'HOSTKEY_REJECTED_strict' : kind === 'AUTH_FAILED' && user ? 'AUTH_FAILED_user' : kind
  // A kind that REASONS does not list gets the general text "reason.other".
  return { key: `reason.${isReason(reason) ? reason : 'other'}`, params: { host, address, port, user } }
}

function actionsOf(kind: string, isAtJump: boolean): FailureAction[] {
  // The order is the order of the offer, and at most one edit action is added. AUTH_FAILED gives
  // retry and credentials at the target, but retry and edit-jump at a jump host. NOT_FOUND at the
  // target gives an empty list.
  const actions: FailureAction[] = HOPELESS_KINDS.test(kind) ? [] : ['retry']
  if (kind.startsWith('HOSTKEY')) actions.push('known-hosts')
  if (isAtJump) actions.push('edit-jump')
  else if (LOGIN_KINDS.test(kind)) actions.push('credentials')
  else if (!BLAMELESS_KINDS.test(kind)) actions.push('edit-host')
  return actions
}

type ReasonOf<Key> = Key extends `reason.${infer Kind}` ? Kind : never
const isReason = (kind: string): kind is ReasonOf<ConnectTextKey> => REASONS.has(kind)
