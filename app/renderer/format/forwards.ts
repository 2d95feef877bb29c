/*
 * Turns a forwarding rule and its current state into the text and tone that the window shows. One
 * table gives each state its tone and its translation key, so the dot and the label cannot drift
 * apart. The address helpers share one step that folds both loopback addresses into "localhost",
 * and everything that compares or prints an address goes through it. Which machine "localhost"
 * means depends on the kind of rule.
 */
import type { TFunction } from 'i18next'
import type { FwdStatus } from '#contract/ipc/views/forwards'
import { bracketAddress } from '#core-model/hosts/host-address'
import type { StateTone } from '../kit/display/StateDot.tsx'
import type { RuleFields } from '../validation/forward-rule.ts'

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

export const stateTone = (state: ForwardState): StateTone => STATES[state].tone

export function stateLabel(t: T, state: ForwardState, status: FwdStatus | undefined): string {
  const { attempt, maxAttempts: max, boundPort, activeConnections: count = 0 } = status ?? {}
  // The counter needs both numbers: if either is undefined, the plain label of the state is used.
  if (status?.state === 'reconnecting' && attempt !== undefined && max !== undefined)
    return t('status.reconnectingAttempt', { attempt, max })
  const label = t(STATES[state].key)
  // An active forward on port 8080 with two connections gives the label, ":8080" and the count;
  // with none it ends after the port.
  if (state !== 'active' || boundPort === undefined) return label
  return count > 0 ? `${label} :${boundPort} · ${t('status.connections', { count })}` : `${label} :${boundPort}`
}

/**
 * Where a forward listens, where it leads, and through whom. Only this computer is called "localhost": with a second one,
 * nobody could tell which is which.
 */
export function ruleMapping(t: T, rule: RuleFields, hostName: string | undefined): string {
  const host = hostName ?? t('unknownHost')
  const [bind, dest] = [listeningEnd(t, rule, hostName), destination(t, rule, hostName)]
  if (rule.kind !== 'dynamic' && isLoopback(rule.destHost)) return `${bind} → ${dest}`
  return t(`mapping.${rule.kind}`, { bind, dest, host })
}

export const listeningEnd = (t: T, rule: RuleFields, hostName: string | undefined): string =>
  rule.kind === 'remote'
    ? `${hostName ?? t('unknownHost')}:${rule.bindPort}`
    : addressAndPort(rule.bindAddress, rule.bindPort)

/** The destination as the rule has it, and for "localhost" the machine that is meant. */
export function destinationOn(t: T, rule: RuleFields, hostName: string | undefined): string {
  const { kind, destHost, destPort } = rule
  const address = addressAndPort(destHost, destPort)
  if (!isLoopback(destHost)) return address
  if (kind === 'remote') return t('detail.destinationHere', { address })
  return t('detail.destinationOnHost', { address, host: hostName ?? t('unknownHost') })
}

function destination(t: T, { kind, destHost, destPort }: RuleFields, hostName: string | undefined): string {
  // Loopback is the host's own only in a local rule. In a remote rule it is this computer and
  // stays "localhost".
  const isHost = kind === 'local' && isLoopback(destHost)
  return isHost ? `${hostName ?? t('unknownHost')}:${destPort ?? ''}` : addressAndPort(destHost, destPort)
}

const addressAndPort = (address = '', port?: number): string => `${bracketAddress(shownAddress(address))}:${port ?? ''}`

const isLoopback = (address = ''): boolean => shownAddress(address) === 'localhost'

const shownAddress = (address: string): string => (address === '127.0.0.1' || address === '::1' ? 'localhost' : address)
