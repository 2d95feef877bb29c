import { normalizeHostAddress } from '#core-model/hosts/host-address'
import { effectiveBindAddress } from '#core-model/records/approvals'
import type { PortForwardRule } from '#core-model/records/forwards'
import type { ForwardRule } from '#rpc/types'

/** Every interface. A blank address is none of them: it stands for this computer alone. */
const LOCAL_ANY = ['0.0.0.0', '::', '*']

export function toForwardRule(rule: PortForwardRule): ForwardRule {
  const { kind: type, bindPort, destHost = '', destPort } = rule
  const destination = type !== 'dynamic' && { destHost: normalizeHostAddress(destHost), destPort }
  return { type, bindAddress: effectiveBindAddress(rule), bindPort, ...destination }
}

/** Whether two rules would listen in the same place. Addresses are compared as texts. */
export function bindOverlaps(one: PortForwardRule, other: PortForwardRule): boolean {
  const machineOf = ({ kind, hostId }: PortForwardRule): string | null => (kind === 'remote' ? hostId : null)
  if (one.bindPort !== other.bindPort || machineOf(one) !== machineOf(other)) return false
  const addresses = [one, other].map(effectiveBindAddress)
  return addresses[0] === addresses[1] || addresses.some((address) => LOCAL_ANY.includes(address))
}

/** Where a listener is reached from its own machine. */
export function loopbackFor(bindAddress: string): string {
  const address = effectiveBindAddress({ bindAddress })
  // OpenSSH's server listens there for IPv6 alone.
  if (address === '::') return '::1'
  return address === 'localhost' || LOCAL_ANY.includes(address) ? '127.0.0.1' : address
}
