import { findIn } from '../records/vault-records.ts'
import type { Host } from './hosts.ts'
import type { ProxySpec } from './proxy.ts'
import type { ResolvedHostConfig } from './resolve-host.ts'

/** How a host is reached. Whatever leads there from elsewhere needs all of it, or leads to another machine. */
export interface HostRoute {
  port: number
  /** In the order in which they are dialled. Undefined for one that is missing: the host then connects nowhere. */
  hops: (Host | undefined)[]
  proxy: ProxySpec | null
  /** The ProxyCommand that a host of the person's ssh_config file has there. */
  command?: string | undefined
}

export function routeOf(
  { vaultId }: Pick<Host, 'vaultId'>,
  { sshPort, hostChain, proxy, missingRefs }: ResolvedHostConfig,
  hosts: ReadonlyMap<string, Host>,
): HostRoute {
  // Nobody can tell which jump hosts the host had from a missing group.
  const hasLostGroup = hostChain.source.kind === 'default' && missingRefs.some(({ field }) => field === 'parentGroupId')
  return {
    port: sshPort.value ?? 22,
    hops: hasLostGroup ? [undefined] : (hostChain.value ?? []).map((id) => findIn(vaultId, hosts, id)),
    proxy: proxy.value,
  }
}

/** Whether the host itself has only a telnet port, as old switches do in lists and other programs. */
export function isTelnetHost({ telnetPort, sshPort }: Pick<ResolvedHostConfig, 'telnetPort' | 'sshPort'>): boolean {
  return telnetPort.source.kind === 'host' && sshPort.source.kind === 'default'
}
