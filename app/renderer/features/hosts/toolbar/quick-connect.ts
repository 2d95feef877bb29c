import { create } from 'zustand'
import type { ConnectLink } from '#core-model/connect/connect-input'
import { linkTargetLabel } from '../../../format/ssh-text.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { notifyError } from '../../../workspace/notices.ts'
import { noteUnsupported, openConnectLink } from '../../../workspace/open-link.ts'
import { sessionIdOf } from '../../../workspace/panes.ts'
import { tabs } from '../../../workspace/tabs.ts'
import type { HostPrefill } from '../screen/dialog-props.ts'

/** Kept outside the bar, which unmounts when a terminal opens. */
export const useLastQuickConnect = create<{ last?: ConnectLink }>(() => ({}))

/** If the host cannot be reached, the terminal shows that. The host can be saved all the same. */
export async function quickConnect(link: ConnectLink): Promise<void> {
  useLastQuickConnect.setState({ last: link })
  noteUnsupported(link)
  const result = await openConnectLink(link)
  if (result.ok || !result.message || sessionIdOf(tabs.getPane(result.paneId))) return
  if (useLastQuickConnect.getState().last === link) useLastQuickConnect.setState({ last: undefined })
  notifyError(result.message, i18n.t('hosts:quickConnect.failedTitle', { target: linkTargetLabel(link) }))
}

export function prefillOf({ protocol, address, username, port }: ConnectLink): HostPrefill {
  const ownPort = port !== null && (protocol === 'telnet' ? { telnetPort: port } : { sshPort: port })
  return { address, config: { ...(username && { username }), ...ownPort } }
}
