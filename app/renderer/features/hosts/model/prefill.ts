import { type ConnectLink, type QuickAddress, quickConnectLabel } from '#core-model/connect/connect-input'
import type { Host } from '#core-model/hosts/hosts'
import { i18n } from '../../../i18n/i18n.ts'
import { toast } from '../../../kit/layers/toast.ts'
import type { HostPrefill } from '../screen/dialog-props.ts'

/** What a command or a link says about its host. Jump hosts have to be saved in the same vault, and else are named. */
export function prefillOf(link: ConnectLink, vaultId: string, hosts: readonly Host[]): HostPrefill {
  const { protocol, address, username, port, jump } = link
  const saved = hosts.filter((host) => host.vaultId === vaultId)
  const missing = jump.filter((hop) => !savedHop(hop, saved))
  if (missing.length > 0)
    toast({ title: i18n.t('hosts:quickConnect.jumpsMissing', { hosts: missing.map(quickConnectLabel).join(', ') }) })
  const ownPort = port !== null && (protocol === 'telnet' ? { telnetPort: port } : { sshPort: port })
  const hostChain = missing.length === 0 ? jump.map((hop) => savedHop(hop, saved)!.id) : []
  return { address, config: { ...(username && { username }), ...ownPort, ...(hostChain.length > 0 && { hostChain }) } }
}

/** By address, or by name, as in an ssh_config. */
function savedHop(hop: QuickAddress, hosts: readonly Host[]): Host | undefined {
  const name = hop.address.toLowerCase()
  return hosts.find(
    ({ address, label, config }) =>
      [address, label].some((text) => text.toLowerCase() === name) &&
      (hop.port === null || hop.port === (config.sshPort ?? 22)) &&
      (hop.username === null || hop.username === config.username),
  )
}
