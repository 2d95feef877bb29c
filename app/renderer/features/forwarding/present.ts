import type { TFunction } from 'i18next'
import type { FwdStatus } from '#contract/ipc/views/forwards'
import type { StateTone } from '../../kit/display/StateDot.tsx'
import { type RuleFields, forwardBrowserUrl } from '../../validation/forward-rule.ts'

type T = TFunction<'forwarding'>
export type ForwardState = FwdStatus['state']

const STATES = {
  stopped: { tone: 'off', key: 'status.stopped' },
  starting: { tone: 'busy', key: 'status.starting' },
  active: { tone: 'on', key: 'status.active' },
  reconnecting: { tone: 'busy', key: 'status.reconnecting' },
  error: { tone: 'error', key: 'status.error' },
  'needs-input': { tone: 'waiting', key: 'status.needsInput' },
  'needs-approval': { tone: 'waiting', key: 'status.needsApproval' },
} as const

/** A forward that lost its connection does not count as failed while a terminal is restoring that connection. */
export function shownState(status: FwdStatus | undefined, isHostReconnecting: boolean): ForwardState {
  const isWaiting = status?.state === 'error' && status.error?.kind === 'CONNECTION_LOST' && isHostReconnecting
  return isWaiting ? 'reconnecting' : (status?.state ?? 'stopped')
}

export const stateTone = (state: ForwardState): StateTone => STATES[state].tone

export function stateLabel(t: T, state: ForwardState, status: FwdStatus | undefined): string {
  const { attempt, maxAttempts: max, boundPort, activeConnections: count = 0 } = status ?? {}
  if (status?.state === 'reconnecting' && attempt !== undefined && max !== undefined)
    return t('status.reconnectingAttempt', { attempt, max })
  const label = t(STATES[state].key)
  if (state !== 'active' || boundPort === undefined) return label
  return count > 0 ? `${label} :${boundPort} · ${t('status.connections', { count })}` : `${label} :${boundPort}`
}

/** The problem that keeps the rule from working, if there is one. */
export function problemText(
  t: T,
  state: ForwardState,
  error: string | undefined,
  status: FwdStatus | undefined,
): string | undefined {
  if (status?.outdated) return t('status.outdatedHint')
  if (state === 'needs-input') return t('status.needsInputHint')
  if (state === 'needs-approval') return t('status.needsApprovalHint')
  return state === 'error' ? error : undefined
}

export const ruleName = (t: T, { label, kind }: Pick<RuleFields, 'label' | 'kind'>): string =>
  label || t(`kind.${kind}`)

export function startsLine(t: T, { autoStart }: RuleFields, hostName: string | undefined): string | undefined {
  if (autoStart === 'none') return undefined
  const host = hostName ?? t('unknownHost')
  return t(autoStart === 'on-connect' ? 'startsLine.onConnect' : 'startsLine.onAppStart', { host })
}

/** The addresses at which a browser can open what a running local forward leads to. */
export function browserUrls(rule: RuleFields, status: FwdStatus | undefined): string[] {
  if (status?.state !== 'active') return []
  return (['http', 'https'] as const).flatMap((scheme) => forwardBrowserUrl(rule, status.boundPort, scheme) ?? [])
}
