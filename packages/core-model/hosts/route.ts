import { findIn } from '../records/vault-records.ts'
import { readableAddress } from '../text/shown-name.ts'
import { bracketAddress } from './host-address.ts'
import type { Host } from './hosts.ts'
import type { ProxySpec } from './proxy.ts'
import type { ResolvedHostConfig, ResolvedPlace } from './resolve-host.ts'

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

/** Where a host leads when somebody opens it, and as whom. */
export interface HostPlace {
  address: string
  /** Undefined for the usual one. */
  port: number | undefined
  username: string | null
}

export function placeOf({ address, osId }: Pick<Host, 'address' | 'osId'>, resolved: ResolvedPlace): HostPlace {
  const [{ value }, usual] = opensTelnet({ osId }, resolved) ? [resolved.telnetPort, 23] : [resolved.sshPort, 22]
  return {
    address,
    port: value === usual ? undefined : (value ?? undefined),
    username: resolved.effectiveUsername.value,
  }
}

/** "user@address:port", without what is unknown or usual. */
export function placeText({ address, port, username }: HostPlace): string {
  const user = username ? `${username}@` : ''
  const shown = readableAddress(address)
  return port === undefined ? user + shown : `${user}${bracketAddress(shown)}:${port}`
}

/** Whether opening the host connects over telnet. */
export function opensTelnet({ osId }: Pick<Host, 'osId'>, resolved: Parameters<typeof isTelnetHost>[0]): boolean {
  // Only a connection over SSH detects the system.
  return isTelnetHost(resolved) && !osId
}

/** Whether the host itself has only a telnet port, as old switches do in lists and other programs. */
export function isTelnetHost({ telnetPort, sshPort, moshEnabled }: Omit<ResolvedPlace, 'effectiveUsername'>): boolean {
  return telnetPort.source.kind === 'host' && sshPort.source.kind === 'default' && !moshEnabled.value
}
