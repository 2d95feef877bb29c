import type { ConnectLink, QuickAddress } from '#core-model/connect/connect-input'
import type { QuickTarget } from '#core-model/connect/session-request'
import { getPane } from '../frame/registry.ts'
import { i18n } from '../i18n/i18n.ts'
import { toast } from '../kit/layers/toast.ts'
import { linkPort, linkTargetLabel } from '../format/ssh-text.ts'
import { sftpTitle } from './open-sftp.ts'
import { readySession } from './runtime/connection.ts'
import { paneStatus } from './status.ts'
import { tabs } from './tabs.ts'

export type LinkResult = { ok: true; paneId: string } | { ok: false; paneId: string; message: string | null }

/**
 * Opens a terminal, and settles when the attempt has ended. For an sftp link it opens a file pane, which shows its own
 * errors: the account may have no shell.
 */
export async function openConnectLink(link: ConnectLink): Promise<LinkResult> {
  const target = linkTarget(link)
  if (link.protocol === 'sftp' && getPane('sftp')) {
    const paneId = tabs.openSftp({ title: sftpTitle(linkTargetLabel(link)), origin: { target, protocol: 'ssh' } })
    return { ok: true, paneId }
  }
  const paneId = tabs.openSession({ target, protocol: link.protocol === 'telnet' ? 'telnet' : 'ssh' })
  const sessionId = await readySession(paneId)
  if (!sessionId) return { ok: false, paneId, message: paneStatus(paneId).error?.message ?? null }
  return { ok: true, paneId }
}

/** An empty user name is asked for while connecting. */
export function linkTarget(link: ConnectLink): { quick: QuickTarget } {
  const hop = ({ username, address, port }: QuickAddress) => ({ username: username ?? '', address, port: port ?? 22 })
  return { quick: { ...hop(link), port: linkPort(link), ...(link.jump.length > 0 && { jump: link.jump.map(hop) }) } }
}

export function noteUnsupported({ unsupported }: ConnectLink): void {
  if (unsupported.length === 0) return
  const title = i18n.t('hosts:quickConnect.unsupportedTitle', { count: unsupported.length })
  toast({ title, description: unsupported.join(' · ') })
}
