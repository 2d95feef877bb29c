import type { TFunction } from 'i18next'
import type { FwdStatus } from '#contract/ipc/views/forwards'
import type { ForwardState } from '../../format/forwards.ts'
import { type RuleFields, forwardBrowserUrl } from '../../validation/forward-rule.ts'

type T = TFunction<'forwarding'>

/** A forward that lost its connection does not count as failed while a terminal is restoring that connection. */
export function shownState(status: FwdStatus | undefined, isHostReconnecting: boolean): ForwardState {
  const isWaiting = status?.state === 'error' && status.error?.kind === 'CONNECTION_LOST' && isHostReconnecting
  return isWaiting ? 'reconnecting' : (status?.state ?? 'stopped')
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

/** "Stopped" alone would say that the rule stays so. */
export function stoppedLabel(t: T, { autoStart }: RuleFields, hostName: string | undefined): string {
  if (autoStart === 'none') return t('status.stopped')
  if (autoStart === 'on-app-start') return t('status.stoppedUntilAppStart')
  return t('status.stoppedUntilConnect', { host: hostName ?? t('unknownHost') })
}

/** The addresses at which a browser can open what a running local forward leads to. */
export function browserUrls(rule: RuleFields, status: FwdStatus | undefined): string[] {
  if (status?.state !== 'active') return []
  return (['http', 'https'] as const).flatMap((scheme) => forwardBrowserUrl(rule, status.boundPort, scheme) ?? [])
}
