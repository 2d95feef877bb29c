import type { Host } from '#core-model/hosts/hosts'
import { invoke } from '../../../bridge.ts'
import { type SshTarget, hostSshCommand, hostSshUrl } from '../../../format/ssh-text.ts'

export type ShareForm = 'url' | 'command'

/** With the user, the port and the jump hosts that a connection would use. */
export async function hostShareText(host: Host, form: ShareForm): Promise<string> {
  const target = await targetOf(host)
  if (form === 'url') return hostSshUrl(target)
  const hops = await Promise.all(target.chain.map((id) => invoke('entities.get', { id })))
  return hostSshCommand(target, await Promise.all(hops.filter((hop) => hop?.type === 'host').map(targetOf)))
}

async function targetOf({ id, address }: Pick<Host, 'id' | 'address'>): Promise<SshTarget & { chain: string[] }> {
  const { sshPort, effectiveUsername, hostChain } = await invoke('hosts.resolve', { hostId: id })
  return { address, port: sshPort.value, username: effectiveUsername.value, chain: hostChain.value ?? [] }
}
