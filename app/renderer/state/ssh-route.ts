import type { Host } from '#core-model/hosts/hosts'
import { invoke } from '../bridge.ts'
import { i18n } from '../i18n/i18n.ts'
import type { SshTarget } from '../format/ssh-text.ts'

export interface SshRoute {
  target: SshTarget
  jump: SshTarget[]
  /** Whether the way also needs a proxy, for which ssh has no simple option. */
  hasProxy: boolean
}

type Address = Pick<Host, 'id' | 'address'>

/**
 * The users, ports and jump hosts that a connection would use, including the jump hosts of the first one. Rejects if one
 * is missing.
 */
export async function sshRouteTo(host: Address): Promise<SshRoute> {
  const { target, chain, ...own } = await resolved(host)
  let { hasProxy } = own
  const seen = new Set([host.id])
  const jump: SshTarget[] = []
  async function walk(ids: readonly string[]): Promise<void> {
    for (const id of ids) {
      if (seen.has(id)) continue
      seen.add(id)
      const hop = await invoke('entities.get', { id })
      if (hop?.type !== 'host') throw new Error(i18n.t('errors:CHAIN_MISSING'))
      const through = await resolved(hop)
      if (id === ids[0]) await walk(through.chain)
      if (jump.length === 0) hasProxy ||= through.hasProxy
      jump.push(through.target)
    }
  }
  await walk(chain)
  return { target, jump, hasProxy }
}

async function resolved({ id, address }: Address) {
  const { sshPort, effectiveUsername, hostChain, proxy } = await invoke('hosts.resolve', { hostId: id })
  const target: SshTarget = { address, port: sshPort.value, username: effectiveUsername.value }
  return { target, chain: hostChain.value ?? [], hasProxy: proxy.value !== null }
}
