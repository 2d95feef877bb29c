import { canonicalJson } from '../canonical-json.ts'
import { normalizeHostAddress } from '../hosts/host-address.ts'
import type { Vault } from './entities.ts'
import type { PortForwardRule } from './forwards.ts'
import type { Snippet } from '../snippets/snippets.ts'
import { contentOf, textHash } from './stamps.ts'

/** The name under which a device stores that its user was warned about the unencrypted telnet connection to a host. */
export const telnetWarnedMetaKey = (hostId: string) => `telnet.warned.${hostId}` as const

export interface ForwardTarget {
  label: string
  address: string
  port: number | null
  /** The SHA-256 fingerprints of the host's trusted keys, sorted and without duplicates. */
  hostKeys: string[]
}

/** What a person approves before a forward starts. */
export interface FwdApproval extends Pick<
  PortForwardRule,
  'label' | 'kind' | 'hostId' | 'bindAddress' | 'bindPort' | 'destHost' | 'destPort'
> {
  ruleId: string
  key: string
  /** Whether other machines can connect to it. */
  exposed: boolean
  shared: boolean
  vaultName?: string
  target?: ForwardTarget
}

/** Null if the rule needs no approval, because it accepts only local connections and nobody else can change it. */
export function forwardApprovalNeeded(
  rule: PortForwardRule,
  vault?: Vault,
  target?: ForwardTarget,
): FwdApproval | null {
  const bindAddress = effectiveBindAddress(rule)
  const exposed = !isLoopbackAddress(bindAddress)
  const shared = !vault || isSharedVault(vault)
  if (!exposed && !shared) return null
  const { id, label, kind, hostId, bindPort, destHost, destPort } = rule
  return {
    ruleId: id,
    key: forwardApprovalKey(rule, target),
    label,
    kind,
    hostId,
    bindAddress,
    bindPort,
    ...(kind !== 'dynamic' && { destHost, destPort }),
    exposed,
    shared,
    vaultName: vault?.name,
    target,
  }
}

/** Identifies exactly what was approved: any change of the rule, or of the route to its host, gives another key. */
export function forwardApprovalKey(rule: PortForwardRule, target?: ForwardTarget): string {
  const content = contentOf(rule)
  const { address, port, hostKeys } = target ?? {}
  const approved = target ? { rule: content, target: { address, port, hostKeys } } : content
  return `${rule.id}:${rule.updatedAt}:${textHash(canonicalJson(approved))}`
}

/** A note that was approved for pasting must not run as a command later, and a macro may also send passwords. */
export function snippetApprovalKey({ script, kind = 'command' }: Snippet): string {
  return kind === 'command' ? textHash(script) : `${kind} ${textHash(script)}`
}

export function effectiveBindAddress({ bindAddress = '' }: { bindAddress?: string }): string {
  return normalizeHostAddress(bindAddress) || '127.0.0.1'
}

export function isLoopbackAddress(address: string): boolean {
  const bare = address
    .trim()
    .toLowerCase()
    .replace(/^\[(.*)\]$/, '$1')
  return /^(?:localhost|::1|0:0:0:0:0:0:0:1|127(?:\.\d{1,3}){3})$/.test(bare)
}

export function isSharedVault(vault?: Vault): boolean {
  return vault !== undefined && (vault.kind === 'team' || vault.permission !== 'owner')
}
