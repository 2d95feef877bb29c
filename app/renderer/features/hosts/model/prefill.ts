import { type ConnectLink, quickConnectLabel } from '#core-model/connect/connect-input'
import { i18n } from '../../../i18n/i18n.ts'
import { toast } from '../../../kit/layers/toast.ts'
import type { HostPrefill } from '../screen/dialog-props.ts'

/** What a command or a link says about its host. Says that its jump hosts are saved, too. */
export function prefillOf({ protocol, address, username, port, jump }: ConnectLink): HostPrefill {
  if (jump.length > 0)
    toast({ title: i18n.t('hosts:quickConnect.jumpsSaved', { hosts: jump.map(quickConnectLabel).join(', ') }) })
  const ownPort = port !== null && (protocol === 'telnet' ? { telnetPort: port } : { sshPort: port })
  return { address, config: { ...(username && { username }), ...ownPort }, jump }
}
