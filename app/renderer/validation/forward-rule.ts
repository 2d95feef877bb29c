/*
 * Converts port forwarding rules between their saved form and an editable draft, validates drafts
 * and derives what a bound address means for the person. In a draft the ports are strings and the
 * destination is present for every kind, so that form inputs can bind to it directly. A draft
 * should pass validateRuleForm before ruleFieldsFromDraft turns it into a rule, because the
 * conversion does not check anything itself.
 */
import type { PortForwardRule } from '#core-model/records/forwards'
import { bracketAddress, normalizeHostAddress } from '#core-model/hosts/host-address'
import { isLoopbackHost } from '#core-model/account/server-url'
import { errorIf, isBlank, isPortText, onlyErrors, validateHostAddress, validateName } from './fields.ts'

export type RuleFields = Pick<
  PortForwardRule,
  'label' | 'kind' | 'hostId' | 'bindAddress' | 'bindPort' | 'destHost' | 'destPort' | 'autoStart'
>

/** A forwarding rule in its form, where the ports are still strings. */
export type RuleDraft = Required<Omit<RuleFields, 'bindPort' | 'destPort'>> & { bindPort: string; destPort: string }

const LOOPBACK = '127.0.0.1'

export function emptyRuleDraft(hostId = ''): RuleDraft {
  return {
    label: '',
    kind: 'local',
    hostId,
    bindAddress: LOOPBACK,
    bindPort: '',
    destHost: '',
    destPort: '',
    autoStart: 'none',
  }
}

/**
 * A rule without a destination, such as a dynamic one, gets empty texts, which keeps every field
 * of the draft defined.
 */
export function ruleDraftFromRule(rule: RuleFields): RuleDraft {
  const { label, kind, hostId, bindAddress, bindPort, destHost = '', destPort = '', autoStart } = rule
  return {
    label,
    kind,
    hostId,
    bindAddress,
    bindPort: String(bindPort),
    destHost,
    destPort: String(destPort),
    autoStart,
  }
}

/**
 * Ports must already be valid: Number turns an empty text into 0 and letters into NaN. For a
 * dynamic rule the spread value is false and adds nothing, so the destination keys are absent, not
 * undefined.
 */
export function ruleFieldsFromDraft(draft: RuleDraft): RuleFields {
  return {
    label: draft.label.trim(),
    kind: draft.kind,
    hostId: draft.hostId,
    bindAddress: draft.bindAddress.trim() || LOOPBACK,
    bindPort: Number(draft.bindPort),
    ...(draft.kind !== 'dynamic' && { destHost: draft.destHost.trim(), destPort: Number(draft.destPort) }),
    autoStart: draft.autoStart,
  }
}

function validateRuleDraft({ kind, hostId, bindPort, destHost, destPort }: RuleDraft) {
  return onlyErrors({
    hostId: errorIf(hostId === '', 'forwarding:errors.hostRequired'),
    bindPort: errorIf(!isPortText(bindPort), 'forwarding:errors.portRange'),
    destHost: errorIf(kind !== 'dynamic' && isBlank(destHost), 'forwarding:errors.destRequired'),
    destPort: errorIf(kind !== 'dynamic' && !isPortText(destPort), 'forwarding:errors.portRange'),
  })
}

/**
 * The order of the spread matters. For a blank destination both checks report destHost, and the
 * later "destRequired" replaces the general address error. For "a b" the later result has no
 * destHost key, so "addressInvalid" stays.
 */
export function validateRuleForm(draft: RuleDraft) {
  const { label, kind, bindAddress, destHost } = draft
  return onlyErrors({
    label: validateName(label, 'forms:errors.ruleNameRequired'),
    bindAddress: isBlank(bindAddress) ? undefined : validateHostAddress(bindAddress),
    destHost: kind === 'dynamic' ? undefined : validateHostAddress(destHost.trim()),
    ...validateRuleDraft(draft),
  })
}

/**
 * Whether other computers can reach a port bound to this address. An empty address is saved as the loopback address.
 */
export function bindExposesNetwork(address: string): boolean {
  // Blank is tested first because such an address is not itself a loopback host, although it is
  // bound as one.
  return !isBlank(address) && !isLoopbackHost(address.trim())
}

/** The URL to open a local forward in a browser on this device, once its port is known. */
export function forwardBrowserUrl(
  rule: Pick<RuleFields, 'kind' | 'bindAddress'>,
  port: number | null | undefined,
  scheme: 'http' | 'https',
): string | undefined {
  // Port 0 is treated like a missing one.
  if (rule.kind !== 'local' || !port) return undefined
  const address = normalizeHostAddress(rule.bindAddress)
  const host = ['', '0.0.0.0', '::', '*', 'localhost'].includes(address) ? LOOPBACK : bracketAddress(address)
  return `${scheme}://${host}:${port}/`
}
