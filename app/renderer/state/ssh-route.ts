import type { Host } from '#core-model/hosts/hosts'
import { invoke } from '../bridge.ts'
import type { SshTarget } from '../format/ssh-text.ts'

export interface SshRoute {
  target: SshTarget
  jump: SshTarget[]
}

type Address = Pick<Host, 'id' | 'address'>

/** The users, ports and jump hosts that a connection would use, including the jump hosts of the first one. */
export async function sshRouteTo(host: Address): Promise<SshRoute> {
  const { target, chain } = await resolved(host)
  const seen = new Set([host.id])
  const jump: SshTarget[] = []
  async function walk(ids: readonly string[]): Promise<void> {
    for (const id of ids) {
      if (seen.has(id)) continue
      seen.add(id)
      const hop = await invoke('entities.get', { id })
      if (hop?.type !== 'host') continue
      const own = await resolved(hop)
      if (id === ids[0]) await walk(own.chain)
      jump.push(own.target)
    }
  }
  await walk(chain)
  return { target, jump }
}

async function resolved({ id, address }: Address): Promise<{ target: SshTarget; chain: readonly string[] }> {
  const { sshPort, effectiveUsername, hostChain } = await invoke('hosts.resolve', { hostId: id })
  const target = { address, port: sshPort.value, username: effectiveUsername.value }
  return { target, chain: hostChain.value ?? [] }
}
