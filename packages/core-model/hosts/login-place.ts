/*
 * Turns a host and its resolved settings into the plain values that describe where a login leads.
 */
import type { LoginPlace } from '../keys/credentials.ts'
import { findIn } from '../records/vault-records.ts'
import type { Host } from './hosts.ts'
import type { ResolvedHostConfig } from './resolve-host.ts'

export function loginPlaceOf(
  { address, vaultId }: Pick<Host, 'address' | 'vaultId'>,
  { sshPort, proxy, hostChain }: Pick<ResolvedHostConfig, 'sshPort' | 'proxy' | 'hostChain'>,
  hosts: ReadonlyMap<string, { vaultId: string; address?: string }>,
): LoginPlace {
  // A jump host that is not found keeps its place in the chain as "id@?". Without a port, 22 is
  // used.
  return {
    address,
    port: sshPort.value ?? 22,
    proxy: proxy.value && `${proxy.value.type}://${proxy.value.host}:${proxy.value.port}`,
    chain: (hostChain.value ?? []).map((id) => `${id}@${findIn(vaultId, hosts, id)?.address ?? '?'}`),
  }
}
