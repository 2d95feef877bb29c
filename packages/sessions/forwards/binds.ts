import { normalizeHostAddress } from '#core-model/hosts/host-address'
import { effectiveBindAddress } from '#core-model/records/approvals'
import type { PortForwardRule } from '#core-model/records/forwards'
import type { ForwardRule } from '#rpc/types'

/** Addresses for all interfaces. An empty address is not one of them: it means this computer only. */
const LOCAL_ANY = ['0.0.0.0', '::', '*']

export function toForwardRule(rule: PortForwardRule): ForwardRule {
  const { kind: type, bindPort, destHost = '', destPort } = rule
  const destination = type !== 'dynamic' && { destHost: normalizeHostAddress(destHost), destPort }
  return { type, bindAddress: effectiveBindAddress(rule), bindPort, ...destination }
}

/** Whether two rules would listen on the same address and port. Addresses are compared as text. */
export function bindOverlaps(one: PortForwardRule, other: PortForwardRule): boolean {
  const machineOf = ({ kind, hostId }: PortForwardRule): string | null => (kind === 'remote' ? hostId : null)
  if (one.bindPort !== other.bindPort || machineOf(one) !== machineOf(other)) return false
  const addresses = [one, other].map(effectiveBindAddress)
  return addresses[0] === addresses[1] || addresses.some((address) => LOCAL_ANY.includes(address))
}

/** The address at which a listener can be reached from its own machine. */
export function loopbackFor(bindAddress: string): string {
  const address = effectiveBindAddress({ bindAddress })
  // OpenSSH's server then listens on IPv6 only.
  if (address === '::') return '::1'
  return address === 'localhost' || LOCAL_ANY.includes(address) ? '127.0.0.1' : address
}
