import type { TFunction } from 'i18next'
import { bracketAddress } from '#core-model/hosts/host-address'
import type { RuleFields } from '../validation/forward-rule.ts'

type T = TFunction<'forwarding'>

/** Where a forward listens, where it leads, and through whom. */
export function ruleMapping(t: T, rule: RuleFields, hostName: string | undefined): string {
  const host = hostName ?? t('unknownHost')
  return t(`mapping.${rule.kind}`, { bind: listeningEnd(t, rule, hostName), dest: destination(rule), host })
}

export const listeningEnd = (t: T, rule: RuleFields, hostName: string | undefined): string =>
  rule.kind === 'remote'
    ? `${hostName ?? t('unknownHost')}:${rule.bindPort}`
    : `${bracketAddress(shownAddress(rule.bindAddress))}:${rule.bindPort}`

export const destination = ({ destHost = '', destPort }: RuleFields): string =>
  `${bracketAddress(shownAddress(destHost))}:${destPort ?? ''}`

const shownAddress = (address: string): string => (address === '127.0.0.1' || address === '::1' ? 'localhost' : address)
