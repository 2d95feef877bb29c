import type { Host } from '#core-model/hosts/hosts'
import type { IdentityView } from './key-facts.ts'

export interface KeyUsage {
  identities: IdentityView[]
  hosts: Host[]
}

/** What names one of these keys, itself or through an identity. What a host inherits from a group does not count. */
export function keyUsage(
  keyIds: readonly string[],
  identities: readonly IdentityView[],
  hosts: readonly Host[],
): KeyUsage {
  const keys = new Set<unknown>(keyIds)
  const using = identities.filter(({ keyId }) => keys.has(keyId))
  const usingIds = new Set<unknown>(using.map(({ id }) => id))
  return {
    identities: using,
    hosts: hosts.filter(({ config }) => keys.has(config.keyId) || usingIds.has(config.identityId)),
  }
}

export function identityHosts(identityIds: readonly string[], hosts: readonly Host[]): Host[] {
  const ids = new Set<unknown>(identityIds)
  return hosts.filter(({ config }) => ids.has(config.identityId))
}
